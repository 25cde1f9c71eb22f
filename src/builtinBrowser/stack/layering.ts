/**
 * A shown tab lies above the Hub view and has the user's input, unless something blocks it: then it
 * lies below and shows through the Hub page. Nobody asks for a layer; what changes a reason for it
 * reconciles the window.
 */
import type { View } from 'electron';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import {
  getHubCatcherView,
  getHubClipView,
  getHubView,
  type HubWindow,
} from '../../windows/registry.ts';
import { setHubSurfaceTransparent } from '../../windows/surfaces.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import { placeAt } from '../viewTree.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderTabRecord, ZOrder } from './zOrderState.ts';

const WCV_Z_ORDER_CHANGED_CHANNEL = 'wcv:z-order-changed';

export function isElevationBlocked(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): boolean {
  const { parentWindow } = entry;
  return (
    !entry.visible ||
    (getHubClipView(parentWindow) !== undefined &&
      !controller.registry.isClipEntryRevealed(entry)) ||
    entry.isAgentStepActive ||
    rec.overlayActive ||
    rec.humanPromptOpen ||
    (controller.windowPortalOpen.get(parentWindow) ?? false)
  );
}

export function isCrashedClipEntry(_controller: WcvZOrderController, entry: WcvTabEntry): boolean {
  return entry.crashed && getHubClipView(entry.parentWindow) !== undefined;
}

/** What one pass over a window's tabs finds out. */
interface Pass {
  window: HubWindow;
  reason: string;
  hasClip: boolean;
  hasCatcher: boolean;
  /** Some tab shows through the Hub view. */
  showsThrough: boolean;
  /** Without a catcher the clip itself lies above the Hub view while its tab may. */
  clipOrder: ZOrder;
  hasElevatedFullscreen: boolean;
  /** A tab lost the keyboard, which goes to the Hub page unless another tab has it. */
  revokesFocus: boolean;
  /** Pages whose popups are closed already. */
  dismissed: Set<number>;
}

/** Brings the window's views into the order that its tabs' state asks for, and tells the pages. */
export function reconcileWindow(
  controller: WcvZOrderController,
  window: HubWindow | undefined,
  reason: string,
): void {
  if (controller.disposed || !window || window.isDestroyed()) return;
  controller.attachWindowHooks(window);
  forgetGoneTabs(controller);
  const clipView = getHubClipView(window);
  const pass: Pass = {
    window,
    reason,
    hasClip: clipView !== undefined,
    hasCatcher: getHubCatcherView(window) !== null,
    showsThrough: false,
    clipOrder: 0,
    hasElevatedFullscreen: false,
    revokesFocus: false,
    dismissed: new Set(),
  };
  for (const entry of controller.registry.getEntriesForWindow(window)) {
    const rec = controller.ensureRecord(entry);
    const isShown = entry.visible && !entry.guest.isDestroyed();
    if (isShown) settleShownTab(controller, pass, entry, rec);
    else settleHiddenTab(controller, pass, entry, rec);
  }
  if (pass.revokesFocus && !controller.findFocusGrantedVisibleTab(window)) {
    controller.liveHub(window)?.focus();
  }
  if (clipView) placeBesideHubView(window, clipView, pass.clipOrder);
  setHubSurfaceTransparent(window, pass.showsThrough);
  makeRoomForFullscreen(controller, window, pass.hasElevatedFullscreen);
  controller.syncCatcher(window, pass.dismissed);
  controller.catcherOf(window)?.syncCursor();
}

function forgetGoneTabs(controller: WcvZOrderController): void {
  const { registry, tabStates, viewportOverrides } = controller;
  for (const [tabKey, rec] of tabStates) {
    if (registry.getEntry(tabKey)) continue;
    controller.clearTabInputQueues(rec);
    tabStates.delete(tabKey);
  }
  for (const tabKey of viewportOverrides.keys()) {
    if (!registry.getEntry(tabKey)) viewportOverrides.delete(tabKey);
  }
}

function settleHiddenTab(
  controller: WcvZOrderController,
  pass: Pass,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  takeFocusGrant(controller, pass, entry, rec);
  changeZOrder(controller, pass, entry, rec, 0);
  controller.syncMenuShortcutSuppression(entry, rec);
  if (!controller.isCrashedClipEntry(entry)) void controller.syncPopupSuppression(entry, rec);
  syncFocusEmulation(controller, pass, entry, rec);
  syncViewport(controller, pass, entry);
}

