/*
 * Runs a script in a child process and talks to it in lines of JSON: `run` and `reply` go to its
 * stdin, `rpc` and `done` come from its stdout. `start` sets up the handlers and limits before it
 * sends the source. Each call goes to `onRpc`, one at a time, and the answer either returns to the
 * script or ends the run. Success, failure, timeout, abort and crash all meet in `#settle`, where
 * the first one wins and the end is reported once. Runs that use the default memory probe share
 * one `ps` through module state.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { endWithApplication, signalGroup } from '../../util/childProcesses.ts';
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';
import { LineTooLong, SplitLines } from '../../util/splitLines.ts';
import { unexpected } from '../../util/unexpected.ts';
import { truncateUtf8, utf8Length } from '../../util/utf8.ts';
import {
  MAX_SCRIPT_TIMEOUT_MS,
  type ScriptDiagnostics,
  type ScriptFault,
  type ScriptOutcome,
  type ScriptRpcAnswer,
  type ScriptRunnerOptions,
  type ScriptRunOptions,
} from './contract.ts';
import { guardAgainstCrash } from './crashGuard.ts';

export const MAX_STDOUT_LINE_BYTES = 4 * 1024 * 1024;
/** Longest line with a call. Parsing blocks the event loop, so only return values may be longer. */
const MAX_RPC_LINE_BYTES = 64 * 1024;
/** Each part of a JSON value has at least one of these characters, so they tell how long parsing takes. */
const MARKS = new Set(Buffer.from('",:[{'));
/** Values with more marks are over 256 KiB, which is more than an agent may get. */
const MAX_MARKS = 300_000;
/**
 * All of stderr is counted, but only its head is kept for the diagnostics.
 */
const MAX_STDERR_BYTES = 64 * 1024;
const STDERR_HEAD_BYTES = 2048;
const MAX_SCRIPT_ERROR_TEXT_BYTES = 2048;
const DEFAULT_SCRIPT_TIMEOUT_MS = 30_000;
const RSS_POLL_INTERVAL_MS = 150;
const MAX_SCRIPT_RSS_BYTES = 256 * 1024 * 1024;
/** How long output may still come through the pipes after the exit. */
const EXIT_CLOSE_GRACE_MS = 500;
const MAX_RPC_METHOD_LENGTH = 64;

/**
 * What a script may report as its own failure. Anything else becomes `SCRIPT_ERROR`, so that no
 * script can pass itself off as the user's Stop or a missing permission.
 */
const DEFAULT_SCRIPT_ERROR_CODES: ReadonlySet<unknown> = new Set([
  'SCRIPT_ERROR',
  'STALE_REF',
  'ELEMENT_NOT_FOUND',
  'AX_ACTION_FAILED',
  'ACTION_NOT_SUPPORTED',
  'SELECTION_UNCHANGED',
  'NO_WINDOW',
  'WINDOW_OFF_DISPLAY',
]);

/** Runs one script in a child process. Breaking the protocol or a limit ends the child. */
export class ScriptRun {
  readonly #options: ScriptRunnerOptions;
  readonly #runOptions: ScriptRunOptions;
  readonly #source: string;
  readonly #onEnd: (outcome: ScriptOutcome, diagnostics: ScriptDiagnostics) => void;
  readonly #timeoutMs: number;
  readonly #sourceBytes: number;
  readonly #sourceSha256Prefix: string;
  /**
   * Durations count from the construction, not from `start`.
   */
  readonly #startedAt = performance.now();
  readonly #lines = new SplitLines(MAX_STDOUT_LINE_BYTES);
  /** Functions that undo what the run has set up. */
  readonly #cleanUps: (() => void)[] = [];
  #child: ChildProcess | undefined;
  /**
   * Events may still arrive after the end, so handlers look at this before they act.
   */
  #settled = false;
  /**
   * Highest call id so far. Starting at 0 fits the rule that ids are positive and rise.
   */
  #lastCall = 0;
  /** Id of the call that has no answer yet. */
  #openCall: number | undefined;
  #rpcCount = 0;
  #stderrBytes = 0;
  #stderrHead = Buffer.alloc(0);
  /**
   * A probe may take longer than the polling interval; this keeps a second one from starting
   * meanwhile.
   */
  #probing = false;

