/**
 * The see-through page on top of a three-layer window: it is there while the pointer is over a part
 * of the Hub page that shows a tab, and passes the pointer's moves on to the tab.
 */
import type { Point, WebContents } from 'electron';
import { getHubCatcherView, getHubWebContents, type HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvCatcherState } from './catcherState.ts';

export interface HubCursorHoleState {
  dipX: number;
  dipY: number;
  isHole: boolean;
  reason?: 'pointermove' | 'stationary-overlay' | 'dragover';
}

export function liveCatcher(controller: WcvZOrderController, window: HubWindow): boolean {
  return !controller.disposed && !window.isDestroyed() && getHubCatcherView(window) !== null;
}

export function liveHub(
  _controller: WcvZOrderController,
  window: HubWindow,
): WebContents | undefined {
  const page = getHubWebContents(window);
  return page && !page.isDestroyed() ? page : undefined;
}

export function isEpochLive(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  epoch: number,
): boolean {
  return !controller.disposed && !window.isDestroyed() && state.catcherEpoch === epoch;
}

export function clearRecovery(_controller: WcvZOrderController, state?: WcvCatcherState): void {
  if (!state) return;
  state.needsRecoveryProbe = false;
  state.recoveryProbe = undefined;
}

export function isCatcherVisible(controller: WcvZOrderController, window: HubWindow): boolean {
  return controller.catcherStates.get(window)?.slotBoundsDip !== undefined;
}

/** Where the system's pointer is in the window. */
export function resolveLiveWindowCursorDip(
  _controller: WcvZOrderController,
  _window: HubWindow,
): Point | undefined {
  return undefined;
}

/** The tab that the catcher may cover. */
export function eligibleTab(
  _controller: WcvZOrderController,
  _window: HubWindow,
): WcvTabEntry | undefined {
  return undefined;
}

/** The shown catcher's state and the tab below it. */
export function catcherTarget(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _sync = false,
): { state: WcvCatcherState; entry: WcvTabEntry } | undefined {
  return undefined;
}

/** Shows, moves or hides the catcher. `skip`: pages whose popups are dismissed already. */
export function syncCatcher(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _skip?: Set<number>,
  _noHover = false,
): void {}

export function syncCatcherSlotBounds(controller: WcvZOrderController, window: HubWindow): void {
  controller.syncCatcher(window);
}

export function hideCatcher(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
  _options: { noIpc?: boolean; noHover?: boolean; skip?: Set<number> } = {},
): void {}

export function syncNonHole(
  controller: WcvZOrderController,
  window: HubWindow,
  _state: WcvCatcherState,
): void {
  controller.syncCatcher(window);
}

export function handleHubCursorHoleState(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _report: HubCursorHoleState,
): void {}

export function handleHubProbePointResponse(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _response: { requestId: number; isHole: boolean },
): void {}

/** Asks the Hub page about a point. Returns the request's id if the question went out. */
export function startProbe(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
  _point: Point,
  _timeoutMs: number,
  _onDone: (isHole: boolean) => void,
  _onTimeout?: () => void,
  _isDown = false,
): number | undefined {
  return undefined;
}

export function abortProbes(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
): void {}

export function dropCatcherState(controller: WcvZOrderController, window: HubWindow): void {
  const state = controller.catcherStates.get(window);
  if (!state) return;
  controller.abortProbes(window, state);
  controller.catcherStates.delete(window);
}

export function flushCatcherIdle(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
): void {}

export function probeHover(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
  _point: Point,
): void {}

export function applyHoverMove(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _x: number,
  _y: number,
  _modifiers: number,
): void {}

export function fireHover(
  _controller: WcvZOrderController,
  _tabKey: string,
  _x: number,
  _y: number,
  _modifiers = 0,
  _outOfBounds = false,
  _done?: () => void,
): void {}

export function cancelQueuedHover(controller: WcvZOrderController, tabKey: string): void {
  const rec = controller.tabStates.get(tabKey);
  if (rec) rec.queuedHoverMove = undefined;
}

/** Follows the window's catcher page. Returns it once the hooks are in place. */
export function ensureCatcherHooks(
  _controller: WcvZOrderController,
  _window: HubWindow,
): WebContents | undefined {
  return undefined;
}

/** The tab whose cursor the catcher shows. */
export function findActiveCursorEntry(
  _controller: WcvZOrderController,
  _window: HubWindow,
): WcvTabEntry | undefined {
  return undefined;
}

export function syncWindowCatcherCursor(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _force = false,
): void {}
