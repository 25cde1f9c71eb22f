/*
 * Stands in for Electron's `app`: it holds the application's life cycle and passes facts about the
 * run on from other modules. `start` makes the application ready and emits `ready`. A quit then
 * goes from `quit` through the closing of the windows to `#end` and `exit`, and windows report
 * back through `windowClosed` or `closeRefused`. Listeners of `before-quit` and `will-quit` can
 * stop it on the way. `state.windows`, which other modules share, decides when the last window is
 * gone.
 */
import { whenContentsCreated } from '../contents/contents.ts';
import { processMetrics } from '../contents/process.ts';
import { ElectronObject, onlyOn, preventable } from '../electronObject.ts';
import { whenSessionCreated } from '../session/session.ts';
import { setProductName, userAgentFallback } from '../session/userAgent.ts';
import { later, state } from '../state.ts';
import { commandLine } from './commandLine.ts';
import { dock } from './dock.ts';
import { takeInstanceLock } from './instanceLock.ts';
import { pathOf, run } from './runFacts.ts';

/**
 * The class is checked against Electron's own types for these members, so one that is missing or
 * has another signature fails the type check.
 */
type Supported = Pick<
  Electron.App,
  | 'isPackaged'
  | 'getName'
  | 'getVersion'
  | 'getAppPath'
  | 'getPath'
  | 'isReady'
  | 'whenReady'
  | 'quit'
  | 'exit'
  | 'relaunch'
  | 'requestSingleInstanceLock'
  | 'setAboutPanelOptions'
  | 'setAsDefaultProtocolClient'
  | 'isDefaultProtocolClient'
  | 'focus'
  | 'setActivationPolicy'
  | 'setAppUserModelId'
  | 'userAgentFallback'
  | 'getAppMetrics'
>;

/**
 * How far a quit has come. `asked` goes back to `no` if a window or a `will-quit` listener
 * refuses, so that a later quit can start afresh. `over` is final.
 */
type Ending = 'no' | 'asked' | 'over';

export class App extends ElectronObject implements Supported {
  readonly commandLine = commandLine as unknown as Electron.CommandLine;
  readonly run = run;
  aboutPanel: Electron.AboutPanelOptionsOptions = {};
  /** Windows shows no notifications of an application without this id. */
  userModelId = '';
  protocolClients = new Set<string>();
  /** Arguments for the next start. `run.ts` starts it, except in a test. */
  relaunchArgs: string[] | undefined;
  #ready = Promise.withResolvers<void>();
  #isReady = false;
  #ending: Ending = 'no';
  #stopListening: (() => void) | undefined;
  /**
   * Ends the process directly if `exit` is called before `start` has handed over its own function.
   */
  #finish: (code: number) => void = (code) => process.exit(code);

  constructor() {
    super();
    setProductName(() => `${this.run.name}/${this.run.version}`);
    whenSessionCreated((session) => this.emit('session-created', session));
    whenContentsCreated((contents) => this.emit('web-contents-created', {}, contents));
  }

  get isPackaged(): boolean {
    return this.run.packaged;
  }
  get name(): string {
    return this.run.name;
  }
  get dock() {
    return process.platform === 'darwin' ? dock : undefined;
  }
  get userAgentFallback(): string {
    return userAgentFallback.get();
  }
  set userAgentFallback(userAgent: string) {
    userAgentFallback.set(userAgent);
  }
  getName(): string {
    return this.run.name;
  }
  getVersion(): string {
    return this.run.version;
  }
  getAppPath(): string {
    return this.run.appPath;
  }

  getPath(name: Parameters<Electron.App['getPath']>[0]): string {
    return pathOf(name);
  }

  getAppMetrics(): Electron.ProcessMetric[] {
    return processMetrics();
  }

  isReady(): boolean {
    return this.#isReady;
  }
  whenReady(): Promise<void> {
    return this.#ready.promise;
  }

