import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync, utimesSync } from 'node:fs';
import { hostname } from 'node:os';
import { describe, test } from 'node:test';
import { commandServer } from '../../../standins/languageServer/scriptedServer.ts';
import { BootstrapRun, DISCOVERY_PATH, TOKEN } from '../../../test/bootstrapRun.ts';
import { ON_LINUX, RemoteHome } from '../../../test/remoteHome.ts';
import { until } from '../../../test/until.ts';

const ONLY_ROOT = { skip: process.getuid?.() !== 0 && 'only root can be somebody else' };

const LOCK = '.quorvane-hub-server/install.lock.d';

/** The start time of this process, as in /proc. */
const startTime = () => readFileSync('/proc/self/stat', 'utf8').split(') ').at(-1)?.split(' ')[19];

describe('a connect', ON_LINUX, () => {
  test('works on a host with only the basic tools', async () => {
    using home = new RemoteHome();
    home.bareTools();
    await new BootstrapRun(home, { shell: ['/bin/sh', '-s'] }).next('ready');
  });

  test('that only attaches fails if no server runs', async () => {
    using home = new RemoteHome();
    const run = new BootstrapRun(home, { params: { attachOnly: true } });
    const { code, message } = await run.next('error');
    assert.deepEqual([code, message], ['LS_STOPPED', 'no server is running']);
    assert.equal(await run.ended, 1);
    assert.equal(home.read('.quorvane-hub-server'), '');
  });

  test('doesn’t take another user’s process for the server', ONLY_ROOT, async () => {
    using home = new RemoteHome();
    const names = ['--workspace_id', 'vmr-hub-ssh', '--app_data_dir', 'quorvane', ''];
    const stranger = spawn('sh', ['-c', 'read line', ...names], { uid: 65534 });
    const record = { pid: stranger.pid, lsVersion: '2.0', csrfToken: 'secret' };
    home.write(DISCOVERY_PATH, JSON.stringify(record));
    const run = new BootstrapRun(home, { params: { attachOnly: true } });
    assert.equal((await run.next('error')).code, 'LS_STOPPED');
    stranger.kill();
  });

  test('relays addresses that the server wants opened, but no old ones after an attach', async () => {
    using home = new RemoteHome({ firstWords: 'VELMORA_OPEN_URL: https://a.example/first' });
    const first = new BootstrapRun(home, { params: { version: '1.0' } });
    const { httpsPort } = (await first.next('ready')).discovery;
    const print = (line: string) => commandServer(httpsPort, { do: 'print', line });
    assert.equal((await first.next('openUrl')).url, 'https://a.example/first');

    const second = new BootstrapRun(home, { params: { version: '2.0' } });
    await second.next('ready');
    await print('see VELMORA_OPEN_URL: https://a.example/inside');
    await print('VELMORA_OPEN_URL: https://a.example/ blank');
    await print(`VELMORA_OPEN_URL: https://a.example/?t=${TOKEN}&u=${TOKEN}\r`);
    const masked = 'https://a.example/?t=<redacted>&u=<redacted>';
    assert.equal((await second.next('openUrl')).url, masked);
  });

  test('ends when the server exits', async () => {
    using home = new RemoteHome();
    const run = new BootstrapRun(home);
    process.kill((await run.next('ready')).discovery.pid);
    await run.next('serverGone');
    assert.equal(await run.ended, 0);
  });

  test('ends when the application has disconnected, and leaves the server running', async () => {
    using home = new RemoteHome();
    const run = new BootstrapRun(home, { params: { heartbeatSec: 1 } });
    const { pid } = (await run.next('ready')).discovery;
    run.child.stdout.destroy();
    assert.equal(await run.ended, 2);
    assert.ok(process.kill(pid, 0));
  });
});

