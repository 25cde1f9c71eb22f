import type { PageFocus } from './contents/focus.ts';
import type { Engine } from './engine/engine.ts';

/** What the shell's parts must know of each other while the application runs. */
interface RunState {
  engine: Engine | undefined;
  /** An application has begun to load and isn't ready yet. */
  isStarting: boolean;
  /** Every open top-level window, in the order of creation. */
  windows: Set<ShellWindow>;
  focused: ShellWindow | undefined;
  /** Things that should not have happened, for the tests to see. */
  faults: string[];
}

export interface ShellWindow {
  readonly id: number;
  close(): void;
  destroy(): void;
  isVisible(): boolean;
  focus(): void;
  /** Whether the page lies somewhere in the window. */
  holds(contents: object): boolean;
  /** Whether it isn't hidden there. */
  shows(contents: object): boolean;
  /** The page that gets the keyboard with the window. */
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

/** Emits what Electron emits in a turn of its own, after the call that caused it. */
export function later(action: () => void): void {
  setImmediate(action);
}

/** Whatever listeners throw is an uncaught error in a turn of its own: what follows must go on. */
export function guarded(action: () => void): void {
  try {
    action();
  } catch (error) {
    later(() => {
      throw error;
    });
  }
}
