/*
 * Checks that a restart brings back the SSH windows with their titles, bounds and focus, even if
 * the hosts can't be reached at first. Two applications run one after the other on the same user
 * data: the first arranges and records its windows, and the second has to arrive at the same
 * picture.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ON_LINUX } from './remoteHome.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

test('SSH windows that were open at a quit come back in their places', ON_LINUX, async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'hub-restore-'));
  t.after(() => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }));
  await using left = await SshHost.start({ alias: 'left' });
  await using right = await SshHost.start({ alias: 'right' });
  await using closed = await SshHost.start({ alias: 'closed' });
  // Leaves out the first window, which is the local one, and the ids, which needn't be the same in
  // another run.
  const places = async (hub: SshHub) =>
    (await hub.ask('windows'))
      .slice(1)
      .map(({ title, bounds, focused }) => ({ title, bounds, focused }));

  const first = await SshHub.start({ userData });
  for (const host of [left, right, closed]) {
    await first.connect(host);
    await first.hostWindow(host);
  }
  const [leftWindow = 0, rightWindow = 0, closedWindow = 0] = await Promise.all(
    [left, right, closed].map((host) => first.windowOf(host)),
  );
  await first.ask('setBounds', rightWindow, { x: 900, y: 50, width: 700, height: 600 });
  // A window closed before the quit must not come back. The left window is focused last, so it is
  // the one that should have the focus again.
  await first.ask('act', closedWindow, 'close');
  await first.ask('act', rightWindow, 'focus');
  await first.ask('act', leftWindow, 'focus');
  await first.until('the window to close', async () => !(await first.windowOf(closed)));
  const before = await places(first);
  await first.quit();

  // At the next start the network isn't there yet, and one host has lost its server, as after a reboot.
  left.killServer();
  const ssh = left.path('ssh');
  const offline = left.path('offline');
  writeFileSync(offline, '');
  // Calls with `-G` only print the configuration, so they work without a network. Other calls fail
  // for as long as the `offline` file exists.
  writeFileSync(
    ssh,
    `#!/bin/sh
    case " $* " in *' -G '*) exec ssh "$@" ;; esac
    [ -e '${offline}' ] || exec ssh "$@"
    echo 'ssh: Could not resolve hostname box: Name or service not known' >&2
    exit 255`,
    { mode: 0o755 },
  );
  const second = await SshHub.start({ userData, env: { VELMORA_SSH_BIN: ssh } });
  // Both hosts must have failed once before the network returns, or the retry would go untested.
  await second.until('both failures', () =>
    [left, right].every(({ alias }) => second.output.includes(`${alias}: Reconnect failed`)),
  );
  rmSync(offline);
  await Promise.all([left, right].map((host) => second.hostWindow(host)));
  const byTitle = (a: { title: string }, b: { title: string }) => a.title.localeCompare(b.title);
  assert.deepEqual((await places(second)).toSorted(byTitle), before.toSorted(byTitle));
  // The left host needed a second server, while the right one kept its first.
  assert.deepEqual([left.versions.length, right.versions.length], [2, 1]);
  await second.quit();
});
