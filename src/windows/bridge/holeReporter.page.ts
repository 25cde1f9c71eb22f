import { type PageMessages, subscribe } from './messages.ts';

/** Selector for the Hub page's placeholders ("holes"), through which the tab's view below the page shows. */
const ACTIVE_HOLES = '[data-browser-hole]:not([data-browser-hole="false"], [data-browser-hole=""])';

/** Why the pointer was checked. "stationary-overlay": the page has changed under a pointer that rests. */
type Reason = 'pointermove' | 'dragover' | 'stationary-overlay';

/**
 * Tells the main process whether the pointer is over a hole that nothing covers, so that the tab gets the input. Points
 * are in the window's pixels: the page's CSS pixels, times its zoom.
 */
export function installWcvThreeLayerHoleReporter(
  messages: PageMessages,
  getZoomFactor: () => number,
): void {
  let cursor: { dipX: number; dipY: number } | undefined;
  let lastAnswer = false;
  let pendingReason: Reason | undefined;

  function isHoleUnderCursor(): boolean {
    if (!cursor || !document.querySelector(ACTIVE_HOLES)) return false;
    const zoom = getZoomFactor();
    const topmost = document.elementFromPoint(cursor.dipX / zoom, cursor.dipY / zoom);
    return topmost?.matches(ACTIVE_HOLES) ?? false;
  }

  function follow({ clientX, clientY }: MouseEvent, reason: Reason) {
    const zoom = getZoomFactor();
    const point = { dipX: clientX * zoom, dipY: clientY * zoom };
    // The page may dispatch its own event of this name, without coordinates.
    if (!isPoint(point)) return;
    cursor = point;
    report(reason);
  }

  /** Schedules a check of the pointer, at most one for each animation frame. */
  function report(reason: Reason) {
    if (!cursor) return;
    if (!pendingReason) requestAnimationFrame(flush);
    if (!pendingReason || reason !== 'stationary-overlay') pendingReason = reason;
  }

  function flush() {
    const reason = pendingReason;
    pendingReason = undefined;
    const isHole = isHoleUnderCursor();
    const isNews = isHole !== lastAnswer || (isHole && reason !== 'stationary-overlay');
    lastAnswer = isHole;
    if (isNews) messages.send('wcv:hub-cursor-hole-state', { ...cursor, isHole, reason });
  }

  function onDrag(event: DragEvent) {
    if (event.isTrusted) follow(event, 'dragover');
  }

  /** Passes a click on a hole on to the tab. The page gets it only if it was too busy to report the hole. */
  function onClick(event: MouseEvent) {
    const { isTrusted, target, clientX, clientY, detail } = event;
    if (!isTrusted || !(target instanceof Element && target.matches(ACTIVE_HOLES))) return;
    const zoom = getZoomFactor();
    const point = { dipX: clientX * zoom, dipY: clientY * zoom };
    messages.send('wcv:hub-hole-click', { ...point, clickCount: Math.min(detail || 1, 3) });
  }

  const onLayoutChange = () => report('stationary-overlay');
  const early = { capture: true, passive: true };
  window.addEventListener('pointermove', (event) => follow(event, 'pointermove'), early);
  window.addEventListener('click', onClick, early);
  window.addEventListener('dragenter', onDrag, early);
  window.addEventListener('dragover', onDrag, early);
  window.addEventListener('scroll', onLayoutChange, early);
  window.addEventListener('resize', onLayoutChange);
  new MutationObserver(onLayoutChange).observe(document, {
    childList: true,
    subtree: true,
    attributes: true,
  });

  // The main process holds a mouse press back until this is answered.
  subscribe(messages, 'wcv:hub-probe-point', (probe) => {
    const { requestId, dipX, dipY } = (probe ?? {}) as Record<string, unknown>;
    const point = { dipX, dipY };
    if (!Number.isInteger(requestId) || Number(requestId) <= 0 || !isPoint(point)) return;
    cursor = point;
    lastAnswer = isHoleUnderCursor();
    messages.send('wcv:hub-probe-point-response', { requestId, isHole: lastAnswer });
  });
}

function isPoint(point: { dipX: unknown; dipY: unknown }): point is { dipX: number; dipY: number } {
  return Number.isFinite(point.dipX) && Number.isFinite(point.dipY);
}
