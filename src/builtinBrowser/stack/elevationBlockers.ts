/** What keeps a tab below the Hub view: something of the Hub page over it, or an agent's step. */
import { notifyGuestAgentLeft } from '../../guest/agentControl.ts';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderState, WcvZOrderTabRecord } from './zOrderState.ts';

export function setOverlayActive(
  controller: WcvZOrderController,
  tabKey: string,
  active: boolean,
): WcvZOrderState | undefined {
  const reason = active ? 'overlay-active' : 'overlay-inactive';
  return setBlocker(controller, tabKey, { overlayActive: active }, reason);
}

export function setHumanPromptOpen(
  controller: WcvZOrderController,
  tabKey: string,
  open: boolean,
): WcvZOrderState | undefined {
  const reason = open ? 'human-prompt-open' : 'human-prompt-closed';
  return setBlocker(controller, tabKey, { humanPromptOpen: open }, reason);
}

/**
 * Merges only the flag it is handed into the tab's record, so the two blockers stay independent:
 * with both set, closing the overlay leaves humanPromptOpen true. The record must be written
 * before the window is reconciled, and the state is read last so that the caller gets the outcome.
 * An unknown tab yields undefined and no record.
 */
function setBlocker(
  controller: WcvZOrderController,
  tabKey: string,
  blocker: Partial<WcvZOrderTabRecord>,
  reason: string,
): WcvZOrderState | undefined {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry) return undefined;
  Object.assign(controller.ensureRecord(entry), blocker);
  controller.reconcileWindow(entry.parentWindow, reason);
  return controller.getState(tabKey);
}

/**
 * This blocker is kept per window and not in any tab's record, so it has no state to return.
 * Closing stores false, while clearWindowElevationBlockers drops the key.
 */
export function setPortalOverlayOpen(
  controller: WcvZOrderController,
  window: HubWindow,
  open: boolean,
): void {
  controller.windowPortalOpen.set(window, open);
  const reason = open ? 'portal-overlay-open' : 'portal-overlay-closed';
  controller.reconcileWindow(window, reason);
}

/** A drag over a tab changes nothing about its place. */
export function setDragOverActive(
  controller: WcvZOrderController,
  tabKey: string,
  _active: boolean,
): WcvZOrderState | undefined {
  // Compared with false because an unknown tab gives undefined here; it is then answered like a
  // destroyed one.
  const isLive = controller.registry.getEntry(tabKey)?.guest.isDestroyed() === false;
  return isLive ? controller.getState(tabKey) : undefined;
}

/** An agent's step on the tab begins or ends. */
export function setAgentControlling(
  controller: WcvZOrderController,
  tabKey: string,
  active: boolean,
): WcvZOrderState | undefined {
  const { registry } = controller;
  // Comes before the lookup, since the end of a step may close tabs, and before the syncs below,
  // which read isAgentStepActive from the entry.
  registry.setAgentStepActive(tabKey, active);
  const entry = registry.getEntry(tabKey);
  if (!entry) return undefined;
  const rec = controller.ensureRecord(entry);
  if (active) controller.catcherOf(entry.parentWindow)?.drags.cancel(entry);
  const reason = active ? 'agent-controlling' : 'agent-controlling-ended';
  controller.reconcileWindow(entry.parentWindow, reason);

  if (active) {
    // With a step active this works out to off, so the agent's own drags are not intercepted.
    // Neither call is awaited: the returned state does not wait for the page.
    void controller.syncDragInterception(entry, rec);
    void controller.ensureCdpAttached(entry);
  } else {
    // Worked out anew, not simply switched off: a remote stream or a retained grant can keep the
    // emulation on after the step.
    void controller.syncFocusEmulation(entry, rec);
    void controller.syncDragInterception(entry, rec);
    controller.syncMenuShortcutSuppression(entry, rec);
    controller.resetViewportOverride(entry);
    dismissAgentsPopups(entry, rec);
  }
  if (!entry.guest.isDestroyed()) {
    void controller.dialogController.syncFallbackContext(entry.guest);
  }
  return controller.getState(tabKey);
}

/** Closes what an agent has opened, unless the user or another step has the tab by then. */
function dismissAgentsPopups(entry: WcvTabEntry, rec: WcvZOrderTabRecord): void {
  // A function and not a value, so that each call reads the entry and the record as they are at
  // that moment.
  const shouldStillDismiss = () => !entry.isAgentStepActive && rec.zOrder === 0;
  dismissNativeGuestPopups(entry.guest, { onlyPopupControls: true, shouldStillDismiss });
}

/** The window's Hub page begins anew: nothing that it said of its tabs holds any more. */
export function clearWindowElevationBlockers(
  controller: WcvZOrderController,
  window: HubWindow,
  reason: string,
): void {
  const { registry, windowPortalOpen } = controller;
  // Copied before anything is changed, because the loop itself hides tabs and ends steps, and
  // would otherwise lose what was true at the start.
  const tabs = registry.getEntriesForWindow(window).map((entry) => ({
    entry,
    wasVisible: entry.visible,
    hadStep: entry.isAgentStepActive,
  }));
  registry.cancelWindowShowRequests(window);
  windowPortalOpen.delete(window);
  const catcher = controller.catcherOf(window);
  catcher?.noteElsewhere();

  // The end of a step may close tabs of this very list.
  for (const { entry, wasVisible, hadStep } of tabs) {
    const { tabKey, guest } = entry;
    if (entry.htmlFullscreen) registry.exitHtmlFullscreen(tabKey);
    // Asked again beside the copied value, as the steps before may already have hidden the tab.
    if (wasVisible && entry.visible) registry.hide(tabKey);
    registry.setAgentStepActive(tabKey, false);
    notifyGuestAgentLeft(entry.webContentsId);
    if (hadStep) controller.resetViewportOverride(entry);
    // Looked up without ensureRecord, so a tab that has no record, or lost it in this loop, does
    // not get a new one.
    const rec = controller.tabStates.get(tabKey);
    if (!rec) continue;
    // Written directly, which skips the blur and the emulation sync of setUserElevationLatch.
    Object.assign(rec, { overlayActive: false, humanPromptOpen: false, userElevationLatch: false });
    if (hadStep && !wasVisible && !guest.isDestroyed()) dismissAgentsPopups(entry, rec);
  }
  // Once for the whole window, after every tab's flags are cleared, so no tab is placed by a
  // half-cleared state.
  controller.reconcileWindow(window, reason);
  catcher?.forgetRecovery();
}
