import type { BaseWindow } from 'electron';

const auxWindows = new WeakSet<BaseWindow>();

/** Excludes a hidden helper window of the application from all lookups of Hub windows. */
export function registerAuxWindow(window: BaseWindow): void {
  auxWindows.add(window);
}

export function isAuxWindow(window: BaseWindow | null | undefined): boolean {
  return window != null && auxWindows.has(window);
}
