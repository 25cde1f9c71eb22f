import { app, type BaseWindow } from 'electron';

/**
 * Makes this the active application. Call it before bringing a window to the front: except on macOS, it may focus any
 * other window.
 */
export const activateApplication = () => app.focus({ steal: true });

/** Shows and focuses a window, also if it is minimised. */
export function bringToFront(window: BaseWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