describe('the install lock', ON_LINUX, () => {
  test('makes simultaneous connects start only one server', async () => {
    using home = new RemoteHome();
    const runs = Array.from({ length: 4 }, () => new BootstrapRun(home));
    const pids = await Promise.all(
      runs.map(async (run) => (await run.next('ready')).discovery.pid),
    );
    assert.equal(new Set(pids).size, 1);
    assert.equal(runs.filter((run) => run.statuses.includes('starting')).length, 1);
  });

  test('is taken over at once from a connect that was killed', async () => {
    using home = new RemoteHome();
    home.loginShell('/bin/bash', '.profile', 'exec sleep 1000');
    const killed = new BootstrapRun(home);
    await until('a start under the lock', () => killed.statuses.includes('starting'));
    killed.child.kill('SIGKILL');
    await killed.ended;
    assert.notEqual(home.read(`${LOCK}/pid`), '');
    rmSync(home.path('.profile'));
    const next = new BootstrapRun(home);
    await next.next('ready');
    assert.deepEqual(next.statuses, ['checking', 'starting']);
  });

  test('is released by a connect that gets SIGTERM', async () => {
    for (const shell of ['sh', 'mksh'].filter((name) => existsSync(`/bin/${name}`))) {
      using home = new RemoteHome();
      home.loginShell('/bin/bash', '.profile', 'exec sleep 1000');
      const run = new BootstrapRun(home, { shell: [shell, '-s'] });
      await until('a start under the lock', () => run.statuses.includes('starting'));
      run.child.kill('SIGTERM');
      assert.equal(await run.ended, 143);
      assert.ok(!existsSync(home.path(LOCK)));
    }
  });

  test('is never taken over from another host or an unknown holder', async () => {
    const cases = [
      ['far-away 1 2', 'host far-away', 'far-away is no longer connecting'],
      [
        `${hostname()} ${process.pid} ${startTime()}`,
        `pid ${process.pid}`,
        'no connect is running',
      ],
      ['', 'another process', 'no connect is running'],
    ];
    for (const [line = '', holder, hint] of cases) {
      using home = new RemoteHome();
      home.write(`${LOCK}/pid`, line);
      const threeDaysAgo = Date.now() / 1000 - 3 * 24 * 60 * 60;
      utimesSync(home.path(`${LOCK}/pid`), threeDaysAgo, threeDaysAgo);
      const run = new BootstrapRun(home, { params: { lockTimeoutSec: 1 } });
      const { code, message } = await run.next('error');
      assert.equal(code, 'INSTALL_FAILED');
      assert.equal(
        message,
        `timed out after 1 s waiting for another installation (held by ${holder}, recorded 3 days ago); delete ${home.path(LOCK)} if ${hint}`,
      );
      assert.ok(run.statuses.includes('waiting'));
    }
  });
});

test('a host that can’t run the server is refused with the reason', ON_LINUX, async () => {
  const machine = (name: string) => `case $1 in -s) echo Linux ;; -m) echo '${name}' ;; esac`;
  const cases: [command: string, body: string, message: string][] = [
    ['uname', 'echo Dar win', 'unsupported operating system: Dar_win (Linux is required)'],
    [
      'uname',
      machine('i686'),
      'unsupported CPU architecture: i686 (x86_64 or aarch64 is required)',
    ],
    [
      'getconf',
      'echo 32',
      `32-bit userland on ${process.arch === 'arm64' ? 'aarch64' : 'x86_64'} is not supported`,
    ],
    ['getconf', 'echo glibc 2.17', 'glibc 2.17 is too old (2.26 or newer is required)'],
    ['getconf', 'exit 1', ''],
  ];
  for (const [command, body, message] of cases) {
    using home = new RemoteHome();
    home.command(command, body);
    home.command('ldd', 'echo "musl libc (x86_64)"; exit 1');
    const run = new BootstrapRun(home, { params: { attachOnly: true } });
    assert.deepEqual(await run.next('error'), {
      type: 'error',
      code: 'UNSUPPORTED_HOST',
      message: message || 'musl libc is not supported (glibc 2.26 or newer is required)',
    });
  }
});
