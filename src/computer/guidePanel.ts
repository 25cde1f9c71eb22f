/*
 * Runs the helper program as a child process that shows the panel, and talks with it in lines of
 * JSON. Commands go to its stdin; events come back on stdout and update the state kept here, while
 * stderr is only logged. The panel's life is that of the process: `onEnd` is called when the
 * process exits or fails, not when `close` is called.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { endWithApplication } from '../util/childProcesses.ts';
import { isRecord } from '../util/isRecord.ts';
import { parseJson } from '../util/parseJson.ts';
import { LineTooLong, SplitLines } from '../util/splitLines.ts';
import { unexpected } from '../util/unexpected.ts';
import type { GuideApp } from './guideApp.ts';
import type { PermissionPane } from './permissionPanes.ts';

const KILL_AFTER_MS = 3000;
const MAX_LOGGED_CHARS = 500;
const MAX_LINE_BYTES = 64 * 1024;
/**
 * Words that don't match are logged as `other`, so the helper can't put spaces, line breaks or
 * long text into these log entries.
 */
const TOKEN = /^[a-z0-9_]{1,24}$/;

export interface GuidePanelOptions {
  pane: PermissionPane;
  app: GuideApp;
  helperPath: string;
  env: NodeJS.ProcessEnv;
  log: (text: string) => void;
  onEnd: (why: string) => void;
}

/** A panel beside the privacy settings of macOS, which shows what to drag there or to turn on. */
export class GuidePanel {
  readonly pane: PermissionPane;
  /** The panel has reported that it closes by itself. */
  isClosing = false;
  readonly #child: ChildProcess;
  readonly #log: GuidePanelOptions['log'];
  /**
   * Must match what the helper shows: it is passed at the start, then follows the helper's
   * reports.
   */
  #state = 'add';
  #killTimer: NodeJS.Timeout | undefined;

  constructor({ pane, app, helperPath, env, log, onEnd }: GuidePanelOptions) {
    this.pane = pane;
    this.#log = log;
    const what = ['--pane', pane, '--app', app.bundlePath, '--name', app.name];
    const child = spawn(helperPath, ['perm-guide', ...what, '--state', this.#state], { env });
    this.#child = child;
    endWithApplication(child);
    // A process that can't be spawned emits `error` and may never emit `exit`, so both lead here.
    const end = (why: string) => {
      clearTimeout(this.#killTimer);
      onEnd(why);
    };
    child.on('error', ({ message }) => end(`error: ${message}`));
    child.on('exit', (code, signal) => end(signal ? `signal ${signal}` : `exit ${code}`));
    // The process may have ended before it is told to close.
    child.stdin?.on('error', () => {});
    readLines(child.stdout, (line) => this.#onLine(line));
    readLines(child.stderr, (line) => log(line.slice(0, MAX_LOGGED_CHARS)));
  }

  /**
   * False if the process couldn't be spawned. This is known right after construction, before
   * `error` is emitted.
   */
  get hasStarted(): boolean {
    return this.#child.pid !== undefined;
  }

  /** Shows the application's icon, which the user must drag into the settings. */
  showTile(): void {
    // Sends nothing unless the helper has reported `enable` since. The state changes before the
    // helper answers, so repeated calls send one message.
    if (this.#state === 'add') return;
    this.#state = 'add';
    this.#send({ op: 'state', state: 'add' });
  }

  /**
   * Asks first, then ends the input, and kills the process if it is still there after 3 seconds.
   * The exit clears the timer, which doesn't keep the application running by itself.
   */
  close(): void {
    this.#send({ op: 'close' });
    this.#child.stdin?.end();
    this.#killTimer = setTimeout(() => this.#child.kill(), KILL_AFTER_MS).unref();
  }

  #send(message: object): void {
    this.#child.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  #onLine(line: string): void {
    const message = parseJson(line);
    if (!isRecord(message)) return;
    switch (message.event) {
      case 'perm_guide_state': {
        const { state, hint, by } = message;
        // Other values are dropped, so the state is only ever `add` or `enable`.
        if (state !== 'add' && state !== 'enable') return;
        this.#state = state;
        // For example, `by: 'user'` is logged as `by=user`, but `by: 'User 1'` as `by=other`.
        const why = typeof by === 'string' ? ` by=${tokenOf(by)}` : '';
        return this.#log(`state: ${state}${hint === 'stale_row' ? ' hint=stale_row' : ''}${why}`);
      }
      case 'perm_guide_closed':
        this.isClosing = true;
        return this.#log(`closed: ${tokenOf(message.reason)}`);
      case 'perm_guide_dropped': {
        const { accepted, operation, on_settings: onSettings } = message;
        const how = typeof operation === 'string' ? tokenOf(operation) : 'unknown';
        const where = typeof onSettings === 'boolean' ? onSettings : 'unknown';
        this.#log(`dropped: accepted=${accepted === true} operation=${how} on_settings=${where}`);
      }
    }
  }
}

/** A word from the helper as it may be logged. */
const tokenOf = (word: unknown) => (typeof word === 'string' && TOKEN.test(word) ? word : 'other');

/**
 * A chunk may end in the middle of a line, so each stream needs its own splitter.
 */
function readLines(stream: Readable | null, read: (line: string) => void): void {
  const lines = new SplitLines(MAX_LINE_BYTES);
  // The stream is missing if there are no file descriptors left.
  stream
    ?.on('error', () => {})
    .on('data', (chunk: Buffer) => {
      // Also catches what `read` throws, not only a line over the limit.
      try {
        for (const line of lines.push(chunk)) read(line.toString());
      } catch (error) {
        if (!(error instanceof LineTooLong)) unexpected(error);
        stream.destroy();
      }
    });
}
