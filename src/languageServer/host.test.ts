/*
 * Runs the language server's host against real processes: a scripted server, or small shell
 * scripts that a test writes into its folder. `setUp` puts server and host into shared variables
 * and must come before `start`, which collects the host's callbacks in `told`. A test then
 * commands, signals or stops the process and compares `told`, the recorded events, the logs and
 * the stored port and token. Much of this arrives later than the call that causes it, which is why
 * `until` waits for it. After each test the host is stopped before the server is disposed of.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ServerScript } from '../../standins/languageServer/script.ts';
import { ScriptedServer } from '../../standins/languageServer/scriptedServer.ts';
import { restoreEnvironment } from '../../test/environment.ts';
import { until } from '../../test/until.ts';
import { getActiveLsCsrfToken, getActiveLsPort } from './endpoint.ts';
import { type LanguageServerHandle, LanguageServerHost } from './host.ts';
import { findLsBinary } from './lsBinary.ts';
import type { LsStartOptions } from './lsLaunch.ts';

restoreEnvironment();
let server: ScriptedServer;
let host: LanguageServerHost;
/** Calls that the host has made to the application. */
let told: { ports: number[]; exits: number; opened: string[] };
/**
 * Milliseconds of the clock with which the host measures the time between crashes. Pauses and
 * timeouts run in real time.
 */
let now = 1_000_000;

beforeEach(() => {
  told = { ports: [], exits: 0, opened: [] };
});
afterEach(async () => {
  // Returns quickly if no process is left, as after a failed start, and resets the stored port and
  // token for the next test.
  await host.killLanguageServer();
  server[Symbol.dispose]();
});

/** A host of the stand-in server, or of a program in the test's folder, with a short pause before restarts. */
function setUp(
  script: ServerScript = {},
  {
    lsBinary,
    platform,
    // Long, as a server may be slow on a busy machine.
    startupTimeoutMs = 60_000,
    stopGraceMs = 30_000,
  }: {
    lsBinary?: string;
    platform?: NodeJS.Platform;
    startupTimeoutMs?: number;
    stopGraceMs?: number;
  } = {},
): void {
  server = new ScriptedServer(script);
  // Keeps the shell from reading the developer's own start-up files.
  Object.assign(process.env, server.env, { HOME: server.dir, SHELL: '/bin/sh' });
  const app = {
    version: '1.2.3',
    isPackaged: false,
    resourcesDir: server.dir,
    projectDir: server.dir,
    userDataDir: join(server.dir, 'user data'),
    appDataDirName: 'quorvane-dev',
    lsLogPath: join(server.dir, 'language_server.log'),
  };
  host = new LanguageServerHost({
    app,
    lsBinary: lsBinary ? resolve(server.dir, lsBinary) : findLsBinary(app),
    openUrl: (url) => told.opened.push(url),
    platform,
    now: () => now,
    times: {
      LS_STARTUP_TIMEOUT_MS: startupTimeoutMs,
      RESTART_COOLDOWN_MS: 20,
      STOP_GRACE_MS: stopGraceMs,
    },
  });
}

function start(options: Partial<LsStartOptions> = {}): Promise<LanguageServerHandle> {
  // The exit of this test's server may be reported while the next test runs.
  const own = told;
  // Port 0 leaves the choice to the server, which reports it in its output.
  return host.startAndMonitorLanguageServer(0, 'admin-token', {
    headless: false,
    onPortChanged: (port) => own.ports.push(port),
    onExited: () => own.exits++,
    ...options,
  });
}

function logged(t: TestContext): () => string {
  const methods = (['log', 'warn', 'error'] as const).map((name) =>
    t.mock.method(console, name, () => {}),
  );
  // Groups the texts by method, first those of `log`, then `warn`, then `error`, so their order
  // across methods isn't that of time.
  return () =>
    methods.flatMap(({ mock }) => mock.calls.flatMap((call) => call.arguments)).join('\n');
}

test('a start reports the port, a stop ends the server, and its command line holds no token', async () => {
  setUp();
  const handle = await start();
  assert.deepEqual(told.ports, [handle.port]);
  assert.equal(getActiveLsPort(), handle.port);
  const { args, env, pid } = await server.next('start');
  assert.deepEqual(args.slice(0, 12), [
    '--standalone',
    ...['--override_ide_name', 'velmora'],
    ...['--subclient_type', 'hub'],
    ...['--override_ide_version', '1.2.3'],
    ...['--override_user_agent_name', 'velmora'],
    ...['--https_server_port', '0'],
    '--app_data_dir',
  ]);
  assert.ok(!args.join().includes('admin-token'));
  assert.equal(env.VELMORA_SERVER_CSRF_TOKEN, 'admin-token');
  assert.equal(env.TAVEN_CONFIG_DIR, join(server.dir, 'user data'));

  // The second call gets the promise of the first, so a single signal is sent.
  await Promise.all([host.killLanguageServer(), host.killLanguageServer()]);
  assert.equal(server.eventsOf('signal').length, 1);
  // Signal 0 only checks that the process exists, and throws once it is gone.
  assert.throws(() => process.kill(pid, 0));
  await until('the end of the server', () => told.exits === 1);
  assert.deepEqual([getActiveLsPort(), getActiveLsCsrfToken()], [0, '']);
  const log = join(server.dir, 'language_server.log');
  await until('the port in the log', () => readFileSync(log, 'utf8').includes('listening on'));
});

