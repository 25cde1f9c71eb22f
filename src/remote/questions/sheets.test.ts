/*
 * Checks the wording that `takeOverSheet` and `restartSheet` choose from what is known about the
 * running server. The sheets are plain objects, so no window or shell is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { restartSheet, takeOverSheet } from './sheets.ts';

test('the question about a take-over says whether the other server runs, and whose it is', () => {
  const host = { label: 'pool', lastServerPid: 7 };
  const other = { host: 'far', here: 'near' };
  // Only a live server with pid 7, seen from the host's own window, is called this window's
  // server. The last row has the same pid and window, but the state is checked first.
  const cases: [state: 'live' | 'unknown', pid: number, isOnHostWindow: boolean, text: RegExp][] = [
    ['live', 7, true, /^This window's Quorvane server runs on far, /],
    ['live', 7, false, /^Your Quorvane server runs on far, /],
    ['live', 8, true, /^Your Quorvane server runs on far, /],
    ['unknown', 7, true, /^far, another machine .* started your Quorvane server\.$/],
  ];
  for (const [state, pid, isOnHostWindow, text] of cases) {
    const {
      message,
      buttons = [],
      defaultId = 0,
    } = takeOverSheet(host, { ...other, state, pid }, isOnHostWindow);
    assert.match(message, text);
    assert.equal(buttons[defaultId], 'Cancel');
  }
});

test('the question about a restart names all that may stop with the old server', () => {
  const server = { version: `1\n${'x'.repeat(100)}`, pid: 7 };
  const ends = (terminals?: number) => restartSheet('box', { server, terminals }, '2').detail;
  assert.match(ends(0) ?? '', /^Any agent or task still running/);
  // An unknown number of terminals must warn like an open one; only a reported 0 leaves terminals
  // out.
  for (const terminals of [1, undefined]) {
    assert.match(ends(terminals) ?? '', /^Any agent, task or terminal still running/);
  }
  const { message } = restartSheet('box', { server }, '2');
  // The line feed becomes a space, so "1", the space and 62 of the 100 x fill the limit of 64
  // characters before the ellipsis.
  assert.ok(message.includes(`server 1 ${'x'.repeat(62)}…; this app is 2.`), message);
});