  requestSingleInstanceLock(): boolean {
    const launch = { argv: process.argv, workingDirectory: process.cwd() };
    // A held lock isn't taken again, while a failed attempt leaves the field undefined, so the
    // next call tries anew. The user-data folder decides which processes compete, so a
    // `user-data-dir` switch must be known before the first call.
    this.#stopListening ??= takeInstanceLock(this.getPath('userData'), launch, async (second) => {
      // A launch can arrive before this process is ready, and its event then waits for that.
      await this.whenReady();
      this.emit('second-instance', {}, second.argv, second.workingDirectory, null);
    });
    return this.#stopListening !== undefined;
  }

  setAboutPanelOptions(options: Electron.AboutPanelOptionsOptions): void {
    this.aboutPanel = options;
  }
  setActivationPolicy(_policy: 'regular' | 'accessory' | 'prohibited'): void {
    onlyOn(['darwin'], 'app.setActivationPolicy');
  }
  setAppUserModelId(id: string): void {
    onlyOn(['win32'], 'app.setAppUserModelId');
    this.userModelId = id;
  }
  setAsDefaultProtocolClient(protocol: string): boolean {
    this.protocolClients.add(protocol);
    return true;
  }
  isDefaultProtocolClient(protocol: string): boolean {
    return this.protocolClients.has(protocol);
  }

  focus(): void {
    [...state.windows].find((window) => window.isVisible())?.focus();
  }

  quit(): void {
    if (this.#ending !== 'no') return;
    const event = preventable();
    this.emit('before-quit', event);
    if (event.defaultPrevented) return;
    // Must be set before any window closes, as `windowClosed` reads it to tell a quit from a user
    // closing the last window.
    this.#ending = 'asked';
    if (state.windows.size === 0) this.#end();
    // `windowClosed` ends the application after the last one.
    for (const window of state.windows) window.close();
  }

  exit(code = 0): void {
    // Set first, so that windows destroyed below can't start another quit through `windowClosed`.
    // Nothing here can be prevented, unlike in `quit`.
    this.#ending = 'over';
    for (const window of state.windows) window.destroy();
    this.emit('quit', {}, code);
    this.#stopListening?.();
    this.#finish(code);
  }

  relaunch({ args = process.argv.slice(1) }: Electron.RelaunchOptions = {}): void {
    this.relaunchArgs = args;
  }

  /**
   * The last point at which a quit can be stopped. The windows are already gone by then, and the
   * application goes on without them.
   */
  #end(): void {
    const event = preventable();
    this.emit('will-quit', event);
    if (event.defaultPrevented) this.#ending = 'no';
    else this.exit(0);
  }

  /** Called by `run.ts` once Chromium runs. `finish` cleans up and ends the process. */
  start(finish: (code: number) => void): void {
    this.#finish = finish;
    this.#isReady = true;
    this.#ready.resolve();
    // Emitted last, so that listeners already find `isReady()` true.
    this.emit('ready', {}, {});
  }

  /** Called when a window or its page refuses to close, which cancels the quit. */
  closeRefused(): void {
    if (this.#ending === 'asked') this.#ending = 'no';
  }

  /** Called when a window has closed. */
  windowClosed(): void {
    if (state.windows.size > 0 || this.#ending === 'over') return;
    if (this.#ending === 'asked') this.#end();
    else if (this.listenerCount('window-all-closed') === 0) this.quit();
    else this.emit('window-all-closed');
  }
}

export const app = new App();

/**
 * Handles signals as Electron does: the first of each kind quits the application, the second kills the process. If
 * the application has its own listener, only that is called.
 */
export function quitOnSignals(): void {
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.once(signal, () => {
      // `once` has removed this listener before it runs, so a count of 0 means that the
      // application has none of its own. It also leaves the next signal of this kind to the
      // system's default, which ends the process.
      if (process.listenerCount(signal) === 0) later(() => app.quit());
    });
  }
}
