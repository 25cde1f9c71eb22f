import type { PageFocus } from './contents/focus.ts';
import type { Engine } from './engine/engine.ts';

/** State that several parts of the shell share while the application runs. */
interface RunState {
  engine: Engine | undefined;
  /** Whether the application's modules have begun to load and Electron isn't ready yet. */
  isStarting: boolean;
  /** All open windows, in the order of creation. */
  windows: Set<ShellWindow>;
  focused: ShellWindow | undefined;
  /** Errors that tests get at the end of the run. */
  faults: string[];
}

export interface ShellWindow {
  close(): void;
  destroy(): void;
  isVisible(): boolean;
  focus(): void;
  /** Whether the page is part of the window, shown or hidden. */
  holds(contents: object): boolean;
  /** Whether the window shows the page. */
  shows(contents: object): boolean;
  /** The page that gets the keyboard focus together with the window. */
  keyPage: PageFocus | undefined;
  isFullScreen(): boolean;
  setFullScreen(on: boolean): void;
  emit(event: string): boolean;
}

export const state: RunState = {
  engine: undefined,
  isStarting: false,
  windows: new Set(),
  focused: undefined,
  faults: [],
};

export function runningEngine(): Engine {
  if (!state.engine) throw new Error('Cannot create pages before app is ready');
  return state.engine;
}

/** For events that Electron emits only after the call that caused them has returned. */
export function later(action: () => void): void {
  setImmediate(action);
}

/** Calls listeners. What they throw becomes an uncaught exception later, so that the caller's own work goes on. */
export function guarded(action: () => void): void {
  try {
    action();
  } catch (error) {
    later(() => {
      throw error;
    });
  }
}
