/**
 * Who has the keyboard. A tab holds the grant when the user, and neither an agent nor the Hub page,
 * gave it the focus; nothing but being hidden takes it away while the tab is blocked.
 */
import { isGuestAgentControlled } from '../../guest/agentControl.ts';
import { getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderState, WcvZOrderTabRecord } from './zOrderState.ts';

/** They pass, and leave a tab in fullscreen as it is. */
const TRANSIENT_REASONS = ['window-blur', 'hub-focus'];

const isUsersFullscreen = ({ htmlFullscreen, visible, isAgentStepActive }: WcvTabEntry): boolean =>
  htmlFullscreen && visible && !isAgentStepActive;

/** Moves no focus: that is up to the caller. */
export function setUserElevationLatch(
  controller: WcvZOrderController,
  entry: WcvTabEntry | undefined,
  rec: WcvZOrderTabRecord,
  latched: boolean,
): void {
  if (!latched && rec.userElevationLatch) controller.blurOnHide(entry, rec, true);
  rec.userElevationLatch = latched;
  if (latched) rec.pendingLeaveBlur = false;
  if (!entry) return;
  if (latched) controller.registry.requestRemoteControlRevocation(entry.tabKey);
  if (getHubClipView(entry.parentWindow)) controller.syncTabFocusEmulation(entry, rec);
}

/**
 * Whether the keyboard must go back to the Hub page now. While the catcher still covers the tab, that
 * waits until it hides.
 */
export function blurOnHide(
  controller: WcvZOrderController,
  entry: WcvTabEntry | undefined,
  rec: WcvZOrderTabRecord,
  on: boolean,
): boolean {
  if (!on) return false;
  const catcher = entry && controller.catcherOf(entry.parentWindow);
  const isCovered =
    entry !== undefined &&
    catcher?.covers(entry) &&
    !entry.htmlFullscreen &&
    !entry.guest.isDestroyed() &&
    !controller.isCrashedClipEntry(entry) &&
    catcher.eligibleTab() !== entry;
  if (isCovered) rec.pendingLeaveBlur = true;
  return !rec.pendingLeaveBlur;
}

/** The user gave the tab the keyboard. */
export function grantFocusByPointer(controller: WcvZOrderController, entry: WcvTabEntry): void {
  controller.setUserElevationLatch(entry, controller.ensureRecord(entry), true);
  entry.guest.focus();
  controller.emitZOrderChanged(entry, 1, 'user-gesture');
}

export function findFocusGrantedVisibleTab(
  controller: WcvZOrderController,
  window: HubWindow,
): WcvTabEntry | undefined {
  return controller.registry
    .getEntriesForWindow(window)
    .find(({ visible, tabKey }) => visible && controller.tabStates.get(tabKey)?.userElevationLatch);
}

export function revokeFocusGrant(controller: WcvZOrderController, tabKey: string): void {
  const rec = controller.tabStates.get(tabKey);
  if (rec) controller.setUserElevationLatch(controller.registry.getEntry(tabKey), rec, false);
}

export function revokeWindowFocusGrants(controller: WcvZOrderController, window: HubWindow): void {
  for (const entry of controller.registry.getEntriesForWindow(window)) {
    if (!isUsersFullscreen(entry)) controller.revokeFocusGrant(entry.tabKey);
  }
}

/** Gives the tab the keyboard, if nothing keeps it below the Hub view. */
export function elevate(
  controller: WcvZOrderController,
  tabKey: string,
  reason = 'pointerdown',
  focusBrowser = true,
): WcvZOrderState | undefined {
  const { registry } = controller;
  const entry = registry.getEntry(tabKey);
  if (!entry || entry.guest.isDestroyed()) return undefined;
  const rec = controller.ensureRecord(entry);
  controller.reconcileWindow(entry.parentWindow, reason);
  if (focusBrowser && rec.zOrder === 1) {
    controller.setUserElevationLatch(entry, rec, true);
    entry.guest.focus();
  } else if (focusBrowser && !entry.isAgentStepActive) {
    registry.requestRemoteControlRevocation(tabKey);
  }
  return controller.getState(tabKey);
}

export function demote(
  controller: WcvZOrderController,
  tabKey: string,
  reason = 'hub-interaction',
): WcvZOrderState | undefined {
  const { registry } = controller;
  const entry = registry.getEntry(tabKey);
  if (!entry) return undefined;
  if (!TRANSIENT_REASONS.includes(reason) || !isUsersFullscreen(entry)) {
    if (entry.htmlFullscreen) registry.exitHtmlFullscreen(tabKey);
    controller.setUserElevationLatch(entry, controller.ensureRecord(entry), false);
  }
  return controller.getState(tabKey);
}

/** Gives the keyboard to the Hub page. */
export function focusHub(controller: WcvZOrderController, tabKey: string): void {
  const { registry } = controller;
  const entry = registry.getEntry(tabKey);
  if (!entry?.visible || entry.isAgentStepActive) return;
  const { guest, parentWindow, webContentsId } = entry;
  if (isGuestAgentControlled(webContentsId)) return;
  if (guest.isDestroyed() || parentWindow.isDestroyed()) return;
  if (entry.htmlFullscreen) registry.exitHtmlFullscreen(tabKey);
  controller.setUserElevationLatch(entry, controller.ensureRecord(entry), false);
  controller.liveHub(parentWindow)?.focus();
}

/** The registry has let the tab into fullscreen, or the tab has left it. */
export function handleHtmlFullscreenChanged(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  active: boolean,
): void {
  const { guest, parentWindow, tabKey } = entry;
  const reason = active ? 'enter-html-full-screen' : 'leave-html-full-screen';
  if (guest.isDestroyed()) {
    if (!active) controller.reconcileWindow(parentWindow, reason);
    return;
  }
  const rec = controller.ensureRecord(entry);
  if (!active) {
    controller.reconcileWindow(parentWindow, reason);
    controller.syncMenuShortcutSuppression(entry, rec);
  } else if (controller.isElevationBlocked(entry, rec)) {
    controller.registry.exitHtmlFullscreen(tabKey);
  } else {
    controller.setUserElevationLatch(entry, rec, true);
    controller.reconcileWindow(parentWindow, reason);
    guest.focus();
  }
}