function settleShownTab(
  controller: WcvZOrderController,
  pass: Pass,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { registry } = controller;
  const { guest, view, tabKey, webContentsId } = entry;
  const { window, hasClip, hasCatcher } = pass;
  const isCrashedInClip = controller.isCrashedClipEntry(entry);
  const hadFocusGrant = rec.userElevationLatch;
  if (!hasClip || registry.hasClipSurface(entry)) pass.showsThrough = true;
  syncViewport(controller, pass, entry);
  if (hasClip && !registry.isClipEntryRevealed(entry)) {
    takeFocusGrant(controller, pass, entry, rec);
  }
  syncFocusEmulation(controller, pass, entry, rec);

  const zOrder = controller.isElevationBlocked(entry, rec) ? 0 : 1;
  if (zOrder === 1 && hasClip && !hasCatcher) pass.clipOrder = 1;
  if (zOrder === 1 && hasCatcher && entry.htmlFullscreen) pass.hasElevatedFullscreen = true;
  if (!hasClip) placeBesideHubView(window, view, zOrder);
  const wasLowered = changeZOrder(controller, pass, entry, rec, zOrder) && zOrder === 0;
  controller.syncMenuShortcutSuppression(entry, rec);
  if (!isCrashedInClip) void controller.syncPopupSuppression(entry, rec);
  // Reconciles this window once more before it returns.
  if (zOrder === 0 && entry.htmlFullscreen) registry.exitHtmlFullscreen(tabKey);
  if (wasLowered && !isCrashedInClip) {
    const shouldStillDismiss = () => rec.zOrder === 0;
    dismissNativeGuestPopups(guest, { onlyPopupControls: true, shouldStillDismiss });
    if (hasClip) pass.dismissed.add(webContentsId);
  }
  if (isCrashedInClip && hadFocusGrant && zOrder === 0) pass.revokesFocus = true;
}

function takeFocusGrant(
  controller: WcvZOrderController,
  pass: Pass,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  if (pass.hasCatcher && !pass.revokesFocus) {
    pass.revokesFocus = controller.blurOnHide(entry, rec, rec.userElevationLatch);
  }
  rec.userElevationLatch = false;
}

/** Whether the layer is another one now. */
function changeZOrder(
  controller: WcvZOrderController,
  { reason }: Pass,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  zOrder: ZOrder,
): boolean {
  if (rec.zOrder === zOrder) return false;
  rec.zOrder = zOrder;
  controller.emitZOrderChanged(entry, zOrder, reason);
  return true;
}

function syncFocusEmulation(
  controller: WcvZOrderController,
  { hasClip }: Pass,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  if (entry.crashed) return;
  const isStreamed = () => controller.registry.isRemoteStreamActive(entry.tabKey);
  if (hasClip || rec.focusEmulationEnabled || isStreamed()) {
    controller.syncTabFocusEmulation(entry, rec);
  }
}

function syncViewport(controller: WcvZOrderController, { hasClip }: Pass, entry: WcvTabEntry) {
  if (entry.guest.isDestroyed() || controller.isCrashedClipEntry(entry)) return;
  if (!hasClip && !controller.viewportOverrides.has(entry.tabKey)) return;
  controller.applyViewportOverride(entry).catch(() => {});
}

/** Moves the view directly above or below the Hub view, unless it is on that side already. */
function placeBesideHubView(window: HubWindow, view: View, zOrder: ZOrder): void {
  const { contentView } = window;
  const { children } = contentView;
  const hubView = getHubView(window);
  const hubIndex = hubView ? children.indexOf(hubView) : -1;
  if (hubIndex < 0) return;
  const index = children.indexOf(view);
  const isBelow = index >= 0 && index < hubIndex;
  if (index >= 0 && isBelow === (zOrder === 0)) return;
  placeAt(contentView, view, (isBelow ? hubIndex - 1 : hubIndex) + zOrder);
}

/** Below a catcher no tab lies above the Hub view, so that one makes way for a fullscreen tab. */
function makeRoomForFullscreen(
  controller: WcvZOrderController,
  window: HubWindow,
  isWanted: boolean,
): void {
  const { windowHubHiddenForFullscreen } = controller;
  if (windowHubHiddenForFullscreen.has(window) === isWanted) return;
  getHubView(window)?.setVisible(!isWanted);
  if (isWanted) {
    windowHubHiddenForFullscreen.add(window);
    return;
  }
  windowHubHiddenForFullscreen.delete(window);
  controller.catcherOf(window)?.expectRestingPointer();
}

export function emitZOrderChanged(
  _controller: WcvZOrderController,
  { hubSender, tabKey, webContentsId }: WcvTabEntry,
  zOrder: ZOrder,
  reason: string,
): void {
  if (hubSender.isDestroyed()) return;
  hubSender.send(WCV_Z_ORDER_CHANGED_CHANNEL, { tabKey, webContentsId, zOrder, reason });
}
