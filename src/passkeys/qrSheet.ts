import { type BaseWindow, BrowserWindow, type Rectangle, session } from 'electron';
import { pageAddress } from '../util/html.ts';
import { markWebviewPopupWindow } from '../windows/registry.ts';
import { removeSessionPreloads } from '../windows/sessionPreloads.ts';
import type { CableQrSheet } from './cableCeremony.ts';
import { buildCableQrModalHtml, MODAL_DIALOG_WIDTH } from './qrSheetPage.ts';

const MODAL_DIALOG_DEFAULT_HEIGHT = 496;
const MIN_HEIGHT = 400;
const MAX_HEIGHT = 720;
const MODAL_TOP_OFFSET_PX = 12;
const BOTTOM_MARGIN_PX = 8;
/** In memory, and without the scripts that the application puts into other pages. */
const SHEET_PARTITION = 'passkey-sheet';

/** Shows the QR code in a small window over the tab that asks, and keeps it there. */
export function createDefaultModalWindow(
  rpId: string,
  qrSvg: string,
  parentWindow: BaseWindow | undefined,
  onUserClosed: () => void,
  webviewOffsetInParent?: Rectangle,
): CableQrSheet {
  const parent = parentWindow?.isDestroyed() ? undefined : parentWindow;
  let height = MODAL_DIALOG_DEFAULT_HEIGHT;
  let isOurs = false;
  const place = () =>
    parent && !parent.isDestroyed()
      ? placeSheet(parent.getContentBounds(), height, webviewOffsetInParent)
      : undefined;
  const window = makeWindow(parent, { height, ...place() });
  const contents = window.webContents;
  const follow = () => {
    if (!window.isDestroyed()) window.setBounds({ width: MODAL_DIALOG_WIDTH, height, ...place() });
  };
  const run = async (code: string): Promise<unknown> =>
    window.isDestroyed() ? undefined : contents.executeJavaScript(code);

  parent?.on('move', follow);
  parent?.on('resize', follow);
  window.once('closed', () => {
    parent?.off('move', follow);
    parent?.off('resize', follow);
    if (!isOurs) onUserClosed();
  });
  const end = () => {
    if (!window.isDestroyed()) window.close();
  };
  // Nobody could see what is left of it, nor close it.
  contents.once('render-process-gone', end);
  contents.once('did-finish-load', async () => {
    const measured = await run(
      'Math.ceil(document.getElementById("card")?.getBoundingClientRect().height ?? 0)',
    ).catch(() => 0);
    if (window.isDestroyed()) return;
    const isUsable = Number(measured) >= MIN_HEIGHT && Number(measured) <= MAX_HEIGHT;
    if (isUsable) height = Number(measured);
    follow();
    window.show();
  });
  window.loadURL(pageAddress(buildCableQrModalHtml(rpId, qrSvg))).catch(end);

  return {
    updateStatus(text) {
      const code = `document.getElementById('status').textContent = ${JSON.stringify(text)}`;
      run(code).catch(() => {});
    },
    close() {
      isOurs = true;
      end();
    },
  };
}

/**
 * Centred over the tab and near its top, or over the whole content where the tab's place isn't known. It moves
 * up rather than leave the window at the bottom, but never above the tab.
 */
export function placeSheet(
  content: Rectangle,
  height: number,
  tab: Partial<Rectangle> = {},
): Pick<Rectangle, 'x' | 'y'> {
  const { x: tabX = 0, y: tabY = 0, width: tabWidth = 0, height: tabHeight = 0 } = tab;
  const left = tabWidth > 0 ? content.x + tabX : content.x;
  const width = tabWidth > 0 ? tabWidth : content.width;
  const top = tabHeight > 0 ? content.y + tabY : content.y;
  const lowest = Math.max(top, content.y + content.height - height - BOTTOM_MARGIN_PX);
  return {
    x: Math.round(left + (width - MODAL_DIALOG_WIDTH) / 2),
    y: Math.min(Math.round(top + MODAL_TOP_OFFSET_PX), lowest),
  };
}

function makeWindow(
  parent: BaseWindow | undefined,
  place: Partial<Rectangle> & { height: number },
): BrowserWindow {
  const sheetSession = session.fromPartition(SHEET_PARTITION);
  const window = new BrowserWindow({
    parent,
    // A modal one would hang from the middle of the window's title bar on macOS.
    modal: false,
    show: false,
    useContentSize: true,
    width: MODAL_DIALOG_WIDTH,
    ...place,
    frame: false,
    transparent: true,
    hasShadow: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    title: 'Passkeys',
    webPreferences: {
      session: sheetSession,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      devTools: false,
    },
  });
  // Put there by the application's hooks for new sessions and pages.
  removeSessionPreloads(sheetSession);
  markWebviewPopupWindow(window);
  if (process.platform !== 'darwin') window.removeMenu();
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => event.preventDefault());
  return window;
}
