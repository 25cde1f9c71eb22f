import { app, type BaseWindow } from 'electron';

/**
 * Makes this the active application. To be called before its window comes: elsewhere than on a Mac the
 * shell gives the focus to any of them.
 */
export const activateApplication = () => app.focus({ steal: true });

/** Restores a minimised window, and gives it the focus. */
export function bringToFront(window: BaseWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
