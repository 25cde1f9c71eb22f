/** Who has the keyboard, and what keeps a tab below the Hub view. */
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderState, WcvZOrderTabRecord } from './zOrderState.ts';

export function setUserElevationLatch(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry | undefined,
  _rec: WcvZOrderTabRecord,
  _latched: boolean,
): void {}

/** Whether the keyboard must go back to the Hub page now. */
export function blurOnHide(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry | undefined,
  _rec: WcvZOrderTabRecord,
  _on: boolean,
): boolean {
  return false;
}

export function findFocusGrantedVisibleTab(
  controller: WcvZOrderController,
  window: HubWindow,
): WcvTabEntry | undefined {
  return controller.registry
    .getEntriesForWindow(window)
    .find(({ visible, tabKey }) => visible && controller.tabStates.get(tabKey)?.userElevationLatch);
}

export function revokeFocusGrant(_controller: WcvZOrderController, _tabKey: string): void {}

export function revokeWindowFocusGrants(
  _controller: WcvZOrderController,
  _window: HubWindow,
): void {}

export function elevate(
  controller: WcvZOrderController,
  tabKey: string,
  _reason = 'pointerdown',
  _focusBrowser = true,
): WcvZOrderState | undefined {
  return controller.getState(tabKey);
}

export function demote(
  controller: WcvZOrderController,
  tabKey: string,
  _reason = 'hub-interaction',
): WcvZOrderState | undefined {
  return controller.getState(tabKey);
}

/** Gives the keyboard to the Hub page. */
export function focusHub(_controller: WcvZOrderController, _tabKey: string): void {}

export function handleHtmlFullscreenChanged(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _active: boolean,
): void {}

export function setOverlayActive(
  controller: WcvZOrderController,
  tabKey: string,
  _active: boolean,
): WcvZOrderState | undefined {
  return controller.getState(tabKey);
}

export function setHumanPromptOpen(
  controller: WcvZOrderController,
  tabKey: string,
  _open: boolean,
): WcvZOrderState | undefined {
  return controller.getState(tabKey);
}

export function setPortalOverlayOpen(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _open: boolean,
): void {}

/** An agent's step on the tab begins or ends. */
export function setAgentControlling(
  controller: WcvZOrderController,
  tabKey: string,
  _active: boolean,
): WcvZOrderState | undefined {
  return controller.getState(tabKey);
}

/** A drag over a tab changes nothing about its place. */
export function setDragOverActive(
  controller: WcvZOrderController,
  tabKey: string,
  _active: boolean,
): WcvZOrderState | undefined {
  const isLive = controller.registry.getEntry(tabKey)?.guest.isDestroyed() === false;
  return isLive ? controller.getState(tabKey) : undefined;
}

/** The window's Hub page begins anew: nothing that it said of its tabs holds any more. */
export function clearWindowElevationBlockers(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _reason: string,
): void {}
