/*
 * Each test hands script source to a real ScriptRunner, which starts it in a real child process,
 * and then checks the outcome that comes back. The sources either call the host through `desktop`,
 * or write raw protocol messages themselves to show how the host reacts to a child that
 * misbehaves. Children started through the shared helper are collected in one list, which the test
 * of the limits later searches for survivors. The executable is shared by the tests and disposed
 * of after the last one.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { after, test } from 'node:test';
import { ScriptExecutable } from '../../../standins/desktop/scriptExecutable.ts';
import { isRunning } from '../../../test/processes.ts';
import { until } from '../../../test/until.ts';
import type { ScriptOutcome, ScriptRunOptions } from './contract.ts';
import { MAX_STDOUT_LINE_BYTES } from './run.ts';
import { ScriptRunner } from './runner.ts';

const executable = new ScriptExecutable();
after(() => executable[Symbol.dispose]());

const children: ChildProcess[] = [];
const spawnFn = (path: string, args: string[], options: SpawnOptions) => {
  const child = spawn(path, args, options);
  children.push(child);
  return child;
};

/**
 * A new runner for each script, because one runner refuses a second script while the first is
 * going and some tests run several at once.
 */
const makeRunner = () => new ScriptRunner({ binaryPath: executable.path, spawnFn });

/**
 * The default handler answers any call with an empty result. The options are spread last, so a
 * test can replace it.
 */
const run = (source: string, options: Partial<ScriptRunOptions> = {}) =>
  makeRunner().run(source, { onRpc: () => ({ result: {} }), ...options });

/**
 * Folds an outcome into one string, so that code, killed flag and message are checked together: a
 * success gives its JSON, a failure something like `ABORTED true: script run aborted`.
 */
const brief = (outcome: ScriptOutcome) =>
  outcome.ok ? outcome.valueJson : `${outcome.code} ${outcome.killed}: ${outcome.message}`;

test('a script calls the host, and returns a value', async () => {
  const asked: unknown[] = [];
  // Covers both directions of an answer: a result becomes the value of the call, while an error is
  // thrown inside the script with the host's code as `desktopCode`. The second call has no
  // argument and still reaches the host with `{}`.
  const source = `
    const { n } = await desktop.double({ n: 21 });
    try {
      await desktop.fail();
    } catch ({ message, desktopCode }) {
      return [n, message, desktopCode];
    }`;
  const outcome = await run(source, {
    onRpc(method, params, id) {
      asked.push([method, params, id]);
      if (method === 'double') return { result: { n: 42 } };
      return { error: { code: 'STALE_REF', message: 'gone' } };
    },
  });
  assert.deepEqual(outcome, { ok: true, valueJson: '[42,"gone","STALE_REF"]' });
  assert.deepEqual(asked, [
    ['double', { n: 21 }, 1],
    ['fail', {}, 2],
  ]);
  assert.equal(brief(await run('')), 'null');
});

test('every breach of the protocol ends the child', async () => {
  // Valid messages that the cases below spread and then spoil in one field, so that each breach is
  // the single reason for the failure.
  const rpc = { type: 'rpc', id: 1, method: 'x', params: {} };
  const done = { type: 'done', ok: true };
  const cases: [unknown[], string][] = [
    [[[]], 'stdout message is not an object with a type'],
    [[{ type: 1 }], 'stdout message is not an object with a type'],
    [[{ type: 'other' }], 'unexpected stdout message type'],
    [[{ ...rpc, id: 1.5 }], 'rpc id must be a positive integer'],
    [[rpc, { ...rpc, id: 2 }], 'rpc sent while another rpc is in flight'],
    [[rpc, done], 'done sent while an rpc is in flight'],
    [[{ ...rpc, method: 'x'.repeat(65) }], 'rpc method must be a non-empty string'],
    [[{ ...rpc, params: [] }], 'rpc params must be an object'],
    [[{ ...rpc, params: { text: 'x'.repeat(65_536) } }], 'rpc line exceeds 64 KiB'],
    [[{ ...done, ok: 'true' }], 'done.ok must be a boolean'],
    [[{ ...done, ok: false }], 'done.error must be an object'],
  ];
  const ask = async ([messages, text]: (typeof cases)[0]) => {
    // All messages of a case go out in one write, so the second is already sent when the host
    // deals with the first. That is what makes an rpc count as still in flight.
    const lines = messages.map((message) => `${JSON.stringify(message)}\n`).join('');
    const outcome = await run(
      `process.stdout.write(${JSON.stringify(lines)}); await new Promise(() => {})`,
    );
    assert.equal(brief(outcome), `PROTOCOL_VIOLATION true: ${text}`);
  };
  // The 11 cases run in groups of 4, 4 and 3, which limits how many children are alive at once.
  for (let i = 0; i < cases.length; i += 4) await Promise.all(cases.slice(i, i + 4).map(ask));
  assert.match(brief(await run("process.stdout.write('\\n')")), /stdout line is not valid JSON/);
  // The awaited call has used up id 1 and is answered by then, so the repeated id is the fault
  // here and not a second rpc in flight.
  const again = "await desktop.x(); send({ type: 'rpc', id: 1, method: 'x', params: {} })";
  assert.match(brief(await run(again)), /rpc id is not strictly increasing/);
});

