/**
 * Drags over a tab in a three-layer window: those that its page began, and those from outside. The
 * page gets them over its protocol session, as if they were native.
 */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WindowCatcher } from './catcher.ts';
import type { CatcherPointerUp, CatcherPress, InterceptedDrag } from './catcherPresses.ts';
import { type CatcherPoint, isSameTab, type TabRef, toWindowDip } from './catcherState.ts';

type DragData = Protocol.Input.DragData;
type DragEvent = Protocol.Input.DispatchDragEventRequest;

/** Whoever takes the drop may copy, link or move. */
const ALL_OPERATIONS = 0xffff;
/** A page that doesn't answer may hold up the pointer only so long. */
const DRAG_OP_TIMEOUT_MS = 100;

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

export class CatcherDrags {
  readonly #catcher: WindowCatcher;
  /** Comes from outside, and is over that tab. */
  #outside?: TabRef & { point: CatcherPoint; data: DragData };

  constructor(catcher: WindowCatcher) {
    this.#catcher = catcher;
  }

  get isFromOutside(): boolean {
    return this.#outside !== undefined;
  }

  async handle(drag: CatcherDrag): Promise<void> {
    const catcher = this.#catcher;
    const { controller } = catcher;
    const { phase, x, y, modifiers } = drag;
    const isMove = phase === 'enter' || phase === 'over';
    const target = catcher.target(isMove);
    if (!target || catcher.presses.areHeld) {
      if (!isMove) this.#cancelOutside();
      return;
    }
    const point = toWindowDip(target.slot, { x, y });
    catcher.cursor = point;
    if (isMove) catcher.probeHover();

    const isLive = catcher.liveness();
    const ref = controller.refOf(target.entry);
    const { tabKey } = ref;
    const probe = phase === 'drop' ? catcher.probePress(point) : undefined;
    const dragged = (): WcvTabEntry | undefined => {
      const entry = isLive() && catcher.isShown ? catcher.eligibleTab() : undefined;
      return entry && isSameTab(controller.refOf(entry), ref) ? entry : undefined;
    };
    const isOver = () => dragged() !== undefined;
    await catcher.chain.add(async () => {
      if (probe && !(await this.#mayDrop(probe, isLive))) return;
      const entry = dragged();
      const known = this.#outside && isSameTab(this.#outside, ref) ? this.#outside : undefined;
      if (!entry) {
        if (!isMove) this.#cancelOutside();
      } else if (isMove) {
        const data = buildPlaceholderDragData(drag);
        this.#outside = { ...ref, point: { x, y, modifiers }, data };
        await this.enter(tabKey, { x, y, data, modifiers }, isOver);
      } else if (phase === 'drop') {
        this.#outside = undefined;
        controller.grantFocusByPointer(entry);
        const data = buildDropDragData(drag);
        const isThere = known?.point.x === x && known.point.y === y;
        // What the page was told of its files until now were placeholders.
        const isAnnounced = isThere && data.files?.length === 0;
        const event = { x, y, data, modifiers };
        if (isAnnounced || (await this.enter(tabKey, event, isOver))) {
          await this.#send(tabKey, { type: 'drop', ...event });
        }
      } else if (known) {
        this.#outside = undefined;
        await this.#send(tabKey, { type: 'dragCancel', x, y, data: known.data, modifiers });
      }
    });
  }

  /** Whether the drag still goes on afterwards. */
  async enter(
    tabKey: string,
    event: Omit<DragEvent, 'type'>,
    isLive: () => boolean,
  ): Promise<boolean> {
    await this.#send(tabKey, { type: 'dragEnter', ...event });
    if (!isLive()) return false;
    await this.#send(tabKey, { type: 'dragOver', ...event });
    return isLive();
  }

  /** The button that drags something within the page is released. */
  async end(
    entry: WcvTabEntry,
    press: CatcherPress,
    drag: InterceptedDrag,
    { x, y, modifiers, outOfBounds }: CatcherPointerUp,
    isEpochLive: () => boolean,
  ): Promise<void> {
    const { controller } = this.#catcher;
    const { tabKey, guest } = entry;
    const isLive = () => isEpochLive() && controller.refOf(entry).commitSeq === press.commitSeq;
    const event = { x, y, data: drag.data, modifiers };
    if (outOfBounds) await this.#send(tabKey, { type: 'dragCancel', ...event });
    else if (drag.entered || (await this.enter(tabKey, event, isLive))) {
      await this.#send(tabKey, { type: 'drop', ...event });
    }
    const { originPt } = press;
    const hasMoved = originPt.x !== x || originPt.y !== y;
    if (!hasMoved || !isLive() || !hasCrossProcessSubframe(guest)) return;
    await this.#send(tabKey, { type: 'dragCancel', ...event, ...originPt });
  }

  /** Ends all of them, or those over the tab. */
  cancel(onlyTab?: WcvTabEntry): void {
    if (!onlyTab || this.#isOutsideOver(onlyTab)) this.#cancelOutside();
    this.cancelPresses(onlyTab);
  }

  /** Whether a press was dragging something. */
  cancelPresses(onlyTab?: WcvTabEntry): boolean {
    const { controller, presses } = this.#catcher;
    const cancelled = presses.takeDragging(onlyTab);
    for (const press of cancelled) {
      const entry = controller.unchangedTab(press);
      const { lastPt, originPt, lastModifiers: modifiers, interceptedDrag } = press;
      if (!entry || !interceptedDrag) continue;
      const { data } = interceptedDrag;
      controller.emitBestEffortDragCancel(entry, { ...lastPt, modifiers }, data);
      const hasMoved = originPt.x !== lastPt.x || originPt.y !== lastPt.y;
      if (hasMoved && hasCrossProcessSubframe(entry.guest)) {
        controller.emitBestEffortDragCancel(entry, { ...originPt, modifiers }, data);
      }
    }
    return cancelled.length > 0;
  }

  /** Forgets the tab's drags without a word to its page. */
  forget(tab: WcvTabEntry): void {
    if (this.#isOutsideOver(tab)) this.#outside = undefined;
    this.#catcher.presses.takeDragging(tab, true);
  }

  /** Something of the Hub page may lie over the tab by now. */
  async #mayDrop(probe: Promise<boolean | undefined>, isLive: () => boolean): Promise<boolean> {
    const catcher = this.#catcher;
    const isHole = await probe;
    if (isHole === undefined || !isLive()) {
      this.#cancelOutside();
      return false;
    }
    if (isHole) return true;
    catcher.noteElsewhere();
    catcher.controller.revokeWindowFocusGrants(catcher.window);
    catcher.leaveTab();
    return false;
  }

  #isOutsideOver({ tabKey, webContentsId }: WcvTabEntry): boolean {
    return this.#outside?.tabKey === tabKey && this.#outside.webContentsId === webContentsId;
  }

  #cancelOutside(): void {
    const drag = this.#outside;
    this.#outside = undefined;
    const { controller } = this.#catcher;
    const entry = drag && controller.unchangedTab(drag);
    if (entry) controller.emitBestEffortDragCancel(entry, drag.point, drag.data);
  }

  /** Waits only for so long. */
  async #send(tabKey: string, event: DragEvent): Promise<void> {
    const sent = this.#catcher.controller.dispatchDragEvent(tabKey, event);
    await within(DRAG_OP_TIMEOUT_MS, sent).catch(() => {});
  }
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
