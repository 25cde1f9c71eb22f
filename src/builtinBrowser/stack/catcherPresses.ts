/** Presses, wheel, pinches and drags that the catcher took for a tab, in their order. */

import type { Protocol } from 'devtools-protocol';
import type { Point } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { DragButton, WcvCatcherPress, WcvCatcherState } from './catcherState.ts';
import type { PinchGesture, WcvZOrderTabRecord } from './zOrderState.ts';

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

/** Something from outside that is dragged over the tab. */
export interface CatcherDrag extends CatcherPoint {
  phase: 'enter' | 'over' | 'leave' | 'drop';
  types: string[];
  hasFiles: boolean;
  /** With a drop only. */
  files?: string[];
  items?: { mimeType: string; data: string }[];
}

export async function handleCatcherPointerDown(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _press: CatcherPointerDown,
): Promise<void> {}

export function handleCatcherPointerMove(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _move: CatcherPointerMove,
): void {}

export async function handleCatcherPointerUp(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _release: CatcherPointerUp,
): Promise<void> {}

export function handleCatcherPointerLeave(
  _controller: WcvZOrderController,
  _window: HubWindow,
): void {}

export function handleCatcherWheel(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _wheel: CatcherWheel,
): void {}

export function handleCatcherPinch(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _pinch: PinchGesture,
): void {}

export async function handleCatcherDrag(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _drag: CatcherDrag,
): Promise<void> {}

/** Puts work at the end of the window's chain and returns the new end. */
export function enqueuePressOp(
  _controller: WcvZOrderController,
  _window: HubWindow,
  state: WcvCatcherState,
  _operation: () => Promise<void>,
): Promise<void> {
  return state.pointerChain;
}

export function resetPressChain(_controller: WcvZOrderController, state: WcvCatcherState): void {
  state.chainGen++;
  state.pendingPressOps = 0;
  state.pointerChain = Promise.resolve();
}

export function isPressIdle(_controller: WcvZOrderController, state: WcvCatcherState): boolean {
  return state.pendingPressOps === 0 && state.presses.size === 0;
}

export function hasActiveHoldOrReplay(
  _controller: WcvZOrderController,
  state: WcvCatcherState,
): boolean {
  return [...state.presses.values()].some((press) => !press.upQueued || press.hubReplay);
}

export function canPreemptChain(_controller: WcvZOrderController, state: WcvCatcherState): boolean {
  const holdsChain = (press: WcvCatcherPress) =>
    !press.upQueued || !press.accepted || press.hubReplay || press.interceptedDrag;
  return (
    ![...state.pendingProbes.values()].some(({ isDown }) => isDown) &&
    ![...state.presses.values()].some(holdsChain)
  );
}

export function activePressTab(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
  _pressId: number,
  _press: WcvCatcherPress,
): WcvTabEntry | undefined {
  return undefined;
}

export function releaseActivePresses(
  _controller: WcvZOrderController,
  _window: HubWindow,
  _state: WcvCatcherState,
): void {}

export function cancelExternalDrag(
  _controller: WcvZOrderController,
  _state: WcvCatcherState,
): void {}

/** Whether any press was cancelled. */
export function cancelInterceptedPresses(
  _controller: WcvZOrderController,
  _state: WcvCatcherState,
  _onlyTab?: { tabKey: string; webContentsId: number },
  _emit = true,
): boolean {
  return false;
}

export function cancelActiveDrags(controller: WcvZOrderController, state: WcvCatcherState): void {
  controller.cancelExternalDrag(state);
  controller.cancelInterceptedPresses(state);
}

export function cancelTabActiveDrags(_controller: WcvZOrderController, _entry: WcvTabEntry): void {}

/** Forgets the tab's drags without a word to its page. */
export function clearTabDragState(_controller: WcvZOrderController, _entry: WcvTabEntry): void {}

export function emitBestEffortDragCancel(
  _controller: WcvZOrderController,
  _drag: {
    entry: WcvTabEntry;
    record: WcvZOrderTabRecord;
    point: Point;
    data: Protocol.Input.DragData;
    modifiers: number;
  },
): void {}

/** Sends one drag event and waits only for so long. */
export async function dragOp(
  _controller: WcvZOrderController,
  _tabKey: string,
  _params: Protocol.Input.DispatchDragEventRequest,
): Promise<void> {}

/** Whether the drag still goes on afterwards. */
export async function sendDragEnterOver(
  _controller: WcvZOrderController,
  _tabKey: string,
  _params: Omit<Protocol.Input.DispatchDragEventRequest, 'type'>,
  isLive: () => boolean,
): Promise<boolean> {
  return isLive();
}
