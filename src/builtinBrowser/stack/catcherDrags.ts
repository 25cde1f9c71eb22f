/**
 * Drags over a tab in a three-layer window: those that its page began, and those from outside. The
 * page gets them over its protocol session, as if they were native.
 */
import type { Protocol } from 'devtools-protocol';
import { isRecord } from '../../util/isRecord.ts';
import { within } from '../../util/within.ts';
import { type CatcherPoint, toWindowDip } from './catcherPoints.ts';
import type { CatcherPointerUp, CatcherPress, InterceptedDrag } from './catcherPresses.ts';
import type { StackedTab } from './stackedTab.ts';
import type { TabDocument } from './tabDocument.ts';
import type { WindowCatcher } from './windowCatcher.ts';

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
  #outside?: { document: TabDocument; point: CatcherPoint; data: DragData };

  constructor(catcher: WindowCatcher) {
    this.#catcher = catcher;
  }

  get isFromOutside(): boolean {
    return this.#outside !== undefined;
  }

  async handle(drag: CatcherDrag): Promise<void> {
    const catcher = this.#catcher;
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
    const { tab } = target;
    const { document } = tab;
    const probe = phase === 'drop' ? catcher.probePress(point) : undefined;
    const isOver = () =>
      isLive() && catcher.isShown && catcher.eligibleTab()?.document === document;
    const moves = phase === 'over' ? document : undefined;
    await catcher.chain.add(async () => {
      if (probe && !(await this.#mayDrop(probe, isLive))) return;
      const known = this.#outside?.document === document ? this.#outside : undefined;
      if (!isOver()) {
        if (!isMove) this.#cancelOutside();
      } else if (isMove) {
        const data = buildPlaceholderDragData(drag);
        this.#outside = { document, point: { x, y, modifiers }, data };
        await this.enter(tab, { x, y, data, modifiers }, isOver);
      } else if (phase === 'drop') {
        this.#outside = undefined;
        tab.focus();
        const data = buildDropDragData(drag);
        const isThere = known?.point.x === x && known.point.y === y;
        // What the page was told of its files until now were placeholders.
        const isAnnounced = isThere && data.files?.length === 0;
        const event = { x, y, data, modifiers };
        if (isAnnounced || (await this.enter(tab, event, isOver))) {
          await this.#send(tab, { type: 'drop', ...event });
        }
      } else if (known) {
        this.#outside = undefined;
        await this.#send(tab, { type: 'dragCancel', x, y, data: known.data, modifiers });
      }
    }, moves);
  }

  /** Whether the drag still goes on afterwards. */
  async enter(
    tab: StackedTab,
    event: Omit<DragEvent, 'type'>,
    isLive: () => boolean,
  ): Promise<boolean> {
    await this.#send(tab, { type: 'dragEnter', ...event });
    if (!isLive()) return false;
    await this.#send(tab, { type: 'dragOver', ...event });
    return isLive();
  }

  /** The button that drags something within the page is released. */
  async end(
    press: CatcherPress,
    drag: InterceptedDrag,
    { x, y, modifiers, outOfBounds }: CatcherPointerUp,
    isEpochLive: () => boolean,
  ): Promise<void> {
    const { document, originPt } = press;
    const { tab } = document;
    const isLive = () => isEpochLive() && document.isLive;
    const event = { x, y, data: drag.data, modifiers };
    if (outOfBounds) await this.#send(tab, { type: 'dragCancel', ...event });
    else if (drag.entered || (await this.enter(tab, event, isLive))) {
      await this.#send(tab, { type: 'drop', ...event });
    }
    const hasMoved = originPt.x !== x || originPt.y !== y;
    if (!hasMoved || !isLive() || !hasCrossProcessSubframe(tab)) return;
    await this.#send(tab, { type: 'dragCancel', ...event, ...originPt });
  }

  /** Gives a drag that a tab's page has begun to the press that began it. */
  intercept(tab: StackedTab, data: unknown): void {
    if (!isRecord(data)) return;
    const dragged = data as unknown as DragData;
    const press = this.#catcher.presses.on(tab.document);
    if (press) press.interceptedDrag = { data: dragged, entered: false };
    else tab.input.cancelDrag({ x: 0, y: 0, modifiers: 0 }, dragged);
  }

  /** Ends all of them, or those over the tab. */
  cancel(onlyTab?: StackedTab): void {
    if (!onlyTab || this.#outside?.document.tab === onlyTab) this.#cancelOutside();
    this.#cancelPresses(onlyTab);
  }

  /** The user gives up what the tab's page drags. Whether it did. */
  escape(tab: StackedTab): boolean {
    const wasDragging = this.#cancelPresses(tab);
    if (wasDragging && this.#catcher.presses.isEmpty) this.#catcher.resetDrag();
    return wasDragging;
  }

  /** Forgets the tab's drags without a word to its page. */
  forget(tab: StackedTab): void {
    if (this.#outside?.document.tab === tab) this.#outside = undefined;
    this.#catcher.presses.takeDragging(tab, true);
  }

  /** Whether a press was dragging something. */
  #cancelPresses(onlyTab?: StackedTab): boolean {
    const cancelled = this.#catcher.presses.takeDragging(onlyTab);
    for (const press of cancelled) {
      const { document, lastPt, originPt, lastModifiers: modifiers, interceptedDrag } = press;
      if (!document.isLive || !interceptedDrag) continue;
      const { tab } = document;
      const { data } = interceptedDrag;
      tab.input.cancelDrag({ ...lastPt, modifiers }, data);
      const hasMoved = originPt.x !== lastPt.x || originPt.y !== lastPt.y;
      if (hasMoved && hasCrossProcessSubframe(tab)) {
        tab.input.cancelDrag({ ...originPt, modifiers }, data);
      }
    }
    return cancelled.length > 0;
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
    catcher.notePointerElsewhere();
    catcher.stack.revokeFocusGrants();
    catcher.leaveTab();
    return false;
  }

  #cancelOutside(): void {
    const drag = this.#outside;
    this.#outside = undefined;
    if (drag?.document.isLive) drag.document.tab.input.cancelDrag(drag.point, drag.data);
  }

  /** Waits only for so long. */
  async #send({ input }: StackedTab, event: DragEvent): Promise<void> {
    await within(DRAG_OP_TIMEOUT_MS, input.drag(event)).catch(() => {});
  }
}

/** The frame where a drag began may not hear of its end in another one's process. */
function hasCrossProcessSubframe({ entry }: StackedTab): boolean {
  try {
    const { processId, framesInSubtree } = entry.guest.mainFrame;
    return framesInSubtree.some((frame) => frame.processId !== processId);
  } catch {
    return false;
  }
}
