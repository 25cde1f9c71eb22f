/**
 * What pointers do over a tab in a three-layer window happens in order: each press, move and release
 * waits for the one before, and for its answers only so long.
 */
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { isSameTab, type WcvCatcherPress, type WcvCatcherState } from './catcherState.ts';

/** Puts work at the end of the window's chain and returns the new end. */
export function enqueuePressOp(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  operation: () => Promise<void>,
): Promise<void> {
  const { chainGen, pointerChain } = state;
  const isCurrent = () => state.chainGen === chainGen;
  const runInTurn = async () => {
    await pointerChain.catch(() => {});
    if (!isCurrent()) return;
    await operation().catch(() => {});
    if (!isCurrent()) return;
    state.pendingPressOps--;
    flushCatcherIdle(controller, window, state);
  };
  state.pendingPressOps++;
  state.pointerChain = runInTurn();
  return state.pointerChain;
}

/** What waits in the chain runs no more, and nothing new waits for it. */
export function resetPressChain(_controller: WcvZOrderController, state: WcvCatcherState): void {
  state.chainGen++;
  state.pendingPressOps = 0;
  state.pointerChain = Promise.resolve();
}

/** Draws the consequences that had to wait for the end of a press. */
export function flushCatcherIdle(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
): void {
  if (!controller.isPressIdle(state) || !controller.liveCatcher(window)) return;
  const { deferredLeave, deferredHover } = state;
  state.deferredLeave = false;
  state.deferredHover = undefined;
  if (deferredLeave || !state.lastKnownIsHole) {
    if (deferredLeave) controller.clearRecovery(state);
    state.lastKnownIsHole = false;
    controller.syncCatcher(window);
  } else if (deferredHover) {
    const { x, y, modifiers } = deferredHover;
    controller.applyHoverMove(window, x, y, modifiers);
  } else if (!state.slotBoundsDip) {
    controller.syncCatcher(window);
  }
}

export function isPressIdle(_controller: WcvZOrderController, state: WcvCatcherState): boolean {
  return state.pendingPressOps === 0 && state.presses.size === 0;
}

export function hasActiveHoldOrReplay(
  _controller: WcvZOrderController,
  state: WcvCatcherState,
): boolean {
  return state.presses.values().some((press) => !press.upQueued || press.hubReplay !== undefined);
}

/** Whether nothing is lost when the chain is cut short. */
export function canPreemptChain(_controller: WcvZOrderController, state: WcvCatcherState): boolean {
  const holdsChain = (press: WcvCatcherPress) =>
    !press.upQueued ||
    !press.accepted ||
    press.hubReplay !== undefined ||
    press.interceptedDrag !== undefined;
  return (
    !state.pendingProbes.values().some(({ isDown }) => isDown) &&
    !state.presses.values().some(holdsChain)
  );
}

/** The tab that has the press, if it is still there as it was. */
export function activePressTab(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  pressId: number,
  press: WcvCatcherPress,
): WcvTabEntry | undefined {
  const isHeld =
    press.accepted &&
    !press.hubReplay &&
    state.presses.get(pressId) === press &&
    controller.isEpochLive(window, state, press.epoch);
  const entry = isHeld ? controller.eligibleTab(window) : undefined;
  return entry && isSameTab(controller.refOf(entry), press) ? entry : undefined;
}

/** Ends what is pressed, in the pages that know of it. */
export function releaseActivePresses(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
): void {
  const presses = [...state.presses.values()].filter(({ accepted }) => accepted);
  state.presses.clear();
  for (const press of presses) {
    const { tabKey, button, lastPt, hubReplay } = press;
    if (hubReplay) {
      const release = { type: 'mouseUp', ...hubReplay.lastDip, button, clickCount: 0 } as const;
      controller.liveHub(window)?.sendInputEvent(release);
    } else if (controller.unchangedTab(press)) {
      const release = { type: 'mouseReleased', ...lastPt, button, clickCount: 0 } as const;
      controller.dispatchMouseEvent(tabKey, release, { allowOutOfBounds: true }).catch(() => {});
    }
  }
}