test('a line may be exactly 4 MiB long', async () => {
  // Builds a message whose JSON is exactly `bytes` long. The frame with an empty value takes 36
  // characters, and each `x` adds one byte without escaping.
  const line = (bytes: number) => `
    const frame = JSON.stringify({ type: 'done', ok: true, value: '' }).length;
    send({ type: 'done', ok: true, value: 'x'.repeat(${bytes} - frame) });
    await new Promise(() => {});`;
  const longest = await run(line(MAX_STDOUT_LINE_BYTES));
  // With its two quotes the value is 34 bytes shorter than the limit, hence the margin of 50.
  assert.ok(longest.ok && longest.valueJson.length > MAX_STDOUT_LINE_BYTES - 50);
  const text = 'PROTOCOL_VIOLATION true: stdout line exceeds 4 MiB';
  assert.equal(brief(await run(line(MAX_STDOUT_LINE_BYTES + 1))), text);
});

test('a script is ended by its limits, and no child is left', async () => {
  const forever = 'await new Promise(() => {})';
  // The sizes sit close to the limits where that is possible: 65537 bytes on stderr fail and 65536
  // pass. The 300 MiB buffer is filled with ones so that its pages really count as resident
  // memory. The flag after the code tells whether the host had to kill the child.
  const cases: [source: string, expected: RegExp, timeoutMs?: number][] = [
    ['for (;;);', /^SCRIPT_TIMEOUT true: script exceeded its 600 ms wall-clock limit$/, 600],
    [
      `const hoard = Buffer.alloc(300 * 2 ** 20, 1); ${forever}; hoard[0]`,
      /^MEMORY_LIMIT_EXCEEDED true: script RSS \d+ MiB exceeds 256 MiB$/,
    ],
    [`process.stderr.write('x'.repeat(65537)); ${forever}`, /^PROTOCOL_.* stderr exceeds 64 KiB$/],
    ["process.stderr.write('x'.repeat(65536))", /^null$/],
    [
      `const nested = '['.repeat(1e5) + ']'.repeat(1e5);
      process.stdout.write('{"type":"done","ok":true,"value":' + nested + '}\\n'); ${forever}`,
      /^SCRIPT_ERROR false: the return value is nested too deeply$/,
    ],
    [
      `process.stdout.write('{"type":"done","ok":true,"value":[' + '[],'.repeat(2e5) + '0]}\\n'); ${forever}`,
      /^SCRIPT_ERROR false: the return value or error has too many parts; return less$/,
    ],
    ['process.exit(1)', /^SCRIPT_CRASHED false: script exited without done \(exit code 1\)$/],
    [`process.kill(process.pid, 'SIGKILL'); ${forever}`, /^SCRIPT_CRASHED .*\(signal SIGKILL\)$/],
  ];
  for (const [source, expected, timeoutMs] of cases) {
    assert.match(brief(await run(source, { timeoutMs })), expected);
  }
  // `??` binds more loosely than `!==`: a signal name counts as ended, and without one the exit
  // code must be set.
  const haveEnded = () =>
    children.every(({ exitCode, signalCode }) => signalCode ?? exitCode !== null);
  await until('the end of all children', haveEnded);
});

test('a script that loops does not outlive a crash of the application', async () => {
  const module = JSON.stringify(new URL('runner.ts', import.meta.url));
  // The application is a separate process, so that it can be killed without ending the test. Its
  // script passes on its own pid and then blocks its event loop, so no handler inside the script
  // could notice that the host is gone.
  const code = `import { ScriptRunner } from ${module};
    const source = 'await desktop.pid({ pid: process.pid }); for (;;);';
    const onRpc = (_, { pid }) => (console.log(pid), { result: {} });
    new ScriptRunner({ binaryPath: '${executable.path}' }).run(source, { onRpc });`;
  const application = spawn(process.execPath, ['--input-type=module', '--eval', code]);
  const [pid] = await once(application.stdout, 'data');
  assert.equal(isRunning(Number(pid)), true);
  // SIGKILL cannot be caught, so the application gets no chance to clean up after itself.
  application.kill('SIGKILL');
  await until('the end of the script', () => !isRunning(Number(pid)));
});

