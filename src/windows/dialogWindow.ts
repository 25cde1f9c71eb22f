import { BrowserWindow, type BrowserWindowConstructorOptions, session } from 'electron';
import { markWebviewPopupWindow } from './registry.ts';
import { removeSessionPreloads } from './sessionPreloads.ts';

/**
 * Makes a small window in which the application itself asks the user for something. Its page gets none of
 * the scripts that others have, and can neither leave nor open another.
 */
export function createDialogWindow(
  partition: string,
  { webPreferences, ...options }: BrowserWindowConstructorOptions,
): BrowserWindow {
  const ownSession = session.fromPartition(partition);
  // Already here, so that a script that stays leaves no window behind.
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
  // The application's hooks for new pages have put theirs back.
  removeSessionPreloads(ownSession);
  markWebviewPopupWindow(window);
  if (process.platform !== 'darwin') window.removeMenu();
  window.on('page-title-updated', (event) => event.preventDefault());
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => event.preventDefault());
  return window;
}