  constructor(
    options: ScriptRunnerOptions,
    source: string,
    runOptions: ScriptRunOptions,
    onEnd: (outcome: ScriptOutcome, diagnostics: ScriptDiagnostics) => void,
  ) {
    this.#options = options;
    this.#runOptions = runOptions;
    this.#source = source;
    this.#onEnd = onEnd;
    const { timeoutMs = DEFAULT_SCRIPT_TIMEOUT_MS } = runOptions;
    // A longer timeout is cut to the maximum without an error.
    this.#timeoutMs = Math.min(timeoutMs, MAX_SCRIPT_TIMEOUT_MS);
    this.#sourceBytes = utf8Length(source);
    // Twelve hex digits let log entries be matched to a source without logging its text.
    this.#sourceSha256Prefix = createHash('sha256').update(source).digest('hex').slice(0, 12);
  }

  start(): void {
    const { binaryPath, log, spawnFn = spawn } = this.#options;
    const { signal } = this.#runOptions;
    log?.('script_run_start', {
      sourceBytes: this.#sourceBytes,
      sourceSha256Prefix: this.#sourceSha256Prefix,
      timeoutMs: this.#timeoutMs,
    });
    // Looks for the child when the abort happens: before the spawn there is nothing to kill, so
    // `killed` is false.
    const onAbort = () => this.#fail(abortFault(signal?.reason), this.#child !== undefined);
    // A signal that is already aborted fires no further event, so it has to be checked by hand.
    if (signal?.aborted) return onAbort();
    try {
      // The empty `env` keeps the application's variables from the child. `detached` gives it a
      // process group of its own, which `#settle` later signals as a whole.
      this.#child = spawnFn(binaryPath, [], { env: {}, stdio: 'pipe', detached: true });
    } catch (error) {
      return this.#notStarted(error);
    }
    const child = this.#child;
    // Later errors, such as of a failed kill, are told by the exit too.
    child.on('error', (error) => child.pid === undefined && this.#notStarted(error));
    endWithApplication(child, 'SIGKILL', { group: true });
    if (child.pid !== undefined) this.#cleanUps.push(guardAgainstCrash(child.pid));
    const { stdin, stdout, stderr } = child;
    // An error without a listener would be thrown, for example when a write hits a pipe that the
    // child has closed.
    for (const pipe of [stdin, stdout, stderr]) pipe?.on('error', () => {});
    if (!stdin || !stdout || !stderr) {
      return this.fail('SCRIPT_SPAWN_FAILED', 'child is missing a stdio pipe');
    }
    stdout.on('data', (chunk: Buffer) => this.#onStdout(chunk));
    stderr.on('data', (chunk: Buffer) => this.#onStderr(chunk));
    // A last `done` may still be in the pipe at the exit, so this waits for `close`. The timer
    // covers pipes that stay open because another process holds them.
    child.on('exit', () => {
      if (this.#settled) return;
      const grace = setTimeout(() => this.#crashed(), EXIT_CLOSE_GRACE_MS);
      this.#cleanUps.push(() => clearTimeout(grace));
    });
    child.on('close', () => this.#crashed());

    signal?.addEventListener('abort', onAbort);
    const tooLate = `script exceeded its ${this.#timeoutMs} ms wall-clock limit`;
    const timeout = setTimeout(() => this.fail('SCRIPT_TIMEOUT', tooLate), this.#timeoutMs);
    const poll = setInterval(() => void this.#probeMemory(), RSS_POLL_INTERVAL_MS);
    this.#cleanUps.push(() => {
      signal?.removeEventListener('abort', onAbort);
      clearTimeout(timeout);
      clearInterval(poll);
    });
    // Comes last, so that the handlers and limits are in place before the script can do anything.
    this.#send({ type: 'run', source: this.#source });
  }

  /**
   * `killed` tells that the run was cut short from this side. The group gets its signal in
   * `#settle` whatever the flag says.
   */
  fail(code: string, message: string): void {
    this.#fail({ code, message }, true);
  }

  #fail(fault: ScriptFault, killed: boolean): void {
    this.#settle({ ok: false, ...fault, killed });
  }

  #breach(message: string): void {
    this.fail('PROTOCOL_VIOLATION', message);
  }

  #notStarted(error: unknown): void {
    const { code } = error as NodeJS.ErrnoException;
    // Only the errno goes into the message, as in `spawn failed: ENOENT`; a missing or odd code
    // becomes `unknown`.
    const errno = /^[A-Z0-9_]{1,32}$/.test(code ?? '') ? code : 'unknown';
    this.#fail({ code: 'SCRIPT_SPAWN_FAILED', message: `spawn failed: ${errno}` }, false);
  }

  /**
   * Reached from `close` as well as from the grace timer. After a `done` it has no effect, as the
   * run is settled by then.
   */
  #crashed(): void {
    const { signalCode, exitCode } = this.#child ?? {};
    const how = signalCode ? `signal ${signalCode}` : `exit code ${exitCode}`;
    const message = `script exited without done (${how})`;
    this.#fail({ code: 'SCRIPT_CRASHED', message }, false);
  }

  #onStdout(chunk: Buffer): void {
    if (this.#settled) return;
    try {
      // One chunk may hold several lines. Once a line has ended the run, those after it are
      // dropped.
      for (const line of this.#lines.push(chunk)) {
        this.#onLine(line);
        if (this.#settled) return;
      }
    } catch (error) {
      if (!(error instanceof LineTooLong)) throw error;
      this.#breach('stdout line exceeds 4 MiB');
    }
  }

  #onStderr(chunk: Buffer): void {
    if (this.#settled) return;
    this.#stderrBytes += chunk.length;
    // With 2000 bytes kept and a chunk of 100, the first 48 are added and the rest is only
    // counted.
    const room = STDERR_HEAD_BYTES - this.#stderrHead.length;
    if (room > 0) this.#stderrHead = Buffer.concat([this.#stderrHead, chunk.subarray(0, room)]);
    if (this.#stderrBytes > MAX_STDERR_BYTES) this.#breach('stderr exceeds 64 KiB');
  }

  #onLine(line: Buffer): void {
    // Has to come before the parsing, whose cost it bounds. Short lines skip the count, as they
    // can't hold that many marks.
    if (line.length > MAX_RPC_LINE_BYTES && marksIn(line) > MAX_MARKS) {
      const message = 'the return value or error has too many parts; return less';
      return this.#fail({ code: 'SCRIPT_ERROR', message }, false);
    }
    const message = parseJson(line.toString());
    if (message === undefined) return this.#breach('stdout line is not valid JSON');
    if (!isRecord(message) || typeof message.type !== 'string') {
      return this.#breach('stdout message is not an object with a type');
    }
    // The type is known only after parsing, so the tighter limit for calls can't be applied
    // earlier.
    if (message.type === 'rpc' && line.length > MAX_RPC_LINE_BYTES) {
      this.#breach('rpc line exceeds 64 KiB');
    } else if (message.type === 'rpc') void this.#onCall(message);
    else if (message.type === 'done') this.#onDone(message);
    else this.#breach('unexpected stdout message type');
  }

  async #onCall({ id, method, params }: Record<string, unknown>): Promise<void> {
    if (typeof id !== 'number' || !Number.isSafeInteger(id) || id <= 0) {
      return this.#breach('rpc id must be a positive integer');
    }
    if (this.#openCall !== undefined) {
      return this.#breach('rpc sent while another rpc is in flight');
    }
    // Gaps are fine: 1, 2, 5 passes, but a second 5 or a later 4 ends the run.
    if (id <= this.#lastCall) return this.#breach('rpc id is not strictly increasing');
    if (typeof method !== 'string' || !method || method.length > MAX_RPC_METHOD_LENGTH) {
      return this.#breach('rpc method must be a non-empty string');
    }
    if (!isRecord(params)) return this.#breach('rpc params must be an object');
    // Set before the first `await`, so that a second call in the same chunk already finds this one
    // open.
    this.#openCall = this.#lastCall = id;
    this.#rpcCount++;
    try {
      // The run may end while the handler works; `#answer` then drops the late answer.
      this.#answer(id, await this.#runOptions.onRpc(method, params, id));
    } catch (error) {
      unexpected(error);
      this.fail('INTERNAL_ERROR', 'rpc handler failed');
    }
  }

  #answer(id: number, answer: ScriptRpcAnswer): void {
    if (this.#settled) return;
    // Cleared before the reply is sent, as the script may make its next call as soon as it has
    // read it.
    this.#openCall = undefined;
    if ('kill' in answer) {
      this.fail(answer.kill.code || 'INTERNAL_ERROR', answer.kill.message);
    } else if ('error' in answer) {
      this.#send({ type: 'reply', id, error: answer.error });
    } else if (isRecord(answer.result)) {
      this.#send({ type: 'reply', id, result: answer.result });
    } else {
      this.fail('INTERNAL_ERROR', 'rpc handler returned a malformed result');
    }
  }

  /**
   * A `done` without a value counts as null, so `#succeed` has something that serializes: the text
   * `null`.
   */
  #onDone({ ok, value = null, error }: Record<string, unknown>): void {
    if (this.#openCall !== undefined) return this.#breach('done sent while an rpc is in flight');
    if (ok === true) return this.#succeed(value);
    if (ok !== false) return this.#breach('done.ok must be a boolean');
    if (!isRecord(error)) return this.#breach('done.error must be an object');
    const { allowedScriptErrorCodes: allowed = DEFAULT_SCRIPT_ERROR_CODES } = this.#options;
    // The code of a failed call that the script didn't catch.
    const reported = error.desktop_code || error.code;
    const text = (value: unknown) =>
      typeof value === 'string' ? truncateUtf8(value, MAX_SCRIPT_ERROR_TEXT_BYTES) : '';
    // A code outside the allowed set is replaced, but the script's message and stack are kept,
    // each cut to 2048 bytes.
    this.#settle({
      ok,
      code: typeof reported === 'string' && allowed.has(reported) ? reported : 'SCRIPT_ERROR',
      message: text(error.message),
      killed: false,
      ...(typeof error.stack === 'string' && { stack: text(error.stack) }),
    });
  }

  #succeed(value: unknown): void {
    let valueJson: string;
    try {
      valueJson = JSON.stringify(value);
    } catch {
      // `JSON.parse` takes values that are nested too deeply for `JSON.stringify`.
      const message = 'the return value is nested too deeply';
      return this.#fail({ code: 'SCRIPT_ERROR', message }, false);
    }
    this.#settle({ ok: true, valueJson });
  }

