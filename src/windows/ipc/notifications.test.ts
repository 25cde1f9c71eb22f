/*
 * Checks the limits on notifications of SSH hosts, how long notifications stay referenced, and the
 * search for a settings program. The second test watches garbage collection through weak
 * references, and the third runs real shell commands in a temporary folder.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { IpcMainEvent, Session } from 'electron';
import { shownNotifications } from '../../../shell/testing/index.ts';
import { until } from '../../../test/until.ts';
import { markRemoteSession } from '../backends.ts';
import { notificationHandlers, remoteNotification, runFirstFound } from './notifications.ts';

test("an SSH host's notification names the host and is cut to length", () => {
  const long = remoteNotification('server', { title: 't'.repeat(250), body: 'b'.repeat(1001) });
  // The title is cut to 200 first, then again with its prefix: 8 characters of "server: ", 191 of
  // the title and the ellipsis make 200.
  assert.equal(long.title, `server: ${'t'.repeat(191)}…`);
  assert.equal(long.title.length, 200);
  assert.equal(long.body, `${'b'.repeat(999)}…`);
  // A body of exactly 1000 characters stays whole.
  assert.deepEqual(remoteNotification('server', { title: 'Done', body: 'b'.repeat(1000) }), {
    title: 'server: Done',
    body: 'b'.repeat(1000),
  });
  const odd = { title: 5, body: {} } as unknown as { title: string; body: string };
  assert.deepEqual(remoteNotification('server', odd), { title: 'server', body: '' });
});

test("an SSH host's notifications don't push out those of local pages", async (t) => {
  // Each reading is a second after the last, as a host's page may notify only three times a
  // second.
  const clock = t.mock.method(performance, 'now', () => clock.mock.callCount() * 1000);
  const [local, host] = [{}, {}] as [Session, Session];
  markRemoteSession(host);
  const notify = (session: Session) => {
    const sender = { session, isDestroyed: () => false };
    const event = { sender } as unknown as IpcMainEvent;
    notificationHandlers['notification:send']?.(event, { title: 'Done' });
    // Taken out of the list, so that the list doesn't keep the notification alive.
    return new WeakRef(shownNotifications.pop() ?? {});
  };
  const [ofLocal, ofHost] = [notify(local), notify(host)];
  // With the one before, the host has 101, one more than are kept for a session.
  for (let i = 0; i < 100; i++) notify(host);
  setFlagsFromString('--expose-gc');
  // A new `WeakRef` holds its target until the current job ends, so the collection has to wait for
  // a later one.
  await setImmediate();
  runInNewContext('gc')();
  assert.deepEqual([!!ofLocal.deref(), !!ofHost.deref()], [true, false]);
});

test('the first command that exists opens the notification settings', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'));
  const [ran, spared] = [join(folder, 'ran'), join(folder, 'spared')];
  try {
    // The shell exits with 127 for the missing program, which starts the next command. That one
    // succeeds, so the third must not run.
    runFirstFound(['no-such-program-here', `echo > "${ran}"`, `echo > "${spared}"`]);
    await until('the program', () => existsSync(ran));
    // Leaves time for a third command, if one was wrongly started, to write its file.
    await new Promise((resolve) => setTimeout(resolve, 50));
    assert.deepEqual([existsSync(ran), existsSync(spared)], [true, false]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
