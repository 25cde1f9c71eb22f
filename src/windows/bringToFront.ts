import type { BaseWindow } from 'electron';

/** Restores a minimised window, and gives it the focus. */
export function bringToFront(window: BaseWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
