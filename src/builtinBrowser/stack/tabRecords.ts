import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { newTabRecord, type WcvZOrderState, type WcvZOrderTabRecord } from './zOrderState.ts';

/** The tab's record, made on first use, with all hooks in place. */
export function ensureRecord(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
): WcvZOrderTabRecord {
  const known = controller.tabStates.get(entry.tabKey);
  if (known) return known;
  const rec = newTabRecord(entry.webContentsId);
  controller.tabStates.set(entry.tabKey, rec);
  return rec;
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

export function resetTabPinchState(_controller: WcvZOrderController, rec: WcvZOrderTabRecord) {
  rec.visualZoomGen++;
  rec.visualZoomUnlocked = false;
  rec.pinchZoomed = false;
  rec.queuedPinch = undefined;
}

export function clearTabInputQueues(_controller: WcvZOrderController, rec?: WcvZOrderTabRecord) {
  if (!rec) return;
  rec.pinchInFlight = undefined;
  rec.queuedPinch = undefined;
  rec.hoverInFlight = undefined;
  rec.queuedHoverMove = undefined;
}
