/**
 * Drags over a tab in a three-layer window: those that its page has begun, and those from outside. The
 * page gets them by the DevTools protocol, and can't tell them from native ones.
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

/** The page that takes the drop may copy, link or move. */
const ALL_OPERATIONS = 0xffff;
/** Timeout for the page's answer to one step of a drag. */
const DRAG_OP_TIMEOUT_MS = 100;

/** A step of a drag that began outside the tab, such as one of files from the file manager. */
export interface CatcherDrag extends CatcherPoint {
  phase: 'enter' | 'over' | 'leave' | 'drop';
  types: string[];
  hasFiles: boolean;
  /** Paths of the dropped files. Only set in the phase "drop", like `items`. */
  files?: string[];
  items?: { mimeType: string; data: string }[];
}

/** The data before the drop: pages may see only the types of what is dragged over them. */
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
  /** The drag from outside that is over a tab now. */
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
        // Until now the page was given placeholders for the files.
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

  /** Sends "dragEnter" and "dragOver". Returns whether the drag still goes on afterwards. */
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

  /** Ends a drag within the page: its button was released. */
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

  /** Assigns a drag that a tab's page has begun to the press that began it. */
  intercept(tab: StackedTab, data: unknown): void {
    if (!isRecord(data)) return;
    const dragged = data as unknown as DragData;
    const press = this.#catcher.presses.on(tab.document);
    if (press) press.interceptedDrag = { data: dragged, entered: false };
    else tab.input.cancelDrag({ x: 0, y: 0, modifiers: 0 }, dragged);
  }

  /** Cancels all drags, or those over the tab. */
  cancel(onlyTab?: StackedTab): void {
    if (!onlyTab || this.#outside?.document.tab === onlyTab) this.#cancelOutside();
    this.#cancelPresses(onlyTab);
  }

  /** Cancels the drag that the tab's page has begun. False if there was none. */
  escape(tab: StackedTab): boolean {
    const wasDragging = this.#cancelPresses(tab);
    if (wasDragging && this.#catcher.presses.isEmpty) this.#catcher.resetDrag();
    return wasDragging;
  }

  /** Drops the tab's drags without telling its page, which has a new document or has lost its session. */
  forget(tab: StackedTab): void {
    if (this.#outside?.document.tab === tab) this.#outside = undefined;
    this.#catcher.presses.takeDragging(tab, true);
  }

  /** Returns whether a press was dragging something. */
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

  /** Whether the tab is still uncovered where something is dropped. */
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

  /** Sends a step of a drag. Never rejects. */
  async #send({ input }: StackedTab, event: DragEvent): Promise<void> {
    await within(DRAG_OP_TIMEOUT_MS, input.drag(event)).catch(() => {});
  }
}

/** Whether frames of the page run in other processes: the frame where a drag began may then miss its end. */
function hasCrossProcessSubframe({ entry }: StackedTab): boolean {
  try {
    const { processId, framesInSubtree } = entry.guest.mainFrame;
    return framesInSubtree.some((frame) => frame.processId !== processId);
  } catch {
    return false;
  }
}
