import { EventEmitter } from 'node:events';
import { FrameParser, type FrameRecord } from '../preview/frameRecords.ts';
import {
  HelperChild,
  type HelperEvent,
  type HelperProgram,
  type HelperReply,
  helperFailure,
} from './helperChild.ts';

const DEFAULT_TIMEOUT_MS = 20_000;
const PROBE_TIMEOUT_MS = 10_000;
const FIRST_RESTART_DELAY_MS = 500;
const MAX_RESTART_DELAY_MS = 10_000;

export interface DesktopHelperOptions extends HelperProgram {
  /** Prefix of the program's lines in the log. */
  name?: string;
  log?: (line: string) => void;
}

/** The part of a helper that the surface driver uses. */
export type DesktopHelperLike = Pick<
  DesktopHelper,
  'call' | 'probe' | 'running' | 'started' | 'onTakeover' | 'onReady' | 'onExit'
>;

/**
 * Keeps a native helper program running from the first call on, and starts it again whenever it ends.
 * Every call gets a reply, whatever happens to the program.
 */
export class DesktopHelper {
  readonly #options: DesktopHelperOptions;
  /** The helper chooses the names of its events, so each gets a prefix that keeps it apart. */
  readonly #emitter = new EventEmitter().setMaxListeners(0);
  #child: HelperChild | undefined;
  /** Id of the latest call. It counts on over restarts, so that no reply can be taken for another call's. */
  #lastId = 0;
  #isStopped = false;
  #hasStarted = false;
  #restartDelayMs = FIRST_RESTART_DELAY_MS;
  #restartTimer: NodeJS.Timeout | undefined;

  constructor(options: DesktopHelperOptions) {
    this.#options = options;
  }

  /** Whether the program has ever been started. */
  get started(): boolean {
    return this.#hasStarted;
  }

  get running(): boolean {
    return this.#child?.isRunning === true;
  }

  start(): void {
    if (!this.#isStopped) this.#ensureStarted();
  }

  /** Never rejects: a failure is a reply that says so. */
  async call(
    op: string,
    fields: object = {},
    timeoutMs = DEFAULT_TIMEOUT_MS,
  ): Promise<HelperReply> {
    if (this.#isStopped) return helperFailure('desktop helper stopped');
    return this.#ensureStarted().call(++this.#lastId, op, fields, timeoutMs);
  }

  /** Sends a message without a reply. Doesn't start the program. */
  notify(op: string, fields: object = {}): void {
    if (this.running) this.#child?.send({ ...fields, op });
  }

  /** Returns false if the bytes were dropped. */
  writeMedia(bytes: Uint8Array): boolean {
    return this.#child?.writeMedia(bytes) ?? false;
  }

  async probe(): Promise<HelperReply> {
    const reply = await this.call('probe', {}, PROBE_TIMEOUT_MS);
    if (reply.ok === true) return reply;
    throw new Error(typeof reply.error === 'string' ? reply.error : 'helper probe failed');
  }

  /** Ends the program for good. */
  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#restartTimer);
    this.#child?.abandon(helperFailure('desktop helper stopped'));
    this.#child?.end();
    this.#child = undefined;
  }

  onEvent(name: string, listener: (event: HelperEvent) => void): void {
    this.#emitter.on(`event ${name}`, listener);
  }

  onTakeover(listener: (event: HelperEvent) => void): void {
    this.onEvent('takeover', listener);
  }

  onReady(listener: (event: HelperEvent) => void): void {
    this.onEvent('ready', listener);
  }

  /** The listener hears of each end of the program that `stop` didn't cause. */
  onExit(listener: (how: string) => void): void {
    this.#emitter.on('exit', listener);
  }

  onFrame(listener: (record: FrameRecord) => void): void {
    this.#emitter.on('frame', listener);
  }

  #log(text: string): void {
    const { name = 'DesktopHelper', log = console.log } = this.#options;
    log(`[${name}] ${text}`);
  }

  #ensureStarted(): HelperChild {
    if (this.#child?.isRunning) return this.#child;
    // A killed program may take a while to end. It counts as ended now.
    if (this.#child) this.#lose(this.#child, 'code=null, signal=SIGKILL');
    this.#child ??= this.#spawn();
    return this.#child;
  }

  #spawn(): HelperChild {
    this.#log(`spawning ${this.#options.binaryPath} serve`);
    this.#hasStarted = true;
    // A parser for each run: the former one may have ended in the middle of a record.
    const frames = new FrameParser((record) => {
      this.#emitter.emit('frame', record);
    }, this.#options.log);
    const child: HelperChild = new HelperChild(this.#options, {
      log: (text) => this.#log(text),
      onEvent: (event) => this.#onEvent(event),
      onFrameData: (chunk) => frames.push(chunk),
      onExit: (how) => {
        this.#lose(child, how);
        this.#restartLater(how);
      },
      onStartFailed: () => {
        this.#child = undefined;
      },
    });
    return child;
  }

  #lose(child: HelperChild, how: string): void {
    this.#child = undefined;
    child.abandon(helperFailure(`helper exited (${how})`));
    this.#emitter.emit('exit', how);
  }

  #restartLater(how: string): void {
    const delayMs = this.#restartDelayMs;
    this.#log(`exited (${how}); restarting in ${delayMs}ms`);
    clearTimeout(this.#restartTimer);
    this.#restartTimer = setTimeout(() => this.start(), delayMs).unref();
    this.#restartDelayMs = Math.min(2 * delayMs, MAX_RESTART_DELAY_MS);
  }

  #onEvent(event: HelperEvent): void {
    if (event.event === 'ready') this.#restartDelayMs = FIRST_RESTART_DELAY_MS;
    const isHeard = this.#emitter.emit(`event ${event.event}`, event);
    if (event.event !== 'error' || isHeard) return;
    this.#log(`helper error event: ${JSON.stringify(event).slice(0, 200)}`);
  }
}
