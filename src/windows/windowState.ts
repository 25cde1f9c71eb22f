import type { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { type BaseWindow, type Display, type Rectangle, screen } from 'electron';
import { getWindowStatePath } from '../util/paths.ts';
import { replaceFileSync } from '../util/replaceFile.ts';
import { hubWindowRecord } from './registry.ts';
import {
  fitSize,
  hasPosition,
  isValidRectangle,
  parseWindowState,
  resolveWindowStateForDisplays,
  rillowWindowState,
  roundWindowBounds,
  usableArea,
  type WindowState,
} from './windowGeometry.ts';

/** Pause after the last move or resize before the state is saved. */
const SAVE_DEBOUNCE_MS = 250;

const CHANGE_EVENTS = [
  'resize',
  'move',
  'maximize',
  'unmaximize',
  'enter-full-screen',
  'leave-full-screen',
];

/** Trackers of all windows, in the order in which they were opened. */
const trackers = new Map<BaseWindow, WindowStateTracker>();

export function readPersistedWindowState(): WindowState {
  try {
    return parseWindowState(JSON.parse(readFileSync(getWindowStatePath(), 'utf8')));
  } catch {
    return parseWindowState(undefined);
  }
}

function persistWindowState(state: WindowState): void {
  try {
    replaceFileSync(getWindowStatePath(), JSON.stringify(parseWindowState(state), null, 2));
  } catch (error) {
    console.error('Failed to persist window state:', error);
  }
}

interface InitialWindowStateOptions {
  /** The state to use instead of the saved one. */
  state?: WindowState | undefined;
  /** The open window near which to place the new one. */
  rillowFromWindow?: BaseWindow | undefined;
}

/** The state for a new Hub window, on the displays connected now. */
export function resolveInitialWindowState(options: InitialWindowStateOptions = {}): WindowState {
  const { state = readPersistedWindowState(), rillowFromWindow: reference } = options;
  const { displays, primary } = connectedDisplays();
  const fitted = resolveWindowStateForDisplays(state, displays, primary);
  if (!reference || reference.isDestroyed()) return fitted;
  const base = isRestored(reference) ? { ...fitted, ...normalBounds(reference) } : fitted;
  return rillowWindowState(base, displays);
}

/** Saves the window's state shortly after each change, and when it closes. */
export function trackWindowState(window: BaseWindow, initialState: WindowState): void {
  trackers.get(window)?.dispose();
  trackers.set(window, new WindowStateTracker(window, initialState));
}

/**
 * Saves the state of the preferred window, or else of the one opened last, as there is one file for all windows. The
 * quit sequence calls this, since it destroys the windows, which then emit no "close".
 */
export function flushTrackedWindowState(preferred?: BaseWindow): void {
  const live = [...trackers.values()].filter((tracker) => !tracker.window.isDestroyed());
  for (const tracker of live) tracker.cancel();
  const chosen = live.find((tracker) => tracker.window === preferred) ?? live.at(-1);
  chosen?.save();
}

class WindowStateTracker {
  readonly window: BaseWindow;
  readonly #state: WindowState;
  #timer: NodeJS.Timeout | undefined;

  constructor(window: BaseWindow, initialState: WindowState) {
    this.window = window;
    this.#state = { ...initialState };
    if (!hasPosition(this.#state) && isRestored(window)) {
      Object.assign(this.#state, normalBounds(window));
    }
    const events: EventEmitter = window;
    for (const event of CHANGE_EVENTS) events.on(event, this.#saveSoon);
    events.on('close', this.save);
    events.on('closed', this.dispose);
  }

  readonly save = (): void => {
    this.cancel();
    if (this.#capture()) persistWindowState(this.#state);
  };

  cancel(): void {
    clearTimeout(this.#timer);
  }

  readonly dispose = (): void => {
    this.cancel();
    const events: EventEmitter = this.window;
    for (const event of CHANGE_EVENTS) events.off(event, this.#saveSoon);
    events.off('close', this.save);
    events.off('closed', this.dispose);
    trackers.delete(this.window);
  };

  readonly #saveSoon = (): void => {
    this.cancel();
    this.#timer = setTimeout(this.save, SAVE_DEBOUNCE_MS).unref();
  };

  /** Reads the state from the window. Returns false if the window is minimised, for instance, and has none to save. */
  #capture(): boolean {
    const { window } = this;
    const state = this.#state;
    if (window.isDestroyed() || window.isMinimized()) return false;
    if (hubWindowRecord(window)?.isLentToPage) return false;
    state.isFullScreen = window.isFullScreen();
    // A maximized window that went full screen returns maximized.
    if (!state.isFullScreen) state.isMaximized = window.isMaximized();
    if (state.isFullScreen || state.isMaximized) this.#followToDisplay();
    else Object.assign(state, normalBounds(window));
    return true;
  }

  /** Moves the saved bounds of a maximised window to the display that it fills now. */
  #followToDisplay(): void {
    const state = this.#state;
    const bounds = this.window.getBounds();
    if (!isValidRectangle(bounds)) return;
    try {
      const display = screen.getDisplayMatching(bounds);
      const area = usableArea(display);
      if (!area) return;
      if (hasPosition(state) && screen.getDisplayMatching(state).id === display.id) return;
      const { width, height } = fitSize(state, area);
      const x = Math.round(area.x + (area.width - width) / 2);
      const y = Math.round(area.y + (area.height - height) / 2);
      Object.assign(state, { x, y, width, height });
    } catch {
      // Without displays the bounds stay as they are.
    }
  }
}

function connectedDisplays(): { displays: Display[]; primary?: Display } {
  try {
    return { displays: screen.getAllDisplays(), primary: screen.getPrimaryDisplay() };
  } catch {
    return { displays: [] };
  }
}

function isRestored(window: BaseWindow): boolean {
  return !window.isFullScreen() && !window.isMaximized() && !window.isMinimized();
}

/** The window's bounds for its state. Undefined if the system reports invalid ones. */
function normalBounds(window: BaseWindow): Rectangle | undefined {
  const bounds = window.getBounds();
  return isValidRectangle(bounds) ? roundWindowBounds(bounds) : undefined;
}
