import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { describe, test } from 'node:test';
import { BootstrapRun, DISCOVERY_PATH } from '../../../test/bootstrapRun.ts';
import { ON_LINUX, RemoteHome } from '../../../test/remoteHome.ts';
import { until } from '../../../test/until.ts';

/** Settings that shorten the intervals of keepers to a second. */
const QUICK = { ktick: 1, lease_sec: 1 };
const NOTES = ['host', 'lease', 'stop', 'keeper'];
const noteOf = (name: string) => `${DISCOVERY_PATH}.${name}`;

const asRoot = process.getuid?.() === 0 ? [] : ['--user', '--map-root-user'];
const NAMESPACES = [...asRoot, '--uts', '--pid', '--mount'];
const canIsolate =
  spawnSync('unshare', [...NAMESPACES, '--fork', '--mount-proc', 'true']).status === 0;

/** A host with its own name and process list that shares this machine's files. */
class Host {
  readonly #child;
  readonly #pid: Promise<string>;

  constructor(name: string) {
    const script = `hostname ${name} && echo up && exec sleep infinity`;
    const args = [...NAMESPACES, '--fork', '--kill-child', '--mount-proc', 'sh', '-c', script];
    this.#child = spawn('unshare', args);
    this.#pid = new Promise((resolve, reject) => {
      this.#child.once('exit', () => reject(new Error(`${name} didn't start`)));
      this.#child.stdout.once('data', () => {
        const { pid } = this.#child;
        resolve(readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim());
      });
    });
  }

  /** The command line of a shell on the host. */
  async shell(): Promise<string[]> {
    const user = asRoot.length > 0 ? ['--user', '--preserve-credentials'] : [];
    const names = [...user, '--uts', '--pid', '--mount'];
    return ['nsenter', '--target', await this.#pid, ...names, 'sh', '-s'];
  }

  [Symbol.dispose](): void {
    this.#child.kill('SIGKILL');
  }
}

describe('hosts that share a home directory', ON_LINUX, () => {
  test('leave each other’s server alone until the user takes it over', {
    skip: !canIsolate,
  }, async () => {
    using home = new RemoteHome();
    using first = new Host('node-a');
    using second = new Host('node-b');
    const [shell, otherShell] = [await first.shell(), await second.shell()];
    const run = new BootstrapRun(home, { shell, settings: QUICK });
    const { pid } = (await run.next('ready')).discovery;
    await until('a claim to the home', () => existsSync(home.path(noteOf('lease'))));

    const refused = new BootstrapRun(home, { shell: otherShell, settings: QUICK });
    const { code, message } = await refused.next('error');
    assert.equal(code, 'SHARED_HOME_UNSUPPORTED');
    assert.equal(
      message,
      `the Quorvane server for this home directory runs on host node-a (pid ${pid}, recorded 0 minutes ago)`,
    );
    const { otherHost } = await refused.next('otherHost');
    assert.deepEqual(otherHost, { state: 'live', pid, host: 'node-a', here: 'node-b' });

    const displace = { kind: 'takeOver', server: { host: 'node-a', pid } } as const;
    const moved = new BootstrapRun(home, {
      shell: otherShell,
      settings: QUICK,
      params: { displace },
    });
    const { discovery } = await moved.next('ready');
    assert.deepEqual(moved.statuses, ['checking', 'taking over', 'starting']);
    await run.next('serverGone');
    assert.equal(home.read(noteOf('host')), `node-b ${discovery.pid}\n`);
    await until('the claim of the other host', () =>
      home.read(noteOf('lease')).startsWith(`node-b ${discovery.pid} `),
    );
  });

  /** Writes the notes of a server on another host, and dates its claim back. */
  const abandon = (home: RemoteHome, lease?: string) => {
    home.write(DISCOVERY_PATH, '{"pid": 77, "lsVersion": "1", "csrfToken": "x"}');
    home.write(noteOf('host'), 'far-away 77\n');
    if (!lease) return;
    home.write(noteOf('lease'), lease);
    const old = Date.now() / 1000 - 200;
    utimesSync(home.path(noteOf('lease')), old, old);
  };
  const takeOver = { kind: 'takeOver', server: { host: 'far-away', pid: 77 } } as const;

  test('ask before they take over a server that never had a keeper', async () => {
    using home = new RemoteHome();
    abandon(home);
    const refused = new BootstrapRun(home);
    assert.equal((await refused.next('otherHost')).otherHost.state, 'unknown');
    const moved = new BootstrapRun(home, { params: { displace: takeOver } });
    await moved.next('ready');
    assert.deepEqual(moved.statuses, ['checking', 'taking over', 'starting']);
  });

  test('take over without a question if the other host’s claim is stale', async () => {
    using home = new RemoteHome();
    abandon(home, 'far-away 77 5 v1\n');
    const moved = new BootstrapRun(home, { settings: QUICK });
    await moved.next('ready');
    assert.deepEqual(moved.statuses, [
      'checking',
      'checking other host',
      'taking over',
      'starting',
    ]);
  });

  test('accept a claim that is renewed while they wait', async () => {
    using home = new RemoteHome();
    abandon(home, 'far-away 77 5 v1\n');
    const run = new BootstrapRun(home);
    await until('a look at the other host', () => run.statuses.includes('checking other host'));
    writeFileSync(home.path(noteOf('lease')), 'far-away 77 6 v1\n');
    assert.equal((await run.next('otherHost')).otherHost.state, 'live');
  });

  test('withdraw their request if the other server doesn’t stop', async () => {
    using home = new RemoteHome();
    abandon(home);
    home.write(noteOf('lease'), 'far-away 77 5 v1\n');
    const run = new BootstrapRun(home, {
      params: { displace: takeOver },
      settings: { to_wait: 1 },
    });
    const { message } = await run.next('error');
    assert.equal(message, 'the Quorvane server on host far-away (pid 77) did not stop within 1 s');
    await run.ended;
    assert.ok(!existsSync(home.path(noteOf('stop'))));
    assert.equal(home.read(noteOf('host')), 'far-away 77\n');
  });
});

