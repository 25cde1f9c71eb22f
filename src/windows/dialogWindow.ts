import { BrowserWindow, type BrowserWindowConstructorOptions, session } from 'electron';
import { markWebviewPopupWindow } from './registry.ts';
import { removeSessionPreloads } from './sessionPreloads.ts';

/**
 * Creates a small window for a question of the application itself. Its page has no preload scripts but its own, and can
 * neither navigate nor open windows.
 */
export function createDialogWindow(
  partition: string,
  { webPreferences, ...options }: BrowserWindowConstructorOptions,
): BrowserWindow {
  const ownSession = session.fromPartition(partition);
  // Removed before there is a window, since this throws if it fails.
  removeSessionPreloads(ownSession);
  const window = new BrowserWindow({
    show: false,
    useContentSize: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    ...options,
    webPreferences: {
      ...webPreferences,
      session: ownSession,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      devTools: false,
    },
  });
  // Removed once more, as `core/pageHooks.ts` has added its scripts for the new page.
  removeSessionPreloads(ownSession);
  markWebviewPopupWindow(window);
  if (process.platform !== 'darwin') window.removeMenu();
  window.on('page-title-updated', (event) => event.preventDefault());
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => event.preventDefault());
  return window;
}
