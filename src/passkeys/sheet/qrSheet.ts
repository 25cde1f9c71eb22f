import type { BaseWindow, Rectangle } from 'electron';
import { pageAddress } from '../../util/html.ts';
import { createDialogWindow } from '../../windows/dialogWindow.ts';
import type { CableQrSheet } from '../phone/cableCeremony.ts';
import { buildCableQrModalHtml, MODAL_DIALOG_WIDTH } from './qrSheetPage.ts';

const MODAL_DIALOG_DEFAULT_HEIGHT = 496;
const MIN_HEIGHT = 400;
const MAX_HEIGHT = 720;
const MODAL_TOP_OFFSET_PX = 12;
const BOTTOM_MARGIN_PX = 8;
const SHEET_PARTITION = 'passkey-sheet';

/** Opens the sheet with the QR code: a small window that stays over the tab that asks. */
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
  const window = createDialogWindow(SHEET_PARTITION, {
    parent,
    // On macOS a modal window would hang from the middle of the parent's title bar.
    modal: false,
    width: MODAL_DIALOG_WIDTH,
    height,
    ...place(),
    frame: false,
    transparent: true,
    hasShadow: true,
    title: 'Passkeys',
  });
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
  // Without its renderer process the window would stay, invisible and without a way to close it.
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
 * The sheet's position: centred near the top of the tab, or of the whole window if the tab's position isn't
 * known. It moves up rather than leave the window at the bottom, but never above the tab.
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
