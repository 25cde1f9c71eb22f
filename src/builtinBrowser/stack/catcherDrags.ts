/**
 * Drags over a tab in a three-layer window: those that its page began, and those from outside. The
 * page gets them over its protocol session, as if they were native.
 */
import type { Protocol } from 'devtools-protocol';
import type { Point, WebContents } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { CatcherPoint, CatcherPointerUp } from './catcherPresses.ts';
import {
  isSameTab,
  type TabRef,
  toWindowDip,
  type WcvCatcherPress,
  type WcvCatcherState,
} from './catcherState.ts';
import { cancellationOf } from './dragCancellation.ts';
import { maskModifiers } from './inputModifiers.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

type DragData = Protocol.Input.DragData;

/** Whoever takes the drop may copy, link or move. */
const ALL_OPERATIONS = 0xffff;

/** Something from outside that is dragged over the tab. */
export interface CatcherDrag extends CatcherPoint {
  phase: 'enter' | 'over' | 'leave' | 'drop';
  types: string[];
  hasFiles: boolean;
  /** With a drop only. */
  files?: string[];
  items?: { mimeType: string; data: string }[];
}

/** A page may know what is dragged over it, but not what it holds. */
const buildPlaceholderDragData = ({ types, hasFiles }: CatcherDrag): DragData => ({
  items: types
    .filter((type) => type && type !== 'Files')
    .map((mimeType) => ({ mimeType, data: '' })),
  files: hasFiles ? ['drag-file'] : [],
  dragOperationsMask: ALL_OPERATIONS,
});

const buildDropDragData = ({ items = [], files = [] }: CatcherDrag): DragData => ({
  items,
  files,
  dragOperationsMask: ALL_OPERATIONS,
});

export async function handleCatcherDrag(
  controller: WcvZOrderController,
  window: HubWindow,
  drag: CatcherDrag,
): Promise<void> {
  const { phase, x, y, modifiers } = drag;
  const isMove = phase === 'enter' || phase === 'over';
  const target = controller.catcherTarget(window, isMove);
  if (!target || controller.hasActiveHoldOrReplay(target.state)) {
    const known = controller.catcherStates.get(window);
    if (known && !isMove) controller.cancelExternalDrag(known);
    return;
  }
  const { state, slot } = target;
  const point = toWindowDip(slot, { x, y });
  state.lastCursorDip = point;
  if (isMove) controller.probeHover(window, state, point);

  const { catcherEpoch: epoch } = state;
  const ref = controller.refOf(target.entry);
  const probe = phase === 'drop' ? controller.probePress(window, state, point) : undefined;
  const dragged = (): WcvTabEntry | undefined => {
    const isLive = controller.isEpochLive(window, state, epoch) && state.slotBoundsDip;
    const entry = isLive ? controller.eligibleTab(window) : undefined;
    return entry && isSameTab(controller.refOf(entry), ref) ? entry : undefined;
  };
  await controller.enqueuePressOp(window, state, async () => {
    if (probe && !(await mayDrop(controller, window, state, epoch, probe))) return;
    const entry = dragged();
    const known = state.externalDrag;
    const isKnown = known !== undefined && isSameTab(known, ref);
    if (!entry) {
      if (!isMove) controller.cancelExternalDrag(state);
    } else if (isMove) {
      const data = buildPlaceholderDragData(drag);
      state.externalDrag = { ...ref, lastPt: { x, y }, modifiers, placeholderData: data };
      const isLive = () => dragged() !== undefined;
      await controller.sendDragEnterOver(ref.tabKey, { x, y, data, modifiers }, isLive);
    } else if (phase === 'drop') {
      state.externalDrag = undefined;
      controller.grantFocusByPointer(entry);
      const data = buildDropDragData(drag);
      const isThere = isKnown && known.lastPt.x === x && known.lastPt.y === y;
      // What the page was told of its files until now were placeholders.
      const isAnnounced = isThere && data.files?.length === 0;
      const event = { x, y, data, modifiers };
      const isLive = () => dragged() !== undefined;
      if (isAnnounced || (await controller.sendDragEnterOver(ref.tabKey, event, isLive))) {
        await controller.dragOp(ref.tabKey, { type: 'drop', ...event });
      }
    } else if (isKnown) {
      state.externalDrag = undefined;
      const event = { x, y, data: known.placeholderData, modifiers };
      await controller.dragOp(ref.tabKey, { type: 'dragCancel', ...event });
    }
  });
}

/** Something of the Hub page may lie over the tab by now. */
async function mayDrop(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  epoch: number,
  probe: Promise<boolean | undefined>,
): Promise<boolean> {
  const isHole = await probe;
  if (isHole === undefined || !controller.isEpochLive(window, state, epoch)) {
    controller.cancelExternalDrag(state);
    return false;
  }
  if (isHole) return true;
  state.lastKnownIsHole = false;
  controller.clearRecovery(state);
  controller.revokeWindowFocusGrants(window);
  controller.syncNonHole(window, state);
  return false;
}

/** Sends one drag event and waits only for so long. */
export function dragOp(
  controller: WcvZOrderController,
  tabKey: string,
  params: Protocol.Input.DispatchDragEventRequest,
): Promise<void> {
  return controller.withPressTimeout(controller.dispatchDragEvent(tabKey, params));
}

/** Whether the drag still goes on afterwards. */
export async function sendDragEnterOver(
  controller: WcvZOrderController,
  tabKey: string,
  params: Omit<Protocol.Input.DispatchDragEventRequest, 'type'>,
  isLive: () => boolean,
): Promise<boolean> {
  await controller.dragOp(tabKey, { type: 'dragEnter', ...params });
  if (!isLive()) return false;
  await controller.dragOp(tabKey, { type: 'dragOver', ...params });
  return isLive();
}

