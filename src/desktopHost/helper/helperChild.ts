import { type ChildProcess, spawn } from 'node:child_process';
import type { Duplex, Writable } from 'node:stream';
import { LineTooLong, SplitLines } from '../../computerActuator/splitLines.ts';
import { endWithApplication } from '../../util/childProcesses.ts';
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';

/** More than any picture of a display takes. */
const MAX_LINE_BYTES = 64 * 2 ** 20;
const MAX_MEDIA_BACKLOG_BYTES = 2 * 2 ** 20;
/** The computer has slept if a timer is later than this. */
const MAX_TIMER_LAG_MS = 1000;
const EXCERPT_CHARS = 200;

/** Where one of the native helper programs lies, and how it is run. */
export interface HelperProgram {
  binaryPath: string;
  /** After `serve`. */
  args?: string[];
  /** Absent: the application's own. */
  env?: NodeJS.ProcessEnv;
  /** It sends frame records on descriptor 3. */
  framePipe?: boolean;
  /** It takes media on descriptor 3. */
  mediaOut?: boolean;
  /** It serves its requests side by side; others in order, except that an `abort` comes first. */
  isParallel?: boolean;
}

/** What a failed one says reaches the model as it stands. */
export interface HelperReply {
  ok: boolean;
  error_code?: unknown;
  error?: unknown;
  /** Only in our own replies: the program couldn't be started. */
  not_started?: unknown;
  [field: string]: unknown;
}

export type HelperEvent = Record<string, unknown> & { event: string };

interface HelperChildListener {
  log: (text: string) => void;
  onEvent: (event: HelperEvent) => void;
  onFrameData: (chunk: Buffer) => void;
  onExit: (how: string) => void;
  onStartFailed: () => void;
}

/** A request that has no reply yet. */
interface Waiting {
  id: number;
  op: string;
  timeoutMs: number;
  sentAtMs: number;
  resolve: (reply: HelperReply) => void;
  timer?: NodeJS.Timeout;
}

export const helperFailure = (reason: string): HelperReply => ({
  ok: false,
  error_code: 'ACTION_FAILED',
  error: `ACTION_FAILED: ${reason}`,
});

/**
 * One run of a helper program: requests go in and replies and events come out as lines of JSON. Once it
 * is left, nothing that it still says is heard.
 */
export class HelperChild {
  readonly #listener: HelperChildListener;
  readonly #waiting = new Map<number, Waiting>();
  readonly #lines = new SplitLines(MAX_LINE_BYTES);
  #process: ChildProcess | undefined;
  #media: Writable | undefined;
  readonly #isParallel: boolean;
  #heardAtMs = 0;
  #isLeft = false;