describe('the keeper', ON_LINUX, () => {
  test('is the only one of its server, and removes the notes at the end', async () => {
    using home = new RemoteHome();
    const first = new BootstrapRun(home, { settings: QUICK });
    const { pid } = (await first.next('ready')).discovery;
    await until('a claim to the home', () => existsSync(home.path(noteOf('lease'))));
    const keeper = home.read(noteOf('keeper'));
    assert.match(keeper, new RegExp(`^${hostname()} \\d+ \\d+ ${pid}\n$`));
    await new BootstrapRun(home, { settings: QUICK }).next('ready');
    const keepers = () => home.processes().filter(({ args }) => args.includes('vmr-keeper'));
    await until('a single keeper', () => keepers().length === 1);
    assert.equal(home.read(noteOf('keeper')), keeper);
    process.kill(pid, 'SIGKILL');
    await until(
      'the notes to go',
      () => !NOTES.some((name) => existsSync(home.path(noteOf(name)))),
    );
  });

  test('stops its server when another server has replaced it', async () => {
    using home = new RemoteHome();
    const run = new BootstrapRun(home, { settings: QUICK });
    await run.next('ready');
    await until('a claim to the home', () => existsSync(home.path(noteOf('lease'))));
    const text = '{"pid": 77, "lsVersion": "1", "csrfToken": "x"}';
    writeFileSync(home.path(DISCOVERY_PATH), text);
    await run.next('serverGone');
    // The old server removes the file when it exits, though the file names the new server.
    await until('the discovery file to return', () => home.read(DISCOVERY_PATH) === `${text}\n`);
  });

  test('stops a server that doesn’t start up if its connect is gone', async () => {
    using home = new RemoteHome({ noPortLine: true });
    const run = new BootstrapRun(home, { settings: { ...QUICK, start_timeout: 5 } });
    await until('a keeper', () => home.processes().some(({ args }) => args.includes('vmr-keeper')));
    run.child.kill('SIGKILL');
    await until('all processes to end', () => home.processes().length === 0);
  });
});
