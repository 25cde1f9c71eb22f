import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { restoreEnvironment } from '../../../test/environment.ts';
import { ON_LINUX } from '../../../test/remoteHome.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { SshHost } from '../../../test/sshHost.ts';
import { until } from '../../../test/until.ts';
import type { RemoteError } from '../errors/remoteError.ts';
import { checkConfig } from './configCheck.ts';
import type { SshConnectionOptions } from './sshConnection.ts';

restoreEnvironment();

interface Failure {
  name: string;
  expected: Partial<RemoteError>;
  spoil?: (host: SshHost) => void;
  /** Further settings of ssh, which win over the usual ones. */
  settings?: string[];
  serverConfig?: string[];
  options?: Partial<SshConnectionOptions>;
}

const failures: Failure[] = [
  {
    name: 'a key that the host does not know',
    serverConfig: ['AuthorizedKeysFile none'],
    expected: { code: 'AUTH_FAILED', retryable: false, couldPrompt: false },
  },
  {
    name: 'an unknown host key',
    spoil: (host) => writeFileSync(host.path('known_hosts'), ''),
    expected: {
      code: 'HOSTKEY_REJECTED',
      message: 'ssh exited (exit code 255): Host key verification failed.',
    },
  },
  {
    name: 'a closed port',
    settings: ['Port 1'],
    expected: { code: 'CONNECTION_FAILED', retryable: true },
  },
  {
    name: 'a host that forwards nothing',
    serverConfig: ['AllowTcpForwarding no'],
    expected: {
      code: 'FORWARDING_PROHIBITED',
      message: 'The SSH server does not allow port forwarding (AllowTcpForwarding).',
    },
  },
  {
    name: 'a broken configuration',
    settings: ['NoSuchOption yes'],
    expected: { code: 'SSH_CONFIG_INVALID' },
  },
  {
    name: 'a long file that is no configuration at all',
    settings: Array(500).fill('NoSuchOption yes'),
    expected: { code: 'SSH_CONFIG_INVALID' },
  },
  {
    name: 'a missing ssh',
    options: { sshBin: '/nowhere/ssh' },
    expected: {
      code: 'UNKNOWN',
      message: 'Could not run "/nowhere/ssh". Install OpenSSH or set VELMORA_SSH_BIN.',
    },
  },
  {
    name: 'an environment that no program can have',
    options: { env: { HUGE: 'x'.repeat(2 ** 18) }, sshBin: '/usr/bin/ssh' },
    expected: { code: 'UNKNOWN', message: 'Could not run ssh: spawn E2BIG' },
  },
  {
    name: 'start-up files that wait for input',
    spoil: (host) => host.home.write('.bashrc', 'exec sleep 60'),
    options: { overrides: { firstLineTimeoutMs: 2000 }, attachOnly: true },
    expected: { code: 'CONNECTION_FAILED', retryable: true },
  },
  {
    name: 'a whole connect that takes too long',
    spoil: (host) => host.home.write('.bashrc', 'exec sleep 60'),
    options: { connectTimeoutMs: 1000 },
    expected: {
      code: 'CONNECTION_FAILED',
      message: 'Timed out connecting to box.',
      retryable: false,
    },
  },
];

for (const { name, expected, spoil, settings = [], serverConfig, options } of failures) {
  test(`a connect fails for ${name}`, ON_LINUX, async () => {
    await using host = await SshHost.start({ serverConfig });
    spoil?.(host);
    const config = [['Host box', ...settings].join('\n'), host.clientConfig()];
    await using client = new SshClient(host, { config, ...options });
    await assert.rejects(client.connection.connect(), expected);
    assert.equal(client.connection.state, 'failed');
    assert.deepEqual(await client.leftovers(), []);
  });
}

test(
  "an error in the configuration names the user's file, not the private copy",
  ON_LINUX,
  async () => {
    await using host = await SshHost.start();
    await using client = new SshClient(host, { config: ['NoSuchOption yes'] });
    const file = client.home.path('config');
    await assert.rejects(client.connection.connect(), {
      message: `ssh exited (exit code 255): ${file}: line 1: Bad configuration option: nosuchoption`,
    });
    assert.deepEqual(client.lines.slice(1), [
      `[ssh box] ssh -G: ${file}: line 1: Bad configuration option: nosuchoption`,
      `[ssh box] ssh -G: ${file}: terminating, 1 bad configuration options`,
    ]);
  },
);

test("ssh's configuration is never copied to a path that would need quotes", ON_LINUX, async () => {
  await using host = await SshHost.start();
  const userDataDir = host.path('user data');
  mkdirSync(userDataDir, { mode: 0o700 });
  await using client = new SshClient(host, { userDataDir });
  await assert.rejects(client.connection.connect(), {
    code: 'UNKNOWN',
    message: `Can't give ssh the SSH config file: no private folder to use (${userDataDir}: ssh can't take its path).`,
  });
});

test(
  "a connect works though a port forward of the user's configuration fails",
  ON_LINUX,
  async () => {
    const taken = createServer().listen(0, '127.0.0.1');
    await once(taken, 'listening');
    const { port } = taken.address() as AddressInfo;
    await using host = await SshHost.start();
    const config = [host.clientConfig(`LocalForward 127.0.0.1:${port} 127.0.0.1:1`)];
    await using client = new SshClient(host, { config });
    try {
      await client.connection.connect();
      const retries = client.lines.filter((line) => line.includes('without ExitOnForwardFailure'));
      assert.equal(retries.length, 1);
    } finally {
      taken.close();
    }
  },
);

test('settings with which no tunnel would open are overruled', ON_LINUX, async () => {
  await using host = await SshHost.start();
  const settings = [
    'ClearAllForwardings yes',
    'ForkAfterAuthentication yes',
    'StdinNull yes',
    'AddressFamily inet6',
  ];
  for (const sessionType of ['none', 'subsystem']) {
    const config = [host.clientConfig(...settings, `SessionType ${sessionType}`)];
    await using client = new SshClient(host, { config });
    await client.connection.connect();
    await client.connection.dispose();
    assert.deepEqual(await client.leftovers(), []);
  }
});

test('a connect works though the configuration is too long to be checked', ON_LINUX, async () => {
  await using host = await SshHost.start();
  const padding = Array.from({ length: 1100 }, (_, i) => `SendEnv ${`X${i}`.padEnd(1000, 'x')}`);
  const config = [host.clientConfig('ClearAllForwardings yes', ...padding)];
  await using client = new SshClient(host, { config });
  await client.connection.connect();
});

test(
  'an agent that the configuration starts outlives the check of that configuration',
  ON_LINUX,
  async () => {
    await using host = await SshHost.start();
    await using client = new SshClient(host);
    const { home } = client;
    const start = `${home.path('start')}`;
    home.write('start', '#!/bin/sh\nsleep 1003 >/dev/null 2>&1 &\n', 0o755);
    const args = ['-F', home.path('config'), '-o', 'Port=22', 'box'];
    home.write('config', `Match exec ${start}\n  User me`);
    const { signal } = new AbortController();
    const same = (text: string) => text;
    await checkConfig('ssh', args, {
      env: { ...process.env, ...home.env },
      signal,
      log: same,
      withUserPaths: same,
    });
    const isAgent = ({ args }: { args: string[] }) => args[1] === '1003';
    await until('the agent', () => home.processes().some(isAgent));
    await sleep(200);
    assert.equal(home.processes().filter(isAgent).length, 1);
  },
);