  constructor(
    { binaryPath, args = [], env, framePipe, mediaOut, isParallel = false }: HelperProgram,
    listener: HelperChildListener,
  ) {
    this.#listener = listener;
    this.#isParallel = isParallel;
    try {
      this.#process = spawn(binaryPath, ['serve', ...args], {
        env,
        stdio: framePipe || mediaOut ? ['pipe', 'pipe', 'pipe', 'pipe'] : 'pipe',
      });
    } catch (error) {
      // Told later, like every other failed start.
      process.nextTick(() => this.#startFailed(error as Error));
      return;
    }
    const child = this.#process;
    const { log, onExit } = listener;
    child.on('error', (error) => {
      if (child.pid === undefined) this.#startFailed(error);
      else log(`failed: ${error.message}`);
    });
    child.on('exit', (code, signal) => {
      if (!this.#isLeft) onExit(`code=${code}, signal=${signal}`);
    });
    // By then it was asked to end, if there was time.
    endWithApplication(child, 'SIGKILL');
    // Where file handles have run out there are no pipes.
    child.stdin?.on('error', ({ message }) => log(`stdin error: ${message}`));
    child.stdout?.on('error', ({ message }) => log(`stdout error: ${message}`));
    child.stdout?.on('data', (chunk: Buffer) => this.#read(chunk));
    child.stderr?.on('error', ({ message }) => log(`stderr error: ${message}`));
    child.stderr?.on('data', (chunk: Buffer) => {
      const text = chunk.toString().trim();
      if (text) log(text);
    });
    const pipe = child.stdio?.[3] as Duplex | undefined;
    if (mediaOut) this.#media = pipe;
    pipe?.on('error', ({ message }) =>
      log(`${mediaOut ? 'media' : 'frame'} pipe error: ${message}`),
    );
    if (framePipe) pipe?.on('data', (chunk: Buffer) => this.#isLeft || listener.onFrameData(chunk));
  }

  get isRunning(): boolean {
    return !this.#isLeft && !this.#process?.killed;
  }

  /**
   * Never rejects. A program that doesn't answer in time is ended, with all that waits for it. The time
   * begins anew after a sleep of the computer, and when earlier requests have kept this one from its turn.
   */
  call(id: number, op: string, fields: object, timeoutMs: number): Promise<HelperReply> {
    return new Promise((resolve) => {
      const waiting = { id, op, timeoutMs, sentAtMs: performance.now(), resolve };
      this.#waiting.set(id, waiting);
      this.#startTimer(waiting);
      this.send({ ...fields, id, op });
    });
  }

  send(message: object): void {
    this.#process?.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  /** Drops what a slow helper has no room for, rather than keep it. */
  writeMedia(bytes: Uint8Array): boolean {
    const media = this.#media;
    if (!media?.writable || media.writableLength > MAX_MEDIA_BACKLOG_BYTES) return false;
    media.write(bytes);
    return true;
  }

  /** Gives the same reply to all requests under way, and hears nothing of the program any more. */
  leave(reply: HelperReply): void {
    this.#isLeft = true;
    for (const { resolve, timer } of this.#waiting.values()) {
      clearTimeout(timer);
      resolve(reply);
    }
    this.#waiting.clear();
  }

  end(): void {
    this.#process?.stdin?.end();
    this.#process?.kill();
  }

  #startTimer(waiting: Waiting): void {
    const { timeoutMs } = waiting;
    const dueAtMs = Date.now() + timeoutMs;
    waiting.timer = setTimeout(() => {
      const hasSlept = Date.now() > dueAtMs + MAX_TIMER_LAG_MS;
      if (hasSlept || !this.#hadItsTurn(waiting)) this.#startTimer(waiting);
      else this.#timeOut(waiting);
    }, timeoutMs);
  }

  #hadItsTurn({ id, op }: Waiting): boolean {
    const isOldest = () => [...this.#waiting.keys()].every((other) => other >= id);
    return this.#isParallel || op === 'abort' || isOldest();
  }

  #timeOut({ id, op, timeoutMs, sentAtMs, resolve }: Waiting): void {
    this.#waiting.delete(id);
    resolve(helperFailure(`helper op '${op}' timed out after ${timeoutMs}ms`));
    // One that serves its requests side by side may be slow with this one alone.
    const isAlive = this.#isParallel && this.#heardAtMs > sentAtMs;
    if (!isAlive) this.#process?.kill('SIGKILL');
  }

  #startFailed({ message }: Error): void {
    this.#listener.log(`spawn error: ${message}`);
    if (this.#isLeft) return;
    this.leave({ ...helperFailure(`helper spawn error: ${message}`), not_started: true });
    this.#listener.onStartFailed();
  }

  #read(chunk: Buffer): void {
    this.#heardAtMs = performance.now();
    try {
      for (const line of this.#lines.push(chunk)) {
        if (this.#isLeft) return;
        this.#onLine(line.toString());
      }
    } catch (error) {
      if (!(error instanceof LineTooLong)) throw error;
      this.#listener.log(`a line longer than ${MAX_LINE_BYTES} bytes`);
      this.#process?.stdout?.destroy();
      this.#process?.kill('SIGKILL');
    }
  }

  #onLine(line: string): void {
    const { log, onEvent } = this.#listener;
    const message = parseJson(line);
    if (message === undefined) return log(`bad line: ${line.slice(0, EXCERPT_CHARS)}`);
    if (!isRecord(message)) return log(`non-object line: ${line.slice(0, EXCERPT_CHARS)}`);
    // An event is one whatever else it holds.
    if (typeof message.event === 'string') return onEvent(message as HelperEvent);
    const { id } = message;
    const waiting = typeof id === 'number' && this.#waiting.get(id);
    if (!waiting) return;
    this.#waiting.delete(id as number);
    clearTimeout(waiting.timer);
    waiting.resolve(message as HelperReply);
  }
}
