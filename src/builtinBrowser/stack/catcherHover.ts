/** The pointer's moves over a tab in a three-layer window. Of many, the newest counts. */
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { HoverMove, WcvZOrderTabRecord } from './zOrderState.ts';

/** Moves the pointer in the tab's page. `done` runs once that has happened, or can't. */
export function fireHover(
  controller: WcvZOrderController,
  tabKey: string,
  x: number,
  y: number,
  modifiers = 0,
  outOfBounds = false,
  done?: () => void,
): void {
  const entry = controller.registry.getEntry(tabKey);
  const move = { x, y, modifiers, oob: outOfBounds };
  if (!entry || !canHover(entry, move)) {
    // Still later than the caller's own code, as in the other case, so a caller can rely on one
    // order.
    if (done) queueMicrotask(done);
    return;
  }
  const rec = controller.ensureRecord(entry);
  // While one move is on its way only the newest waits: of A, B and C in quick succession the page
  // gets A and C.
  if (rec.hoverInFlight) rec.queuedHoverMove = move;
  else startHovering(controller, entry, rec, move);
  // Waits for the whole loop, including moves that are queued meanwhile.
  if (done) void rec.hoverInFlight?.then(done);
}

/**
 * A move out of the page is allowed for a hidden tab too, which else would keep its hover.
 */
const canHover = ({ crashed, guest, visible }: WcvTabEntry, { oob }: HoverMove): boolean =>
  !crashed && !guest.isDestroyed() && (oob || visible);

function startHovering(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  first: HoverMove,
): void {
  const { tabKey, webContentsId } = entry;
  // The tab may be closed or replaced during the wait, and a queued move must not reach its
  // successor.
  const isCurrent = () =>
    !controller.disposed &&
    rec.webContentsId === webContentsId &&
    controller.tabStates.get(tabKey) === rec &&
    controller.registry.getEntry(tabKey) === entry;
  const hoverWhileAsked = async () => {
    for (let move: HoverMove | undefined = first; move; ) {
      const { x, y, modifiers, oob } = move;
      const event = { type: 'mouseMoved', button: 'none', x, y, modifiers } as const;
      await controller.dispatchMouseEvent(tabKey, event, { allowOutOfBounds: oob }).catch(() => {});
      // Another loop has taken over, or the record was reset, so its fields are no longer this
      // loop's to change. `loop` is set by then, as this runs only after an await.
      if (rec.hoverInFlight !== loop) return;
      move = rec.queuedHoverMove;
      rec.queuedHoverMove = undefined;
      if (move && !(isCurrent() && canHover(entry, move))) move = undefined;
    }
    rec.hoverInFlight = undefined;
  };
  const loop = hoverWhileAsked();
  rec.hoverInFlight = loop;
}

/**
 * A move that was already sent can't be recalled.
 */
export function cancelQueuedHover(controller: WcvZOrderController, tabKey: string): void {
  const rec = controller.tabStates.get(tabKey);
  if (rec) rec.queuedHoverMove = undefined;
}
