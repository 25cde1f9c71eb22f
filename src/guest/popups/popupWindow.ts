import type { BaseWindow, BrowserWindowConstructorOptions } from 'electron';
import { formatPopupWindowTitle, parsePopupWindowDimensions } from './windowRequests.ts';

/** Position of a popup without a parent window. */
const DEFAULT_POSITION = { x: 120, y: 80 };

/**
 * Options of an ordinary window, whose frame and title show the user that it is a popup. They are complete, since
 * Electron takes all others from the features that the page has asked for.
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

/** Centres the popup over its parent window. One that is larger begins at the parent's corner. */
function placeOver(parent: BaseWindow, size: { width: number; height: number }) {
  const { x, y, width, height } = parent.getBounds();
  return {
    parent,
    x: Math.round(x + Math.max(0, (width - size.width) / 2)),
    y: Math.round(y + Math.max(0, (height - size.height) / 2)),
  };
}
