/**
 * Presses, moves, wheel and pinches that the catcher took. The Hub page says what lies under a press:
 * the bare tab gets it, else it is repeated in the Hub page.
 */
import type { MouseInputEvent, Point } from 'electron';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { within } from '../../util/within.ts';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import {
  type DragButton,
  isSameTab,
  type TabRef,
  toWindowDip,
  type WcvCatcherPress,
  type WcvCatcherState,
} from './catcherState.ts';
import { modifierNames } from './inputModifiers.ts';
import type { PinchGesture } from './zOrderState.ts';

/** An answer that comes later would make the press feel late: the last known one counts. */
const POINTERDOWN_PROBE_TIMEOUT_MS = 12;
/** A page that doesn't answer may hold up the pointer only so long. */
const PRESS_OP_TIMEOUT_MS = 100;

export interface CatcherPoint {
  x: number;
  y: number;
  modifiers: number;
}

export interface CatcherPointerDown extends CatcherPoint {
  pressId: number;
  button: DragButton | 'back' | 'forward';
  rawButton: number;
  clickCount: number;
}

export interface CatcherPointerMove extends CatcherPoint {
  pressId: number | null;
  isDragging: boolean;
  button: DragButton | 'none';
}

export interface CatcherPointerUp extends CatcherPoint {
  pressId: number;
  button: DragButton;
  clickCount: number;
  outOfBounds: boolean;
}