  #send(message: object): void {
    let line: string;
    try {
      // `JSON.stringify` escapes line breaks inside strings, so each message stays on one line.
      line = `${JSON.stringify(message)}\n`;
    } catch {
      return this.fail('INTERNAL_ERROR', 'failed to serialize a message for the script');
    }
    this.#child?.stdin?.write(line);
  }

  async #probeMemory(): Promise<void> {
    const pid = this.#child?.pid;
    if (this.#probing || pid === undefined) return;
    this.#probing = true;
    const { rssBytes = defaultRssBytes } = this.#options;
    // A probe that fails gives undefined and is skipped; the next poll tries again.
    const bytes = await rssBytes(pid).catch(() => undefined);
    this.#probing = false;
    if (bytes === undefined || bytes <= MAX_SCRIPT_RSS_BYTES) return;
    const mib = Math.round(bytes / 2 ** 20);
    this.fail('MEMORY_LIMIT_EXCEEDED', `script RSS ${mib} MiB exceeds 256 MiB`);
  }

  /** The one way out of a run. Whatever happens after it is ignored. */
  #settle(outcome: ScriptOutcome): void {
    if (this.#settled) return;
    // Set before the clean-up, so that events caused by destroying pipes or killing the child
    // can't settle the run again.
    this.#settled = true;
    for (const cleanUp of this.#cleanUps) cleanUp();
    const child = this.#child;
    for (const pipe of [child?.stdin, child?.stdout, child?.stderr]) pipe?.destroy();
    // Also after a success, so that processes left in the child's group don't outlive the run.
    if (child) signalGroup(child, 'SIGKILL');
    // The exit code and signal are often still null here, as the kill was only just sent and
    // nothing waits for the exit.
    const diagnostics: ScriptDiagnostics = {
      sourceBytes: this.#sourceBytes,
      sourceSha256Prefix: this.#sourceSha256Prefix,
      durationMs: Math.round(performance.now() - this.#startedAt),
      rpcCount: this.#rpcCount,
      stderrBytes: this.#stderrBytes,
      stderrHead: this.#stderrHead.toString(),
      exitCode: child?.exitCode ?? null,
      exitSignal: child?.signalCode ?? null,
    };
    const { durationMs, rpcCount, stderrBytes, sourceSha256Prefix } = diagnostics;
    this.#options.log?.('script_run_end', {
      ok: outcome.ok,
      code: outcome.ok ? 'OK' : outcome.code,
      killed: !outcome.ok && outcome.killed,
      durationMs,
      rpcCount,
      stderrBytes,
      sourceSha256Prefix,
      ...(outcome.ok && { valueBytes: utf8Length(outcome.valueJson) }),
    });
    // Called last, when timers and listeners are gone and the end is logged.
    this.#onEnd(outcome, diagnostics);
  }
}

