/*
 * Ends connections at many points of their life and checks that nothing is left running. Each
 * entry of `steps` holds a connect at one stage, by a command that sleeps or a promise that never
 * settles, and tells how to notice that the stage is reached. The loop then disposes of the
 * connection, and expects the connect to reject as cancelled. The tests after it cover a hanging
 * disk, an ssh that can't be ended gently, and a connection lost from the host's side.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { test } from 'node:test';
import { restoreEnvironment } from '../../../test/environment.ts';
import { ON_LINUX } from '../../../test/remoteHome.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { SshHost } from '../../../test/sshHost.ts';
import { until } from '../../../test/until.ts';
import type { SshConnectionOptions } from './sshConnection.ts';

restoreEnvironment();

/**
 * Waits for a file in the home of the client or the host. The commands below touch `here` just
 * before they sleep, so its presence shows that the stage has begun.
 */
const isThere = ({ home }: SshClient | SshHost, file = 'here') =>
  until(`the file ${file}`, () => existsSync(home.path(file)));
const says = ({ statuses }: SshClient, text: string) =>
  until(`the status ${text}`, () => statuses.some((status) => status.startsWith(text)));

/**
 * As this never settles, not even on an abort, a connect that waited for it would hang. Only the
 * disposal can end it.
 */
const neverAnswers = () => new Promise<never>(() => {});
const askpass = { nodeBinary: process.execPath, ask: neverAnswers };

interface Step {
  name: string;
  /**
   * Without this, the connection is disposed of right after `connect` is called.
   */
  reached?: (client: SshClient, host: SshHost) => Promise<unknown>;
  /** Gives a further line of ssh's configuration. */
  setting?: (home: SshClient['home']) => string;
  options?: Partial<SshConnectionOptions>;
  bashrc?: string;
  passphrase?: string;
}

const steps: Step[] = [
  { name: 'before anything has begun' },
  {
    name: 'while ssh reads its configuration',
    // ssh runs this command while it parses the configuration, and can't go on until the sleep is
    // over.
    setting: (home) => `Match exec "touch ${home.path('here')}; sleep 60"`,
    reached: (client) => isThere(client),
  },
  {
    name: 'while the way for questions is made',
    options: { askpass },
    reached: (client) => isThere(client, 'bin/vmr-askpass'),
  },
  {
    name: 'on the way to the host',
    options: { askpass },
    // ssh talks to the host through this command, which never says anything, so the connection
    // stays open without a greeting.
    setting: (home) => `ProxyCommand sh -c 'touch ${home.path('here')}; sleep 60'`,
    reached: (client) => isThere(client),
  },
  {
    name: 'while the user is asked',
    options: { askpass },
    passphrase: 'open sesame',
    reached: (client) => says(client, 'Waiting for your answer'),
  },
  {
    name: 'while the host starts its shell',
    bashrc: 'touch ~/here; sleep 60',
    // The shell's start-up file runs on the host, so the file appears in the host's home, not in
    // the client's.
    reached: (_, host) => isThere(host),
  },
  {
    name: 'while the server is asked for its health',
    options: {
      createTransport: async () => ({
        fetch: neverAnswers,
        sidecars: { fetch: neverAnswers },
        close: async () => {},
      }),
    },
    reached: (client) => says(client, 'Connecting to the Quorvane server'),
  },
];

for (const { name, reached, setting, options, bashrc, passphrase } of steps) {
  test(`a connect can be ended ${name}`, ON_LINUX, async () => {
    await using host = await SshHost.start({ passphrase });
    if (bashrc) host.home.write('.bashrc', bashrc);
    await using client = new SshClient(host, options);
    const { connection, home } = client;
    if (setting) home.write('config', host.clientConfig(setting(home)));
    const message = 'Connection cancelled.';
    // The expectation is attached before the disposal, so that the rejection is already handled
    // when it comes, while the test still awaits `dispose`.
    const connecting = assert.rejects(connection.connect(), { code: 'CANCELLED', message });
    await reached?.(client, host);
    await connection.dispose();
    await connecting;
    assert.equal(connection.state, 'closed');
    assert.deepEqual(await client.leftovers(), []);
  });
}

test('a connect can be ended while the disk of its configuration hangs', ON_LINUX, async (t) => {
  await using host = await SshHost.start();
  await using client = new SshClient(host);
  const opened = Promise.withResolvers<void>();
  t.mock.method(fs, 'open', () => {
    opened.resolve();
    return neverAnswers();
  });
  // Named imports of a built-in module are copies, which a mock of the `fs` object doesn't change
  // until they are synced. The second sync, after the mock is restored, gives later tests the real
  // `open` again.
  syncBuiltinESMExports();
  try {
    const connecting = assert.rejects(client.connection.connect(), { code: 'CANCELLED' });
    // Disposing earlier could end the connect before it touches the disk, and the test would prove
    // nothing.
    await opened.promise;
    await client.connection.dispose();
    await connecting;
  } finally {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  }
});

test('an ssh that ignores SIGTERM is killed', ON_LINUX, async () => {
  await using host = await SshHost.start();
  // Called with -G, this command exits at once. Otherwise it ignores SIGTERM, and so does the
  // `sleep` that replaces the shell, since ignored signals stay ignored across `exec`. The file is
  // touched after the trap is set, so the disposal can't come too early.
  const script = '[ "$1" = -G ] && exit\ntrap "" TERM\ntouch ~/here\nexec sleep 60';
  host.home.command('ssh', script);
  await using client = new SshClient(host, { sshBin: host.home.path('bin/ssh') });
  const connecting = assert.rejects(client.connection.connect());
  await isThere(client);
  await client.connection.dispose();
  await connecting;
  assert.deepEqual(await client.leftovers(), []);
});

test('a host can be connected again after its connection was lost', ON_LINUX, async () => {
  await using host = await SshHost.start();
  await using client = new SshClient(host);
  const { connection } = client;
  const { discovery } = await connection.connect();
  // Listens before the host disconnects, or the event could be missed.
  const disconnected = once(connection, 'disconnected');
  host.disconnect();
  const [{ code, retryable }] = await disconnected;
  assert.deepEqual([code, retryable], ['CONNECTION_CLOSED', true]);
  assert.equal(connection.closedSignal.aborted, true);
  await assert.rejects(connection.callRemoteLs('ListTerminals'), { code: 'CONNECTION_CLOSED' });
  await assert.rejects(connection.mintUiBootstrapToken(), { code: 'CANCELLED' });
  // Unlike the calls above, this answers false instead of rejecting.
  assert.equal(await connection.isResponsive(1000), false);

  // The same process id shows that the server outlived the lost connection, and that the new
  // client found it instead of starting another.
  await using next = new SshClient(host, { attachOnly: true });
  assert.equal((await next.connection.connect()).discovery.pid, discovery.pid);
});