export interface CatcherWheel extends CatcherPoint {
  deltaX: number;
  deltaY: number;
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

/** Whether the bare tab lies at the point. No answer: the press is void. */
export function probePress(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  point: Point,
): Promise<boolean | undefined> {
  return new Promise((resolve) => {
    const lastKnown = () => state.lastKnownIsHole;
    const limit = POINTERDOWN_PROBE_TIMEOUT_MS;
    const id = controller.startProbe(window, state, point, limit, resolve, lastKnown, true);
    if (id === undefined) resolve(undefined);
  });
}

/** Done, failed or too late: the chain goes on. */
export async function withPressTimeout(
  _controller: WcvZOrderController,
  dispatch: Promise<unknown>,
): Promise<void> {
  await within(PRESS_OP_TIMEOUT_MS, dispatch).catch(() => {});
}

/** The user gave the tab the keyboard. */
export function grantFocusByPointer(controller: WcvZOrderController, entry: WcvTabEntry): void {
  controller.setUserElevationLatch(entry, controller.ensureRecord(entry), true);
  entry.guest.focus();
  controller.emitZOrderChanged(entry, 1, 'user-gesture');
}

/** The pointer is known to be elsewhere. */
export function forgetHole(controller: WcvZOrderController, state: WcvCatcherState): void {
  controller.clearRecovery(state);
  state.lastKnownIsHole = false;
  state.deferredHover = undefined;
  state.deferredLeave = false;
}

export async function handleCatcherPointerDown(
  controller: WcvZOrderController,
  window: HubWindow,
  down: CatcherPointerDown,
): Promise<void> {
  const target = controller.catcherTarget(window, true);
  if (!target) return;
  const { state, entry, slot } = target;
  const { pressId, x, y, modifiers, button } = down;
  const point = toWindowDip(slot, { x, y });
  state.lastCursorDip = point;
  state.deferredHover = undefined;
  state.deferredLeave = false;
  controller.cancelQueuedHover(entry.tabKey);

  const { catcherEpoch: epoch } = state;
  const ref = controller.refOf(entry);
  const press: WcvCatcherPress | undefined =
    button === 'back' || button === 'forward'
      ? undefined
      : {
          ...ref,
          ...{ epoch, button, originPt: { x, y }, lastPt: { x, y }, lastModifiers: modifiers },
          ...{ accepted: false, upQueued: false },
        };
  if (press) state.presses.set(pressId, press);
  // Asked before its turn in the chain, so that the answer is there by then.
  const probe = controller.probePress(window, state, point);
  await controller.enqueuePressOp(window, state, async () => {
    const isHole = await probe;
    if (isHole === undefined || !controller.isEpochLive(window, state, epoch)) {
      forget(state, pressId, press);
    } else if (isHole) {
      await pressTab(controller, window, state, down, ref, press);
    } else {
      pressHubPage(controller, window, state, down, { origin: slot, point }, press);
    }
  });
}

/** A catcher that was loaded anew counts its presses from the start. */
function forget(state: WcvCatcherState, pressId: number, press?: WcvCatcherPress): void {
  if (press && state.presses.get(pressId) === press) state.presses.delete(pressId);
}

async function pressTab(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  { pressId, x, y, button, clickCount, modifiers }: CatcherPointerDown,
  ref: TabRef,
  press?: WcvCatcherPress,
): Promise<void> {
  const entry = state.slotBoundsDip ? controller.eligibleTab(window) : undefined;
  if (!entry || !isSameTab(controller.refOf(entry), ref)) {
    forget(state, pressId, press);
    controller.syncCatcher(window);
    return;
  }
  const { tabKey } = entry;
  if (button === 'back' || button === 'forward') {
    controller.registry.requestRemoteControlRevocation(tabKey);
    controller.navigateGuestHistory(tabKey, button);
    return;
  }
  if (!press || state.presses.get(pressId) !== press) return;
  press.accepted = true;
  controller.grantFocusByPointer(entry);
  const event = { type: 'mousePressed', x, y, button, clickCount, modifiers } as const;
  await controller.withPressTimeout(controller.dispatchMouseEvent(tabKey, event));
}

function pressHubPage(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  { pressId, clickCount, modifiers }: CatcherPointerDown,
  { origin, point }: { origin: Point; point: Point },
  press?: WcvCatcherPress,
): void {
  state.lastKnownIsHole = false;
  controller.clearRecovery(state);
  controller.revokeWindowFocusGrants(window);
  const skip = dismissCoveredPopups(controller, window, state);
  const hub = controller.liveHub(window);
  if (!press || !hub || state.presses.get(pressId) !== press) {
    forget(state, pressId, press);
    controller.hideCatcher(window, state, { noHover: true, skip });
    hub?.focus();
    return;
  }
  press.accepted = true;
  press.hubReplay = { originDip: { x: origin.x, y: origin.y }, lastDip: point, skip };
  hub.focus();
  hub.sendInputEvent({
    ...{ type: 'mouseDown', ...point, button: press.button, clickCount },
    ...withModifiers(modifiers),
  });
}

const withModifiers = (mask: number): Pick<MouseInputEvent, 'modifiers'> => {
  const modifiers = modifierNames(mask);
  return modifiers.length > 0 ? { modifiers } : {};
};

function dismissCoveredPopups(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
): Set<number> | undefined {
  const { visibleTabKey = '', visibleWebContentsId: guestId } = state;
  const entry = controller.registry.getEntry(visibleTabKey);
  if (!entry || entry.webContentsId !== guestId) return undefined;
  if (entry.crashed || entry.guest.isDestroyed()) return undefined;
  const shouldStillDismiss = () => !controller.isCatcherVisible(window) || !state.lastKnownIsHole;
  dismissNativeGuestPopups(entry.guest, { onlyPopupControls: true, shouldStillDismiss });
  return new Set([guestId]);
}

export function handleCatcherPointerMove(
  controller: WcvZOrderController,
  window: HubWindow,
  { pressId, isDragging, x, y, modifiers }: CatcherPointerMove,
): void {
  const state = controller.catcherStates.get(window);
  if (!state) return;
  const { slotBoundsDip: slot } = state;
  if (!isDragging || pressId === null) {
    if (slot && !controller.isPressIdle(state)) {
      state.deferredHover = { x, y, modifiers };
      state.deferredLeave = false;
    } else controller.applyHoverMove(window, x, y, modifiers);
    return;
  }
  const press = state.presses.get(pressId);
  if (!press || press.upQueued || press.epoch !== state.catcherEpoch) return;
  if (slot) state.lastCursorDip = toWindowDip(slot, { x, y });
  const move = { x, y, modifiers };
  void controller.enqueuePressOp(window, state, async () => {
    if (!press.hubReplay) await dragOnTab(controller, window, state, pressId, press, move);
    else if (
      state.presses.get(pressId) === press &&
      controller.isEpochLive(window, state, press.epoch)
    ) {
      moveOnHubPage(controller, window, press.button, press.hubReplay, move);
    }
  });
}

function moveOnHubPage(
  controller: WcvZOrderController,
  window: HubWindow,
  button: DragButton,
  replay: NonNullable<WcvCatcherPress['hubReplay']>,
  { x, y, modifiers }: CatcherPoint,
): void {
  const { originDip, lastDip } = replay;
  const point = toWindowDip(originDip, { x, y });
  replay.lastDip = point;
  controller.liveHub(window)?.sendInputEvent({
    ...{ type: 'mouseMove', ...point, button },
    ...{ movementX: point.x - lastDip.x, movementY: point.y - lastDip.y },
    modifiers: [...modifierNames(modifiers), `${button}buttondown`],
  });
}

async function dragOnTab(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  pressId: number,
  press: WcvCatcherPress,
  { x, y, modifiers }: CatcherPoint,
): Promise<void> {
  const pressedTab = () => controller.activePressTab(window, state, pressId, press);
  const entry = pressedTab();
  if (!entry) return;
  const { tabKey } = entry;
  press.lastPt = { x, y };
  press.lastModifiers = modifiers;
  if (!press.interceptedDrag) {
    const event = { type: 'mouseMoved', x, y, button: press.button, modifiers } as const;
    const dispatch = controller.dispatchMouseEvent(tabKey, event, { allowOutOfBounds: true });
    await controller.withPressTimeout(dispatch);
  }
  // This very move may have begun the drag, which the page must then hear of.
  const drag: WcvCatcherPress['interceptedDrag'] = press.interceptedDrag;
  if (!drag || !pressedTab()) return;
  drag.entered = true;
  const isLive = () => press.interceptedDrag === drag && pressedTab() !== undefined;
  await controller.sendDragEnterOver(tabKey, { x, y, data: drag.data, modifiers }, isLive);
}

export async function handleCatcherPointerUp(
  controller: WcvZOrderController,
  window: HubWindow,
  release: CatcherPointerUp,
): Promise<void> {
  const { pressId, x, y, outOfBounds } = release;
  const state = controller.liveCatcher(window) ? controller.catcherStates.get(window) : undefined;
  const press = state?.presses.get(pressId);
  if (!state || !press || press.upQueued || press.epoch !== state.catcherEpoch) return;
  press.upQueued = true;
  const { slotBoundsDip: slot } = state;
  if (slot && !outOfBounds) state.lastCursorDip = toWindowDip(slot, { x, y });
  await controller.enqueuePressOp(window, state, async () => {
    const isLive = () => controller.isEpochLive(window, state, press.epoch);
    const wasHeld = isLive() && press.accepted && state.presses.get(pressId) === press;
    if (press.hubReplay) {
      forget(state, pressId, press);
      if (wasHeld) releaseOnHubPage(controller, window, state, press.hubReplay, release);
      return;
    }
    const entry = controller.activePressTab(window, state, pressId, press);
    forget(state, pressId, press);
    if (entry) await releaseOnTab(controller, entry, press, release, isLive);
    if (outOfBounds && wasHeld && isLive()) controller.forgetHole(state);
  });
}

function releaseOnHubPage(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  replay: NonNullable<WcvCatcherPress['hubReplay']>,
  { x, y, button, clickCount, modifiers }: CatcherPointerUp,
): void {
  const point = toWindowDip(replay.originDip, { x, y });
  controller.liveHub(window)?.sendInputEvent({
    ...{ type: 'mouseUp', ...point, button, clickCount },
    ...withModifiers(modifiers),
  });
  controller.forgetHole(state);
  if (controller.hasActiveHoldOrReplay(state)) return;
  controller.hideCatcher(window, state, { noHover: true, skip: replay.skip });
}

async function releaseOnTab(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  press: WcvCatcherPress,
  release: CatcherPointerUp,
  isEpochLive: () => boolean,
): Promise<void> {
  const { x, y, button, clickCount, modifiers } = release;
  if (press.interceptedDrag) {
    await controller.endInterceptedDrag(entry, press, press.interceptedDrag, release, isEpochLive);
    return;
  }
  const event = { type: 'mouseReleased', x, y, button, clickCount, modifiers } as const;
  const dispatch = controller.dispatchMouseEvent(entry.tabKey, event, { allowOutOfBounds: true });
  await controller.withPressTimeout(dispatch);
}

export function handleCatcherPointerLeave(
  controller: WcvZOrderController,
  window: HubWindow,
): void {
  const state = controller.catcherStates.get(window);
  if (!state) return;
  if (!controller.canPreemptChain(state)) {
    state.deferredLeave = true;
    state.deferredHover = undefined;
    return;
  }
  controller.clearRecovery(state);
  state.lastKnownIsHole = false;
  controller.syncNonHole(window, state);
}

/** The tab under a pointer that holds nothing: the user takes it from whoever controls it. */
function takeTab(controller: WcvZOrderController, window: HubWindow): WcvTabEntry | undefined {
  const target = controller.catcherTarget(window);
  if (!target || controller.hasActiveHoldOrReplay(target.state)) return undefined;
  controller.registry.requestRemoteControlRevocation(target.entry.tabKey);
  return target.entry;
}

export function handleCatcherWheel(
  controller: WcvZOrderController,
  window: HubWindow,
  { x, y, deltaX, deltaY, modifiers }: CatcherWheel,
): void {
  const entry = takeTab(controller, window);
  if (!entry) return;
  const event = { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers } as const;
  controller.dispatchMouseEvent(entry.tabKey, event).catch(() => {});
}

export function handleCatcherPinch(
  controller: WcvZOrderController,
  window: HubWindow,
  { x, y, scaleFactor }: PinchGesture,
): void {
  const entry = takeTab(controller, window);
  if (entry) void controller.synthesizePinchGesture(entry.tabKey, { x, y, scaleFactor });
}