test('a script cannot pass itself off as the host', async () => {
  for (const [code, desktop_code, expected] of [
    ['USER_STOP', undefined, 'SCRIPT_ERROR'],
    ['SCRIPT_ERROR', 'STALE_REF', 'STALE_REF'],
    ['STALE_REF', 'WINDOW_MINIMIZED_OR_CLOSED', 'SCRIPT_ERROR'],
  ]) {
    // The message is cut from 2000 to 1024 characters, which are 2048 bytes in UTF-8 as each takes
    // two.
    const error = { code, desktop_code, message: '\u00e9'.repeat(2000), stack: 'at x' };
    const message = JSON.stringify({ type: 'done', ok: false, error });
    assert.deepEqual(await run(`send(${message}); await new Promise(() => {})`), {
      ok: false,
      code: expected,
      message: '\u00e9'.repeat(1024),
      stack: 'at x',
      killed: false,
    });
  }
});

test('the host can end a run with its own code and message', async () => {
  const endless = 'await desktop.ask()';
  const never = () => new Promise<never>(() => {});
  const kill = { code: 'POINTER_BUSY', message: 'busy' };
  assert.equal(brief(await run(endless, { onRpc: () => ({ kill }) })), 'POINTER_BUSY true: busy');
  // The text of the handler's error must not show up in the outcome, which carries a fixed message
  // instead.
  const onRpc = () => Promise.reject(new Error('secret'));
  const failed = 'INTERNAL_ERROR true: rpc handler failed';
  assert.equal(brief(await run(endless, { onRpc })), failed);

  const text = 'script run aborted';
  const signal = AbortSignal.abort({ code: 'AGENT_PAUSED' });
  assert.equal(brief(await run(endless, { signal })), `AGENT_PAUSED false: ${text}`);
  const stop = new AbortController();
  const asked = Promise.withResolvers<void>();
  const stopped = run(endless, {
    signal: stop.signal,
    onRpc() {
      asked.resolve();
      return never();
    },
  });
  // Aborting only once the script has asked makes sure that a live child is hit, hence `killed` is
  // true here and false for the signal that was aborted beforehand.
  await asked.promise;
  stop.abort();
  assert.equal(brief(await stopped), `ABORTED true: ${text}`);

  const runner = makeRunner();
  // `run` marks the runner as busy before it returns, so the second call is refused without any
  // wait.
  const first = runner.run(endless, { onRpc: never });
  const second = await runner.run(endless, { onRpc: never });
  assert.equal(brief(second), 'RUNNER_BUSY false: another script is already running');
  assert.equal(runner.abort('USER_STOP', 'enough'), true);
  // The runner is free as soon as `abort` returns, before the outcome of the first run is awaited.
  assert.equal(runner.running, false);
  assert.equal(brief(await first), 'USER_STOP true: enough');
  assert.equal(runner.abort(), false);
});

test('a program that does not start is reported as such, and nothing of the script is logged', async () => {
  const log: unknown[] = [];
  const missing = new ScriptRunner({
    binaryPath: '/nowhere/desktop-script',
    // Keeps the names of the fields and the value of `code` alone, as durations differ from run to
    // run. The start event has no code, hence the `undefined` below.
    log: (event, fields) => log.push([event, ...Object.keys(fields)], fields.code),
  });
  const outcome = await missing.run('secret', { onRpc: () => ({ result: {} }) });
  assert.equal(brief(outcome), 'SCRIPT_SPAWN_FAILED false: spawn failed: ENOENT');
  const end = ['ok', 'code', 'killed', 'durationMs', 'rpcCount', 'stderrBytes'];
  assert.deepEqual(log, [
    ['script_run_start', 'sourceBytes', 'sourceSha256Prefix', 'timeoutMs'],
    undefined,
    ['script_run_end', ...end, 'sourceSha256Prefix'],
    'SCRIPT_SPAWN_FAILED',
  ]);
  assert.equal(missing.lastDiagnostics?.sourceSha256Prefix, '2bb80d537b1d');
});

test('processes that a script has started end with it', async () => {
  // The sleep would go on for a minute by itself, so its early end shows that it was ended along
  // with the script.
  const outcome = await run(`
    const { spawn } = await import('node:child_process');
    return spawn('/bin/sleep', ['60'], { stdio: 'ignore' }).pid;`);
  assert.ok(outcome.ok);
  await until('the end of what it started', () => !isRunning(Number(outcome.valueJson)));
});
