/*
 * Tests the instance lock with real files and sockets in temporary folders, where one process
 * plays both launches.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Launch, socketPathOf, takeInstanceLock } from './instanceLock.ts';

const nobody = () => assert.fail('no second launch is meant for it');

test('the first process hears of a second launch, and ignores other messages', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'hub-lock-'));
  t.after(() => rmSync(userData, { recursive: true }));
  const heard = Promise.withResolvers<Launch>();
  const first = { argv: ['first'], workingDirectory: '/' };
  const stopListening = takeInstanceLock(userData, first, heard.resolve);
  // The first two aren't complete JSON, `null` has no fields to read, and `{}` lacks `argv`. If
  // one were passed on, `heard` would resolve with it and the last comparison would fail.
  for (const text of ['', '{"argv":', 'null', '{}']) {
    const socket = connect(socketPathOf(userData)).on('error', () => {});
    socket.end(text).resume();
    await once(socket, 'close');
  }
  const second = { argv: ['second'], workingDirectory: '/there' };
  // This call blocks the thread that also runs the first launch's server, so the message is only
  // handled at the `await` below.
  assert.equal(takeInstanceLock(userData, second, nobody), undefined);
  assert.deepEqual(await heard.promise, second);
  stopListening?.();
});

test("there is no lock in a folder that can't be written", (t) => {
  // A folder can't be created below a plain file, not even by root, whom mere permissions wouldn't
  // stop.
  const file = join(mkdtempSync(join(tmpdir(), 'hub-lock-')), 'file');
  t.after(() => rmSync(join(file, '..'), { recursive: true }));
  writeFileSync(file, '');
  const launch = { argv: [], workingDirectory: '/' };
  assert.equal(takeInstanceLock(join(file, 'data'), launch, nobody), undefined);
});
