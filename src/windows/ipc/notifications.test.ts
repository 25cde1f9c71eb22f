import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../../test/until.ts';
import { remoteNotification, runFirstFound } from './notifications.ts';

test("an SSH host's notification names the host and is cut to length", () => {
  const long = remoteNotification('server', { title: 't'.repeat(250), body: 'b'.repeat(1001) });
  assert.equal(long.title, `server: ${'t'.repeat(191)}…`);
  assert.equal(long.title.length, 200);
  assert.equal(long.body, `${'b'.repeat(999)}…`);
  assert.deepEqual(remoteNotification('server', { title: 'Done', body: 'b'.repeat(1000) }), {
    title: 'server: Done',
    body: 'b'.repeat(1000),
  });
  const odd = { title: 5, body: {} } as unknown as { title: string; body: string };
  assert.deepEqual(remoteNotification('server', odd), { title: 'server', body: '' });
});

test('the first command that exists opens the notification settings', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'));
  const [ran, spared] = [join(folder, 'ran'), join(folder, 'spared')];
  try {
    runFirstFound(['no-such-program-here', `echo > "${ran}"`, `echo > "${spared}"`]);
    await until('the program', () => existsSync(ran));
    await new Promise((resolve) => setTimeout(resolve, 50));
    assert.deepEqual([existsSync(ran), existsSync(spared)], [true, false]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