/** The button that drags something within the page is released. */
export async function endInterceptedDrag(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  press: WcvCatcherPress,
  drag: NonNullable<WcvCatcherPress['interceptedDrag']>,
  { x, y, modifiers, outOfBounds }: CatcherPointerUp,
  isEpochLive: () => boolean,
): Promise<void> {
  const { tabKey, guest } = entry;
  const { originPt } = press;
  const isLive = () => isEpochLive() && controller.refOf(entry).commitSeq === press.commitSeq;
  const event = { x, y, data: drag.data, modifiers };
  if (outOfBounds) await controller.dragOp(tabKey, { type: 'dragCancel', ...event });
  else if (drag.entered || (await controller.sendDragEnterOver(tabKey, event, isLive))) {
    await controller.dragOp(tabKey, { type: 'drop', ...event });
  }
  const hasMoved = originPt.x !== x || originPt.y !== y;
  if (!hasMoved || !isLive() || !hasCrossProcessSubframe(guest)) return;
  await controller.dragOp(tabKey, { type: 'dragCancel', ...event, ...originPt });
}

/** The frame where a drag began may not hear of its end in another one's process. */
function hasCrossProcessSubframe(guest: WebContents): boolean {
  try {
    const { processId, framesInSubtree } = guest.mainFrame;
    return framesInSubtree.some((frame) => frame.processId !== processId);
  } catch {
    return false;
  }
}

export function cancelExternalDrag(controller: WcvZOrderController, state: WcvCatcherState): void {
  const { externalDrag: drag } = state;
  state.externalDrag = undefined;
  const entry = drag && controller.unchangedTab(drag);
  if (!entry) return;
  const { lastPt: point, placeholderData: data, modifiers } = drag;
  const record = controller.ensureRecord(entry);
  controller.emitBestEffortDragCancel({ entry, record, point, data, modifiers });
}

/** Whether any press was cancelled. Without `emit` the pages don't hear of it. */
export function cancelInterceptedPresses(
  controller: WcvZOrderController,
  state: WcvCatcherState,
  onlyTab?: Pick<TabRef, 'tabKey' | 'webContentsId'>,
  emit = true,
): boolean {
  let hasCancelled = false;
  for (const [pressId, press] of [...state.presses]) {
    const { interceptedDrag: drag, tabKey, webContentsId } = press;
    const isMeant =
      !onlyTab || (onlyTab.tabKey === tabKey && onlyTab.webContentsId === webContentsId);
    if (!isMeant || !drag || (emit && press.hubReplay)) continue;
    state.presses.delete(pressId);
    hasCancelled = true;
    if (emit) cancelGuestDrag(controller, press, drag.data);
  }
  return hasCancelled;
}

function cancelGuestDrag(
  controller: WcvZOrderController,
  press: WcvCatcherPress,
  data: DragData,
): void {
  const entry = controller.unchangedTab(press);
  if (!entry) return;
  const { lastPt, originPt, lastModifiers: modifiers } = press;
  const record = controller.ensureRecord(entry);
  const cancelAt = (point: Point) =>
    controller.emitBestEffortDragCancel({ entry, record, point, data, modifiers });
  cancelAt(lastPt);
  const hasMoved = originPt.x !== lastPt.x || originPt.y !== lastPt.y;
  if (hasMoved && hasCrossProcessSubframe(entry.guest)) cancelAt(originPt);
}

export function cancelActiveDrags(controller: WcvZOrderController, state: WcvCatcherState): void {
  controller.cancelExternalDrag(state);
  controller.cancelInterceptedPresses(state);
}

const isDragOver = (state: WcvCatcherState, { tabKey, webContentsId }: WcvTabEntry): boolean =>
  state.externalDrag?.tabKey === tabKey && state.externalDrag.webContentsId === webContentsId;

export function cancelTabActiveDrags(controller: WcvZOrderController, entry: WcvTabEntry): void {
  const state = controller.catcherStates.get(entry.parentWindow);
  if (!state) return;
  if (isDragOver(state, entry)) controller.cancelExternalDrag(state);
  controller.cancelInterceptedPresses(state, entry);
}

/** Forgets the tab's drags without a word to its page. */
export function clearTabDragState(controller: WcvZOrderController, entry: WcvTabEntry): void {
  const state = controller.catcherStates.get(entry.parentWindow);
  if (!state) return;
  if (isDragOver(state, entry)) state.externalDrag = undefined;
  controller.cancelInterceptedPresses(state, entry, false);
}

/** Sent at once and past everything else, since the page would stay in the drag for good. */
export function emitBestEffortDragCancel(
  controller: WcvZOrderController,
  drag: {
    entry: WcvTabEntry;
    record: WcvZOrderTabRecord;
    point: Point;
    data: DragData;
    modifiers: number;
  },
): void {
  const { entry, record, point, data, modifiers } = drag;
  const { guest, crashed } = entry;
  if (controller.disposed || crashed || !record.cdpAttached) return;
  if (guest.isDestroyed() || guest.isCrashed() || !guest.debugger.isAttached()) return;
  const { x, y } = controller.clampMousePointToViewport(entry, point.x, point.y);
  const cancel = { type: 'dragCancel', x, y, data, modifiers: maskModifiers(modifiers) } as const;
  for (const event of cancellationOf(cancel)) {
    guest.debugger.sendCommand('Input.dispatchDragEvent', event).catch(() => {});
  }
}
