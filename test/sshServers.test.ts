/*
 * Checks when a host's server is stopped or replaced, and whether the user is asked first. For the
 * replacements, one application leaves a server of version 1.9 behind, and a later one of version
 * 2.0 connects to it. The host's list of started versions then shows whether a new server took
 * over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ON_LINUX } from './remoteHome.ts';
import { SshHost } from './sshHost.ts';
import { SshHub } from './sshHub.ts';

/** Runs the application as an older release, which leaves its server on the host. */
async function leaveOlderServer(host: SshHost): Promise<void> {
  // This version takes precedence over the 2.0 that `SshHub` sets by default.
  const hub = await SshHub.start({ env: { VELMORA_SSH_LS_VERSION: '1.9' } });
  await hub.connect(host);
  await hub.hostWindow(host);
  await hub.quit();
}

test("the user can stop a host's server, which closes the host's window", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const hub = await SshHub.start();
  await hub.connect(host);
  const { page } = await hub.hostWindow(host);
  const box = () => hub.until('the question', async () => (await hub.ask('boxes'))[0]);

  // Stays pending until the question is answered, so it is awaited only after Cancel.
  const refused = hub.evaluate(page, 'sshRemote.stopServer()');
  assert.equal((await box()).message, 'Stop the Quorvane server on box?');
  await hub.ask('answerBox', 'Cancel');
  await refused;
  // After Cancel the server still accepts a connection.
  assert.equal((await hub.connect(host)).result.ok, true);

  // The window closes with the server, so this evaluation may fail, and that must not count as an
  // unhandled rejection.
  void hub.evaluate(page, 'sshRemote.stopServer()').catch(() => {});
  await box();
  await hub.ask('answerBox', 'Stop Server');
  await hub.until('the window to close', async () => !(await hub.windowOf(host)));
  await hub.until("the server's end", () => !host.serverRuns);
  // A stop that the user asked for isn't reported as a lost connection.
  assert.doesNotMatch(hub.output, /Lost connection|Could not load/);
  await hub.quit();
});

test('an idle older server is replaced without a question', ON_LINUX, async () => {
  await using host = await SshHost.start();
  await leaveOlderServer(host);
  const hub = await SshHub.start();
  const { said } = await hub.connect(host);
  assert.ok(said.includes('Restarting the Quorvane server on box…'));
  await hub.hostWindow(host);
  assert.deepEqual(host.versions, ['1.9', '2.0']);
  assert.deepEqual(await hub.ask('boxes'), []);
  await hub.quit();
});

test('a busy older server is replaced only if the user wants it', ON_LINUX, async () => {
  // The one conversation is what makes the server busy, so that it isn't replaced silently.
  await using host = await SshHost.start({ script: { conversations: 1 } });
  await leaveOlderServer(host);
  const connect = async (hub: SshHub) => {
    await hub.connect(host);
    return hub.hostWindow(host);
  };
  const answer = async (hub: SshHub, button: string) => {
    await hub.until('the question', async () => (await hub.ask('boxes')).length);
    // Answers in the first 500 ms don't count.
    await sleep(600);
    // Read again after the pause, so the checks apply to the box that is about to be answered.
    const [box] = await hub.ask('boxes');
    assert.equal(
      box?.message,
      'box is running server 1.9; this app is 2.0. Restart the server now?',
    );
    assert.match(box.detail, /^Any agent or task still running/);
    await hub.ask('answerBox', button);
  };

  const first = await SshHub.start();
  const { window } = await connect(first);
  await answer(first, 'Later');
  // 'Later' holds for the rest of this run: a new window to the same server brings no second
  // question. The next start of the application asks again.
  await first.ask('act', window, 'close');
  await first.until('the window to close', async () => !(await first.windowOf(host)));
  await connect(first);
  assert.deepEqual(await first.ask('boxes'), []);
  await first.quit();

  const second = await SshHub.start();
  await connect(second);
  await answer(second, 'Restart');
  // Without this wait, the old server's page, still signed in, could pass for the new one below.
  await second.until('the new server', () => host.versions.at(-1) === '2.0');
  await second.hostWindow(host);
  await second.quit();
});
