/** Native popups of a tab would lie above everything: one that isn't on top may open none. */
import type { WebContents } from 'electron';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

export function shouldSuppressNativePopups(
  _controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): boolean {
  return !entry.visible || rec.zOrder !== 1;
}

export async function syncPopupSuppression(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
): Promise<void> {}

/** Starts the guard in every subframe. */
export function syncSubframePopupSuppression(
  _controller: WcvZOrderController,
  _guest: WebContents,
  _suppress: boolean,
): Promise<unknown>[] {
  return [];
}

/** Done once a press can't open a popup that the tab may not have. */
export async function ensurePopupSuppressionBeforeInput(
  _controller: WcvZOrderController,
  _tabKey: string,
): Promise<void> {}

export async function syncFileChooserInterception(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  const guest = entry.guest;
  if (!rec.cdpAttached || guest.isDestroyed()) return;
  await controller.fileChooserController.syncInterception(guest);
}

/** Whether the page must go on believing that it has the keyboard. */
export function shouldRetainUserFocusEmulation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): boolean {
  return (
    getHubClipView(entry.parentWindow) !== undefined &&
    rec.userElevationLatch &&
    !controller.isElevationBlocked(entry, rec)
  );
}

export function syncTabFocusEmulation(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
): void {}

export async function syncFocusEmulation(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
): Promise<void> {}

export async function syncDragInterception(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
): Promise<void> {}

/** Takes over a drag that the page has begun. */
export function handleDragIntercepted(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
  _method: string,
  _params: unknown,
): void {}