test('a start survives a sleep of the computer that is longer than its timeout', async () => {
  setUp({}, { lsBinary: 'server', startupTimeoutMs: 3000 });
  const body = `: > "$0.up"; sleep 0.1; echo listening on fixed port at 5 for HTTP; exec sleep 60`;
  const script = join(server.dir, 'server');
  writeFileSync(script, `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  const starting = start();
  await until('the script', () => existsSync(`${script}.up`));
  // As in a sleep, nothing runs for a while, and then the timers fire first.
  host.getLsProcess()?.kill('SIGSTOP');
  // Blocks this thread for 3.1 s, more than the timeout of 3 s, so that no timer or output is
  // handled meanwhile. The pause after it lets the due timers run while the server, still halted,
  // can't report its port.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3100);
  await pause(1);
  host.getLsProcess()?.kill('SIGCONT');
  assert.equal((await starting).port, 5);
});

const bridge = { url: 'http://127.0.0.1:9', token: 'secret' };
const INPUTS: [string, Partial<LsStartOptions>, input: string, ends: boolean][] = [
  ['a desktop start closes the input', {}, '', true],
  ['a desktop start hands over the bridge’s token', { hostBridge: bridge }, 'secret\n\n', true],
  ['a headless start keeps the input', { headless: true }, 'typed\n', false],
  [
    'a headless start hands over the bridge’s token',
    { headless: true, hostBridge: bridge },
    'secret\n\ntyped\n',
    false,
  ],
];
for (const [name, options, input, ends] of INPUTS) {
  test(name, async () => {
    setUp();
    await start(options);
    // Typed after the start, by which time the host has written the token, so this text comes
    // last.
    if (!ends) host.getLsProcess()?.stdin.write('typed\n');
    const read = () =>
      server
        .eventsOf('stdin')
        .map(({ text }) => text)
        .join('');
    await until(
      'the input',
      () => read() === input && (!ends || server.eventsOf('stdinEnd').length === 1),
    );
    assert.equal(server.eventsOf('stdinEnd').length, ends ? 1 : 0);
  });
}

test('inside WSL the end of its input stops the server', async (t) => {
  const log = logged(t);
  setUp();
  const standins = join(import.meta.dirname, '../../standins');
  process.env.SystemRoot = join(standins, 'wsl');
  process.env.HUB_STANDIN_WSL_HOME = join(standins, 'languageServer');
  await start({
    hostBridge: bridge,
    wsl: { distro: 'Ubuntu', binaryPath: '$HOME/quorvane-ls' },
  });
  const { args, env } = await server.next('start');
  assert.equal(args.at(-1), '--exit_on_stdin_close');
  assert.equal(env.VELMORA_VSCODE_HOST, '1');
  assert.equal(env.VELMORA_SERVER_CSRF_TOKEN, 'admin-token');
  assert.equal(env.TAVEN_CONFIG_DIR, undefined);
  assert.equal((await server.next('stdin')).text, 'secret\n');
  await host.killLanguageServer();
  // No signal, since a WSL start makes the host close the input instead.
  assert.equal(server.eventsOf('signal').length, 0);
  assert.equal(server.eventsOf('stdinEnd').length, 1);
  assert.doesNotMatch(log(), /SIGKILL|secret/);
});

test('a server that ends before it reports its port fails the start', async () => {
  setUp({ exitAtStart: 3 });
  await assert.rejects(start(), {
    message: 'Language server exited unexpectedly (code=3, signal=null)',
  });
  // The callbacks belong to the monitoring, which begins only after a successful first start;
  // hence no port and no exit.
  assert.deepEqual([told.ports, told.exits], [[], 0]);
  assert.equal(host.getLsProcess(), undefined);
});

test('an executable that cannot run fails the start at once', async () => {
  // This source file exists but may not be executed, so spawning gives no process ID and the host
  // throws before it notes a process.
  setUp({}, { lsBinary: import.meta.filename });
  await assert.rejects(start(), { code: 'EACCES' });
  assert.equal(host.getLsProcess(), undefined);
});

test("of endless addresses in the server's output only a few pages open, also after many sign-ins", async (t) => {
  const log = logged(t);
  setUp({}, { lsBinary: 'server' });
  const addresses = [
    'https://accounts.quorvane.example/o/oauth2/auth?client=1',
    'VELMORA_OPEN_URL: https://elsewhere.example/',
  ];
  // Writes 10,000 lines of each address. The first is for signing in and goes to the application's
  // log, the second asks for a page to be opened; each kind has its own limit of 10 a minute.
  const flood = addresses.map((line) => `yes '${line}' | head -n 10000`).join('; ');
  const body = `echo listening on fixed port at 5 for HTTP; ${flood}; echo the end; sleep 60`;
  writeFileSync(join(server.dir, 'server'), `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  await start();
  await until('the last line', () =>
    readFileSync(join(server.dir, 'language_server.log'), 'utf8').includes('end'),
  );
  assert.ok(told.opened.length > 0 && told.opened.length <= 10);
  assert.ok(log().length < 10_000);
});

test('a server that reports no port in time can still be stopped', async () => {
  setUp({ noPortLine: true }, { startupTimeoutMs: 400 });
  await assert.rejects(start(), {
    message: 'Timeout: language server did not report its port within 0.4s',
  });
  const { pid } = await server.next('start');
  // The failed start leaves the process running and known to the host, so that this stop still
  // finds it.
  await host.killLanguageServer();
  assert.throws(() => process.kill(pid, 0));
});

test('a port that is reported during a stop fails the start', async () => {
  setUp({}, { lsBinary: 'server' });
  const script = join(server.dir, 'server');
  // The trap is set before the marker file appears, so SIGTERM can't come too early. The loop
  // sleeps briefly because a shell runs a trap only after its current command has ended.
  const body = `trap 'echo listening on fixed port at 5 for HTTP; exit' TERM; : > "$0.up"; while :; do sleep 0.01; done`;
  writeFileSync(script, `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  // Has its handler in place before the stop, which causes the rejection; otherwise it could go
  // unhandled for a while.
  const failed = assert.rejects(start(), /aborted during shutdown/);
  await until('the script', () => existsSync(`${script}.up`));
  await host.killLanguageServer();
  await failed;
  assert.deepEqual([told.ports, getActiveLsPort()], [[], 0]);
});

test('a server that ignores SIGTERM is killed', async (t) => {
  const log = logged(t);
  setUp({ ignoreSigterm: true }, { stopGraceMs: 300 });
  const { process: child } = await start();
  await host.killLanguageServer();
  assert.match(log(), /\(PID \d+\) did not exit gracefully within 0\.3s\. Sending SIGKILL\./);
  await until('the end by force', () => child.signalCode === 'SIGKILL');
});

// The script gets arguments such as `/pid 123 /T /F`, so `$2` is the process ID. SIGKILL can't be
// caught and leaves no signal event, while a failing script makes the host send SIGTERM, which is
// recorded once.
for (const [name, taskkill, signals] of [
  ['Windows ends the whole process tree', 'kill -9 "$2"', 0],
  ['Windows ends the server alone when its tree cannot be ended', 'exit 1', 1],
] as const) {
  test(name, async () => {
    setUp({}, { platform: 'win32' });
    await start();
    const script = `#!/bin/sh\necho "$@" > "$0.args"\n${taskkill}\n`;
    writeFileSync(join(server.dir, 'taskkill'), script, { mode: 0o755 });
    process.env.PATH = `${server.dir}:${process.env.PATH}`;
    await host.killLanguageServer();
    const { pid } = await server.next('start');
    const args = readFileSync(join(server.dir, 'taskkill.args'), 'utf8');
    assert.equal(args, `/pid ${pid} /T /F\n`);
    assert.equal(server.eventsOf('signal').length, signals);
    assert.throws(() => process.kill(pid, 0));
  });
}

test('a crash is reported with its trace, and the server comes back', async (t) => {
  const log = logged(t);
  setUp();
  await start();
  await server.command({ do: 'crash' });
  await until('the second port', () => told.ports.length === 2);
  assert.equal(getActiveLsPort(), told.ports[1]);
  assert.equal(told.exits, 1);
  // The blank line before the end marker stems from the line break that closes the server's own
  // error output.
  assert.match(
    log(),
    /\nLanguage server crashed: exited with code 2\n--- Crash Stack Trace ---\npanic: told to crash\n\ngoroutine 1 \[running\]:\nmain.main\(\)\n\n--- End Crash Stack trace ---/,
  );
});

test("a child process that keeps the server's output open does not delay the restart", async (t) => {
  const log = logged(t);
  setUp({}, { lsBinary: 'server' });
  const script = join(server.dir, 'server');
  // The background `sleep` inherits both output streams and holds them open for 3 s after the
  // server's exit, so the host can't wait for their end to get the trace.
  const body = 'echo listening on fixed port at 5 for HTTP; echo panic: late >&2; sleep 3 & exit 1';
  writeFileSync(script, `#!/bin/sh\n${body}\n`, { mode: 0o755 });
  await start();
  await until('the second port', () => told.ports.length === 2);
  assert.match(log(), /panic: late/);

  // A stop between the crash and the end of the output prevents the restart too.
  await until('the second end', () => told.exits === 2);
  // The exit is reported before the host waits for the trace, so the stop falls in between.
  await host.killLanguageServer();
  await until('the late trace', () => log().split('panic: late').length === 3);
  await pause(20);
  assert.equal(log().split('Attempting restart').length, 2);
});

test("the server isn't restarted after its fourth crash in a row", async (t) => {
  const log = logged(t);
  setUp();
  await start();
  // Seconds before each crash. The gaps count, not the total of 100 s: none exceeds 60 s, so the
  // count goes 1, 2, 3, and the fourth crash finds it at its limit. That makes four ports, those
  // of the first start and three restarts.
  for (const [index, seconds] of [0, 30, 40, 30].entries()) {
    await until('the next port', () => told.ports.length === index + 1);
    now += seconds * 1000;
    process.kill((await server.next('start', index + 1)).pid, 'SIGKILL');
    await until('the next end', () => told.exits === index + 1);
  }
  await until('the token to be forgotten', () => getActiveLsCsrfToken() === '');
  assert.equal(told.ports.length, 4);
  assert.match(log(), /Language server crashed: killed by signal SIGKILL/);
  assert.match(log(), /Attempting restart 3\/3/);
  assert.match(log(), /Language server crashed 3 times in a row\. Giving up\./);
});

test("a crash a minute after the last counts anew, and a restart on request doesn't count", async (t) => {
  const log = logged(t);
  setUp();
  await start();
  // The second crash comes 1 + 1 + 58 = 60 s after the first, which isn't more than the window, so
  // it counts as 2. The two exits with code 42 between them touch neither count nor time. The
  // third crash comes 61 s later and starts again at 1.
  const steps = [
    ['crash', 1],
    ['exit', 1],
    ['exit', 1],
    ['crash', 58],
    ['crash', 61],
  ] as const;
  for (const [index, [kind, seconds]] of steps.entries()) {
    now += seconds * 1000;
    await server.command(kind === 'exit' ? { do: 'exit', code: 42 } : { do: 'crash' });
    await until('the next port', () => told.ports.length === index + 2);
  }
  const attempts = [...log().matchAll(/Attempting restart (\d)\/3/g)].map(([, count]) => count);
  assert.deepEqual(attempts, ['1', '2', '1']);
  assert.equal(log().split('Language server exited for restart (code 42). Restarting…').length, 3);
});

test('a stop during the pause after a crash prevents the restart', async (t) => {
  const log = logged(t);
  setUp();
  await start();
  await server.command({ do: 'crash' });
  await until('the restart', () => log().includes('Attempting restart'));
  await host.killLanguageServer();
  // Longer than the cooldown of 20 ms, after which a restart would have begun.
  await pause(60);
  assert.equal(server.eventsOf('start').length, 1);
  assert.doesNotMatch(log(), /Failed/);
});

test('a start right after a stop ignores the exit of the old server', async () => {
  setUp();
  await start();
  await host.killLanguageServer();
  // Each monitored start has its own abort signal, so the monitoring of the old server sees its
  // run as stopped and leaves the new port alone.
  const { port } = await start();
  await pause(60);
  assert.equal(getActiveLsPort(), port);
  assert.deepEqual([told.exits, server.eventsOf('start').length], [1, 2]);
});

test('only web addresses that the server asks to open are opened', async (t) => {
  const log = logged(t);
  setUp();
  await start();
  // Of the first line only the address is passed on, of the second nothing, as `file:` isn't a web
  // address. The scheme in capitals is accepted and kept. The sign-in address is logged but not
  // opened.
  for (const line of [
    'see VELMORA_OPEN_URL: https://docs.example/a?b=c now',
    'VELMORA_OPEN_URL: file:///etc/passwd',
    'VELMORA_OPEN_URL: HTTP://plain.example',
    'go to https://accounts.quorvane.example/o/oauth2/auth?client=1 please',
  ]) {
    await server.command({ do: 'print', line });
  }
  // Lines are handled in order, so once the last one shows, the three before it are done.
  await until('the address', () =>
    log().includes('  Please visit the following URL to authorize.'),
  );
  assert.deepEqual(told.opened, ['https://docs.example/a?b=c', 'HTTP://plain.example']);
  assert.match(log(), /\n {2}https:\/\/accounts\.quorvane\.example\/o\/oauth2\/auth\?client=1\n=/);
});
