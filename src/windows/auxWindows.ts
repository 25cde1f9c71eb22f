import type { BaseWindow } from 'electron';

const auxWindows = new WeakSet<BaseWindow>();

/** Keeps a top-level window that is no Hub window out of every lookup of Hub windows. */
export function registerAuxWindow(window: BaseWindow): void {
  auxWindows.add(window);
}

export function isAuxWindow(window: BaseWindow | null | undefined): boolean {
  return window != null && auxWindows.has(window);
}
