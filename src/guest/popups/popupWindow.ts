import type { BaseWindow, BrowserWindowConstructorOptions } from 'electron';
import { formatPopupWindowTitle, parsePopupWindowDimensions } from './windowRequests.ts';

/** Where a popup opens that has no window to lie over. */
const DEFAULT_POSITION = { x: 120, y: 80 };

/**
 * An ordinary window that keeps its frame and its title, by which the user knows it for what it is.
 * All of it is set, since the engine takes what isn't from the features that the page asked for.
 */
export function popupWindowOptions(
  url: string,
  features: string,
  parent: BaseWindow | undefined,
  isHidden: boolean,
): BrowserWindowConstructorOptions {
  const size = parsePopupWindowDimensions(features);
  return {
    ...size,
    ...(parent ? centredOver(parent, size) : DEFAULT_POSITION),
    ...(parent && { parent }),
    title: formatPopupWindowTitle(url),
    show: !isHidden,
    ...{ frame: true, titleBarStyle: 'default', thickFrame: true, hasShadow: true },
    roundedCorners: true,
    ...{ movable: true, resizable: true, maximizable: true, minimizable: true, closable: true },
    ...{ focusable: true, modal: false, type: 'normal', autoHideMenuBar: true },
    ...{ fullscreen: false, fullscreenable: false, simpleFullscreen: false, kiosk: false },
    ...{ alwaysOnTop: false, transparent: false, opacity: 1, skipTaskbar: false },
    webPreferences: {
      ...{ sandbox: true, contextIsolation: true },
      ...{ nodeIntegration: false, nodeIntegrationInWorker: false },
      ...{ nodeIntegrationInSubFrames: false, webviewTag: false, navigateOnDragDrop: false },
      enableBlinkFeatures: '',
    },
  };
}

/** One that is larger than its parent begins at the parent's corner. */
function centredOver(parent: BaseWindow, size: { width: number; height: number }) {
  const { x, y, width, height } = parent.getBounds();
  return {
    x: Math.round(x + Math.max(0, (width - size.width) / 2)),
    y: Math.round(y + Math.max(0, (height - size.height) / 2)),
  };
}
