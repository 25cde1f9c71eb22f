import { type ChildProcess, spawn } from 'node:child_process';
import type { Duplex, Writable } from 'node:stream';
import { endWithApplication } from '../../util/childProcesses.ts';
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';
import { LineTooLong, SplitLines } from '../../util/splitLines.ts';

/** Longest line that a helper may write, which is more than any screenshot takes. */
const MAX_LINE_BYTES = 64 * 2 ** 20;
/** Media that a slow helper may leave unread before more is dropped. */
const MAX_MEDIA_BACKLOG_BYTES = 2 * 2 ** 20;
/** The computer must have slept if a timer fires later than this. */
const MAX_TIMER_LAG_MS = 1000;
/** Characters of an invalid line that are logged. */
const EXCERPT_CHARS = 200;

/** A native helper program, and how it is run. */
export interface HelperProgram {
  binaryPath: string;
  /** Arguments after `serve`. */
  args?: string[];
  /** Default: the application's own environment. */
  env?: NodeJS.ProcessEnv;
  /** The program writes frame records to file descriptor 3. */
  framePipe?: boolean;
  /** The program reads media from file descriptor 3. */
  mediaOut?: boolean;
  /** The program serves requests side by side. Others serve them in order, `abort` first. */
  isParallel?: boolean;
}

/** The model reads the code and the text of a failed reply as they stand. */
export interface HelperReply {
  ok: boolean;
  error_code?: unknown;
  error?: unknown;
  /** Set by this application if the program couldn't be started. */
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
 * One run of a helper program: requests go in and replies and events come out as lines of JSON. After `abandon`
 * all further output is ignored.
 */
export class HelperChild {
  readonly #listener: HelperChildListener;
  readonly #waiting = new Map<number, Waiting>();
  readonly #lines = new SplitLines(MAX_LINE_BYTES);
  #process: ChildProcess | undefined;
  #media: Writable | undefined;
  readonly #isParallel: boolean;
  #heardAtMs = 0;
  #isAbandoned = false;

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
      // Reported asynchronously, like every other failed start.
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
      if (!this.#isAbandoned) onExit(`code=${code}, signal=${signal}`);
    });
    // A last resort: a regular quit has asked the program to end before.
    endWithApplication(child, 'SIGKILL');
    // The pipes are missing if there are no file descriptors left.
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
    if (framePipe)
      pipe?.on('data', (chunk: Buffer) => this.#isAbandoned || listener.onFrameData(chunk));
  }

  get isRunning(): boolean {
    return !this.#isAbandoned && !this.#process?.killed;
  }

  /**
   * Never rejects. A program that doesn't reply in time is killed, which fails its other calls too. The time
   * begins when the earlier requests are served, and anew if the computer has slept.
   */
  call(id: number, op: string, fields: object, timeoutMs: number): Promise<HelperReply> {
    return new Promise((resolve) => {
      const waiting = { id, op, timeoutMs, sentAtMs: performance.now(), resolve };
      this.#waiting.set(id, waiting);
      if (this.#isParallel || op === 'abort') this.#startTimer(waiting);
      else this.#startNextTimer();
      this.send({ ...fields, id, op });
    });
  }

  send(message: object): void {
    this.#process?.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  /** Returns false if the bytes were dropped, as they are if the program reads too slowly. */
  writeMedia(bytes: Uint8Array): boolean {
    const media = this.#media;
    if (!media?.writable || media.writableLength > MAX_MEDIA_BACKLOG_BYTES) return false;
    media.write(bytes);
    return true;
  }

  /** Gives all open calls the same reply, and ignores the program from now on. */
  abandon(reply: HelperReply): void {
    this.#isAbandoned = true;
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

  /** Starts the timer of the request whose turn it is. */
  #startNextTimer(): void {
    const [next] = this.#waiting.values();
    if (next && !next.timer) this.#startTimer(next);
  }

  #startTimer(waiting: Waiting): void {
    const { timeoutMs } = waiting;
    const dueAtMs = Date.now() + timeoutMs;
    waiting.timer = setTimeout(() => {
      const hasSlept = Date.now() > dueAtMs + MAX_TIMER_LAG_MS;
      if (hasSlept) this.#startTimer(waiting);
      else this.#timeOut(waiting);
    }, timeoutMs);
  }

  #timeOut({ id, op, timeoutMs, sentAtMs }: Waiting): void {
    this.#settle(id, helperFailure(`helper op '${op}' timed out after ${timeoutMs}ms`));
    // A program that serves requests side by side may be slow with this one alone.
    const isAlive = this.#isParallel && this.#heardAtMs > sentAtMs;
    if (!isAlive) this.#process?.kill('SIGKILL');
  }

  #settle(id: number, reply: HelperReply): void {
    const waiting = this.#waiting.get(id);
    if (!waiting) return;
    this.#waiting.delete(id);
    clearTimeout(waiting.timer);
    waiting.resolve(reply);
    this.#startNextTimer();
  }

  #startFailed({ message }: Error): void {
    this.#listener.log(`spawn error: ${message}`);
    if (this.#isAbandoned) return;
    this.abandon({ ...helperFailure(`helper spawn error: ${message}`), not_started: true });
    this.#listener.onStartFailed();
  }

  #read(chunk: Buffer): void {
    this.#heardAtMs = performance.now();
    try {
      for (const line of this.#lines.push(chunk)) {
        if (this.#isAbandoned) return;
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
    // Every message with an `event` is one, whatever its other fields say.
    if (typeof message.event === 'string') return onEvent(message as HelperEvent);
    if (typeof message.id === 'number') this.#settle(message.id, message as HelperReply);
  }
}
