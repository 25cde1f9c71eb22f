import type { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import type { BrowserWindow } from 'electron';
import { within } from '../../../util/within.ts';
import type { WindowState } from '../../../windows/windowGeometry.ts';
import { errorMessage } from '../../errors/remoteError.ts';
import { sanitizeRemoteText } from '../../errors/sanitizeRemoteText.ts';
import { resolveSshConfigFile } from '../../sshConfig/chosenFile.ts';
import { keyOfHost, type NamedHost } from '../namedHost.ts';
import {
  MAX_CHECK_MISSES,
  readSavedWindows,
  type SavedSshWindow,
  writeSavedWindows,
} from './savedWindows.ts';

/** Delay that joins the changes of a drag, or of several windows at a start, in one save. */
const SAVE_DELAY_MS = 250;
/** Time to check a window's config file, which may lie on a network drive that hangs. */
const CONFIG_CHECK_BUDGET_MS = 2000;
/** Time after which an announced quit for an update counts as failed. */
const UPDATE_QUIT_GRACE_MS = 60_000;

/** Events after which a window's bounds are saved. On Linux there is no event for the end of a move. */
const BOUNDS_EVENTS = [
  'move',
  'resize',
  'maximize',
  'unmaximize',
  'enter-full-screen',
  'leave-full-screen',
];

/** Set once the list no longer follows the windows, since a quit closes them. */
type Freeze =
  | { until: 'never' }
  /** Follows the windows again if the quit for an update doesn't come. */
  | { until: 'thaw'; timer: NodeJS.Timeout }
  | undefined;

/** Opens a saved window, or throws. */
type OpenWindow = (saved: NamedHost & { bounds?: WindowState }) => BrowserWindow;

/** Saves which SSH windows are open, and reopens them at the next start. */
export class SshWindowRestore {
  readonly #file: string;
  /** Saved windows that haven't been reopened, or not yet. */
  #pending: SavedSshWindow[];
  /** The open windows. The one that had the focus last is at the end. */
  readonly #tracked = new Map<BrowserWindow, SavedSshWindow>();
  #freeze: Freeze;
  #saveTimer: NodeJS.Timeout | undefined;

  constructor(file: string) {
    this.#file = file;
    this.#pending = readSavedWindows(file);
  }

  /** Reopens the windows of the last run, and gives the focus to the one that had it last. */
  async restore(open: OpenWindow, { focus = true }: { focus?: boolean } = {}): Promise<void> {
    const checks = new Map<string, Promise<string | undefined>>();
    const check = (file: string) => {
      const checked = checks.get(file) ?? checkConfigFile(file);
      checks.set(file, checked);
      return checked;
    };
    const reopened = this.#pending.map((saved) => this.#reopen(saved, open, check));
    const last = (await Promise.all(reopened)).findLast((window) => window !== undefined);
    if (focus && !this.#freeze && last && !last.isDestroyed()) last.focus();
    this.#saveSoon();
  }

  /** Keeps an open window in the list until the user closes it. */
  track(window: BrowserWindow, { host, configFile }: NamedHost): void {
    if (this.#freeze?.until === 'never' || this.#tracked.has(window)) return;
    const saved: SavedSshWindow = configFile === undefined ? { host } : { host, configFile };
    this.#tracked.set(window, saved);
    // Replaces a saved window of the same host that couldn't be reopened.
    this.#pending = this.#pending.filter((each) => keyOfHost(each) !== keyOfHost(saved));
    const events: EventEmitter = window;
    for (const event of BOUNDS_EVENTS) events.on(event, () => this.#saveSoon());
    window.on('focus', () => {
      this.#tracked.delete(window);
      this.#tracked.set(window, saved);
      this.#saveSoon();
    });
    // When the user logs out, Windows closes the windows without a quit of the application.
    window.on('session-end', () => this.freeze());
    window.once('closed', () => {
      if (this.#freeze) return;
      this.#tracked.delete(window);
      this.#saveSoon();
    });
    this.#saveSoon();
  }

  /** Saves the list for the last time, before a quit closes the windows. */
  freeze(): void {
    if (!this.#freeze) this.#save();
    else if (this.#freeze.until === 'thaw') clearTimeout(this.#freeze.timer);
    this.#freeze = { until: 'never' };
  }

  /** Freezes the list before a quit for an update. If that doesn't come, the list follows the windows again. */
  freezeForUpdate(): void {
    if (this.#freeze) return;
    this.#save();
    const timer = setTimeout(() => this.#thaw(), UPDATE_QUIT_GRACE_MS).unref();
    this.#freeze = { until: 'thaw', timer };
  }

  /** Reopens a window. Without an `await`, unless it has a config file that must be checked first. */
  async #reopen(
    saved: SavedSshWindow,
    open: OpenWindow,
    check: (file: string) => Promise<string | undefined>,
  ): Promise<BrowserWindow | undefined> {
    const { host, bounds } = saved;
    let { configFile } = saved;
    try {
      if (configFile !== undefined) configFile = await check(configFile);
    } catch (error) {
      if (!this.#freeze) this.#miss(saved, sanitizeRemoteText(errorMessage(error), 300));
      return undefined;
    }
    if (this.#freeze) return undefined;
    try {
      const window = open({ host, configFile, bounds });
      this.track(window, { host, configFile });
      this.#pending = this.#pending.filter((each) => each !== saved);
      return window;
    } catch (error) {
      console.warn(`[SSH] Could not reopen the window on ${shown(host)}:`, error);
      this.#miss(saved, 'its window failed to open');
      return undefined;
    }
  }

  #thaw(): void {
    this.#freeze = undefined;
    for (const [window, saved] of this.#tracked) {
      if (!window.isDestroyed()) continue;
      this.#tracked.delete(window);
      this.#pending.push(saved);
    }
    this.#saveSoon();
  }

  #miss(saved: SavedSshWindow, reason: string): void {
    saved.misses = (saved.misses ?? 0) + 1;
    const isLast = saved.misses >= MAX_CHECK_MISSES;
    if (isLast) this.#pending = this.#pending.filter((each) => each !== saved);
    const when = isLast ? 'any more' : 'this time';
    console.warn(`[SSH] Not reopening the window on ${shown(saved.host)} ${when}: ${reason}`);
  }

  #saveSoon(): void {
    if (this.#freeze) return;
    clearTimeout(this.#saveTimer);
    this.#saveTimer = setTimeout(() => this.#save(), SAVE_DELAY_MS).unref();
  }

  #save(): void {
    clearTimeout(this.#saveTimer);
    for (const [window, saved] of this.#tracked) saved.bounds = boundsOf(window) ?? saved.bounds;
    const windows = [...this.#pending, ...this.#tracked.values()];
    // Users without SSH windows get no file.
    if (windows.length > 0 || existsSync(this.#file)) writeSavedWindows(this.#file, windows);
  }
}

const shown = (host: string) => sanitizeRemoteText(host, 200);

/** The window's bounds, or undefined if it is being destroyed: its errors must not stop a quit. */
function boundsOf(window: BrowserWindow): WindowState | undefined {
  try {
    if (window.isDestroyed()) return undefined;
    return {
      ...window.getNormalBounds(),
      isMaximized: window.isMaximized(),
      isFullScreen: window.isFullScreen(),
    };
  } catch {
    return undefined;
  }
}

async function checkConfigFile(file: string): Promise<string | undefined> {
  // In an object, since `undefined` is a valid result: the usual config file.
  const resolved = resolveSshConfigFile(file).then((configFile) => ({ configFile }));
  const checked = await within(CONFIG_CHECK_BUDGET_MS, resolved);
  if (!checked) throw new Error('its SSH config file took too long to check.');
  return checked.configFile;
}