function abortFault(reason: unknown): ScriptFault {
  const fallback = 'script run aborted';
  // A plain `abort()` has a `DOMException` as its reason, whose `code` is a number, so it ends up
  // as `ABORTED`.
  if (!isRecord(reason) || typeof reason.code !== 'string' || !reason.code) {
    return { code: 'ABORTED', message: fallback };
  }
  const { code, message } = reason;
  return { code, message: typeof message === 'string' ? message : fallback };
}

/** Estimates the work of parsing a line, in a fraction of the time that parsing takes. */
function marksIn(line: Buffer): number {
  let marks = 0;
  // `[1,2,3]` has three marks, the bracket and two commas. Marks inside strings count too, so the
  // estimate may be high. Bytes of multi-byte characters are never mistaken for marks, as they are
  // all above ASCII.
  for (let i = 0; i < line.length; i++) if (MARKS.has(line[i]!)) marks++;
  return marks;
}

/** Process ids for the next `ps`, and its answer: resident bytes by process id. */
const askedPids = new Set<number>();
/**
 * Set while a `ps` is still gathering ids, undefined otherwise.
 */
let sizes: Promise<ReadonlyMap<number, number>> | undefined;

/** Asks one `ps` for all scripts, as each start of it holds up the main loop. Never fails. */
async function defaultRssBytes(pid: number): Promise<number | undefined> {
  // The id must be in the set before the shared request reads it. The first caller starts that
  // request, and later ones join it.
  askedPids.add(pid);
  sizes ??= rssOfAsked();
  return (await sizes).get(pid);
}

async function rssOfAsked(): Promise<ReadonlyMap<number, number>> {
  // All requests within one interval share the `ps` at its end.
  await delay(RSS_POLL_INTERVAL_MS - (performance.now() % RSS_POLL_INTERVAL_MS));
  // Two columns in one `-o` would be a single one on macOS, with the rest as its header.
  const args = ['-o', 'pid=', '-o', 'rss=', '-p', [...askedPids].join()];
  // Both are reset before `ps` starts, with no `await` in between. A request that comes while it
  // runs thus opens a new round instead of getting an answer without its id.
  askedPids.clear();
  sizes = undefined;
  try {
    const { stdout } = await promisify(execFile)('ps', args, { timeout: 1000 });
    const rows = stdout.matchAll(/(\d+)\s+(\d+)/g);
    // `ps` reports KiB: a row of `123 2048` becomes 2097152 bytes for process 123.
    return new Map([...rows].map(([, pid, kib]) => [Number(pid), Number(kib) * 1024]));
  } catch {
    // A `ps` that fails or takes over a second leaves the sizes unknown, which `#probeMemory`
    // doesn't count as a breach.
    return new Map();
  }
}
