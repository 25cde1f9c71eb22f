import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { isSameTab, type TabRef } from './catcherState.ts';
import { newTabRecord, type WcvZOrderState, type WcvZOrderTabRecord } from './zOrderState.ts';

/** The tab's record, made on first use, with all hooks in place. */
export function ensureRecord(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
): WcvZOrderTabRecord {
  const { tabStates } = controller;
  const { tabKey, webContentsId, parentWindow } = entry;
  const known = tabStates.get(tabKey);
  const isCurrent = known?.webContentsId === webContentsId;
  const rec = known ?? newTabRecord(webContentsId);
  if (!known) tabStates.set(tabKey, rec);
  else if (!isCurrent) renew(controller, entry, rec);
  controller.attachWindowHooks(parentWindow);
  controller.attachGuestHooks(entry, rec);
  if (isCurrent) return rec;
  controller.syncMenuShortcutSuppression(entry, rec);
  void controller.syncPopupSuppression(entry, rec);
  if (known) controller.catcherOf(parentWindow)?.syncCursor();
  return rec;
}

/** The key has another page. Only what covers the tab's place in the Hub page is as before. */
function renew(controller: WcvZOrderController, entry: WcvTabEntry, rec: WcvZOrderTabRecord): void {
  const { overlayActive, cdpAttachEpoch, visualZoomGen } = rec;
  controller.viewportOverrides.delete(entry.tabKey);
  for (const field of Object.keys(rec)) Reflect.deleteProperty(rec, field);
  Object.assign(rec, newTabRecord(entry.webContentsId), {
    overlayActive,
    cdpAttachEpoch: cdpAttachEpoch + 1,
    visualZoomGen: visualZoomGen + 1,
  });
}

export function getState(
  controller: WcvZOrderController,
  tabKey: string,
): WcvZOrderState | undefined {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry) return undefined;
  const rec = controller.ensureRecord(entry);
  return {
    tabKey,
    zOrder: rec.zOrder,
    userElevationLatch: rec.userElevationLatch,
    dragElevationActive: false,
    overlayActive: rec.overlayActive,
    portalOverlayOpen: controller.windowPortalOpen.get(entry.parentWindow) ?? false,
    isAgentStepActive: entry.isAgentStepActive,
  };
}

export function refOf(controller: WcvZOrderController, entry: WcvTabEntry): TabRef {
  const { tabKey, webContentsId } = entry;
  return { tabKey, webContentsId, commitSeq: controller.tabStates.get(tabKey)?.clipCommitSeq ?? 0 };
}

/** The tab if it can still take what was meant for it. */
export function unchangedTab(
  controller: WcvZOrderController,
  ref: TabRef,
): WcvTabEntry | undefined {
  const entry = controller.registry.getEntry(ref.tabKey);
  if (!entry || entry.crashed || entry.guest.isDestroyed()) return undefined;
  return isSameTab(controller.refOf(entry), ref) ? entry : undefined;
}

export function resetTabPinchState(
  _controller: WcvZOrderController,
  rec: WcvZOrderTabRecord,
): void {
  rec.visualZoomGen++;
  rec.visualZoomUnlocked = false;
  rec.pinchZoomed = false;
  rec.queuedPinch = undefined;
}

export function clearTabInputQueues(
  _controller: WcvZOrderController,
  rec: WcvZOrderTabRecord | undefined,
): void {
  if (!rec) return;
  rec.pinchInFlight = undefined;
  rec.queuedPinch = undefined;
  rec.hoverInFlight = undefined;
  rec.queuedHoverMove = undefined;
}

/** The application's menu gets no shortcut of a tab that the user isn't in. */
export function syncMenuShortcutSuppression(
  _controller: WcvZOrderController,
  { guest, isAgentStepActive }: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  if (!guest.isDestroyed()) guest.setIgnoreMenuShortcuts(rec.zOrder === 0 || isAgentStepActive);
}
