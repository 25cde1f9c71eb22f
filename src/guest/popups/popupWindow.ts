import type { BaseWindow, BrowserWindowConstructorOptions } from 'electron';
import { formatPopupWindowTitle, parsePopupWindowDimensions } from './windowRequests.ts';

/** Where a popup opens that has no window to lie over. */
const DEFAULT_POSITION = { x: 120, y: 80 };

/**
 * An ordinary window that keeps its frame and its title, by which the user knows it for what it is.
 * All is said here, since the engine takes the rest from the features that the page asked for.
 */
const ORDINARY_WINDOW: BrowserWindowConstructorOptions = {
  type: 'normal',
  frame: true,
  titleBarStyle: 'default',
  thickFrame: true,
  hasShadow: true,
  roundedCorners: true,
  movable: true,
  resizable: true,
  maximizable: true,
  minimizable: true,
  closable: true,
  focusable: true,
  modal: false,
  autoHideMenuBar: true,
  fullscreen: false,
  fullscreenable: false,
  simpleFullscreen: false,
  kiosk: false,
  alwaysOnTop: false,
  transparent: false,
  opacity: 1,
  skipTaskbar: false,
  webPreferences: {
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    nodeIntegrationInWorker: false,
    nodeIntegrationInSubFrames: false,
    webviewTag: false,
    navigateOnDragDrop: false,
    enableBlinkFeatures: '',
    safeDialogs: true,
  },
};

export function popupWindowOptions(
  url: string,
  features: string,
  parent: BaseWindow | undefined,
  isHidden: boolean,
): BrowserWindowConstructorOptions {
  const size = parsePopupWindowDimensions(features);
  const place = parent?.isDestroyed() === false ? placeOver(parent, size) : DEFAULT_POSITION;
  const title = formatPopupWindowTitle(url);
  return { ...ORDINARY_WINDOW, ...size, ...place, title, show: !isHidden };
}

/** In the middle of its parent, or at the parent's corner if it is larger. */
function placeOver(parent: BaseWindow, size: { width: number; height: number }) {
  const { x, y, width, height } = parent.getBounds();
  return {
    parent,
    x: Math.round(x + Math.max(0, (width - size.width) / 2)),
    y: Math.round(y + Math.max(0, (height - size.height) / 2)),
  };
}
