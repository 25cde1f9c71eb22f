import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildPages } from '../scripts/build.ts';
import { SHELL_ENTRY, SHELL_ENVIRONMENT, SHELL_NODE_OPTIONS } from '../shell/launch.ts';
import type { Ending, RunSettings } from '../shell/run.ts';
import type { Commands } from '../shell/testing/driver.ts';
import {
  CUSTOM_FLAG_OVERRIDES_STORAGE_KEY,
  WCV_THREE_LAYER_STACK_FLAG,
} from '../src/util/product.ts';
import { standinEnvironment } from '../standins/languageServer/environment.ts';
import {
  SCRIPT_ENV,
  type ServerEvent,
  type ServerScript,
} from '../standins/languageServer/script.ts';
import { until } from './until.ts';

// `npm test` has built the page scripts for all test files together.
if (!process.env.HUB_PAGES_BUILT) await buildPages();

const root = join(import.meta.dirname, '..');
const WAIT_MS = 60_000;

/** Items of the main store that turn three-layer windows on. */
const THREE_LAYERS = {
  [CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]: JSON.stringify({ [WCV_THREE_LAYER_STACK_FLAG]: true }),
};

export interface HubOptions {
  /** Command-line arguments of the application. */
  args?: string[];
  env?: Record<string, string>;
  settings?: RunSettings;
  server?: ServerScript;
  /** A folder for user data, such as that of an earlier run. It isn't removed at the end. */
  userData?: string;
  /** Items that the main store has from the beginning. */
  store?: Record<string, string>;
  /** Whether windows have three layers, as with the server's flag. */
  hasThreeLayers?: boolean;
}

/** Set by the files in `test/threeLayers`, which run the tests of another file in three-layer windows. */
const allInThreeLayers = process.env.HUB_THREE_LAYERS === '1';

/** The platform of tests that don't choose one. `HUB_PLATFORM` runs any test file as on another platform. */
const platform = (process.env.HUB_PLATFORM || process.platform) as NodeJS.Platform;
export const isMac = platform === 'darwin';

interface Reply {
  id?: number;
  result?: unknown;
  error?: string;
  ending?: Ending;
}

type Call<C extends keyof Commands> = (
  ...args: Parameters<Commands[C]>
) => Promise<Awaited<ReturnType<Commands[C]>>>;

/** A running application, with its own user data and its own stand-in language server. */
export class Hub {
  readonly userData: string;
  readonly process: ChildProcess;
  /** All that the application printed. */
  output = '';
  #journal: string;
  #keepsData: boolean;
  /** Resolves when the process has ended and all its output has been read. */
  #closed: Promise<unknown>;
  #isAwaited = false;
  #calls = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
  #lastId = 0;
  /** The application's last message before it ended by itself. */
  #ending: Ending | undefined;

  constructor(options: HubOptions = {}) {
    const { args = [], env = {}, settings = {}, server = {}, userData } = options;
    const { hasThreeLayers = allInThreeLayers } = options;
    const store = { ...options.store, ...(hasThreeLayers && THREE_LAYERS) };
    this.#keepsData = userData !== undefined;
    this.userData = userData ?? mkdtempSync(join(tmpdir(), 'hub-test-'));
    if (Object.keys(store).length > 0) {
      writeFileSync(join(this.userData, 'app_storage.json'), JSON.stringify(store));
    }
    this.#journal = join(this.userData, 'server-journal.jsonl');
    const script: ServerScript = { journal: this.#journal, ...server };
    this.process = fork(SHELL_ENTRY, ['.', `--user-data-dir=${this.userData}`, ...args], {
      cwd: root,
      execArgv: SHELL_NODE_OPTIONS,
      stdio: ['pipe', 'pipe', 'pipe', 'ipc'],
      env: {
        ...process.env,
        ...SHELL_ENVIRONMENT,
        ...standinEnvironment(),
        HOME: this.userData,
        [SCRIPT_ENV]: JSON.stringify(script),
        HUB_SHELL_RUN: JSON.stringify({ platform, ...settings }),
        ...env,
      },
    });
    this.#closed = once(this.process, 'close');
    this.#holdTest(false);
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => (this.output += text));
    }
    this.process.on('message', (reply: Reply) => this.#receive(reply));
    this.process.on('exit', () => {
      for (const { reject } of this.#calls.values()) reject(this.#endedEarly());
      this.#calls.clear();
    });
  }

  /** Starts an application and waits until its first Hub page has loaded. */
  static async start(options?: HubOptions): Promise<Hub> {
    const hub = new Hub(options);
    await hub.page();
    return hub;
  }

  /** Runs a command of the application's test driver (`shell/testing/driver.ts`). */
  ask<C extends keyof Commands>(command: C, ...args: Parameters<Commands[C]>): ReturnType<Call<C>> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#calls.set(id, { resolve, reject });
      this.#holdTest(true);
      this.process.send({ id, command, args }, (error) => {
        // All that the Hub printed, which names the cause, has arrived only when its streams have closed.
        if (error) void this.#closed.then(() => reject(this.#endedEarly()));
      });
    }) as ReturnType<Call<C>>;
  }

  /** Like the function `until`, but its error also holds the Hub's output. */
  async until<T>(what: string, question: () => Promise<T> | T): Promise<NonNullable<T>> {
    return until(what, question, { pauseMs: 20, limitMs: WAIT_MS }).catch((error) => {
      if (error.message.includes(this.output)) throw error;
      throw new Error(`${error.message}. The Hub printed:\n${this.output}`, { cause: error });
    });
  }

  /** Waits for the Hub page of the nth window to load. Returns the page's id. */
  page(index = 0): Promise<number> {
    return this.until('a loaded Hub page', async () => {
      const pages = (await this.ask('pages')).filter(({ url }) =>
        url.startsWith('https://127.0.0.1:'),
      );
      const page = pages[index];
      return page && !page.loading ? page.id : undefined;
    });
  }

  /** Runs code in a page: an expression, or a function that uses nothing outside itself. */
  evaluate<T>(page: number, code: (() => T) | string): Promise<T> {
    const text = typeof code === 'string' ? code : `(${code})()`;
    return this.ask('evaluate', page, text, false) as Promise<T>;
  }

  /** Events of the stand-in language server, from all its starts. */
  serverEvents(): ServerEvent[] {
    if (!existsSync(this.#journal)) return [];
    // The last line may be half written.
    const lines = readFileSync(this.#journal, 'utf8').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }

  /** Waits for the end of the application. Rejects if it has left anything behind, such as a process. */
  async ended(): Promise<number | NodeJS.Signals> {
    const { process: child } = this;
    this.#isAwaited = true;
    this.#holdTest(true);
    await this.#closed;
    if (!this.#keepsData) rmSync(this.userData, { recursive: true, force: true, maxRetries: 5 });
    const code = child.exitCode ?? (child.signalCode as NodeJS.Signals);
    if (child.exitCode && !this.#ending) {
      throw new Error(`The Hub broke down with ${code}:\n${this.output}`);
    }
    const { leftovers = [] } = this.#ending ?? {};
    if (leftovers.length > 0) throw new Error(`Left behind: ${leftovers.join(', ')}`);
    return code;
  }

  /** Quits the application. Rejects unless it ends with exit code 0. */
  async quit(): Promise<number | NodeJS.Signals> {
    if (this.process.connected) this.ask('quit').catch(() => {});
    const code = await this.ended();
    if (code !== 0) throw new Error(`The Hub ended with ${code}:\n${this.output}`);
    return code;
  }

  /** The error boxes that were shown, once the application has ended. */
  get errorBoxes() {
    return this.#ending?.errorBoxes ?? [];
  }

  /** The arguments that the application asked to be started again with, once it has ended. */
  get relaunchArgs() {
    return this.#ending?.relaunchArgs;
  }

  /**
   * Keeps the test's process alive only while a command is running or `ended` waits. So if a test has failed before
   * that, its process ends, and the application with it.
   */
  #holdTest(isHeld: boolean): void {
    const { channel, stdout, stderr } = this.process;
    for (const handle of [this.process, channel, stdout as Socket, stderr as Socket]) {
      if (isHeld) handle?.ref();
      else handle?.unref();
    }
  }

  #endedEarly(): Error {
    return new Error(`The Hub ended:\n${this.output}`);
  }

  #receive({ id, result, error, ending }: Reply): void {
    if (ending) this.#ending = ending;
    const call = this.#calls.get(id ?? 0);
    this.#calls.delete(id ?? 0);
    if (this.#calls.size === 0 && !this.#isAwaited) this.#holdTest(false);
    // What the application printed before its reply may be read after it, but before this.
    setImmediate(() => {
      if (error !== undefined) call?.reject(new Error(error));
      else call?.resolve(result as never);
    });
  }
}
