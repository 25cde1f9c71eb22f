const MULTI_CLICK_MAX_INTERVAL_MS = 500;
const MULTI_CLICK_MAX_DISTANCE_DIP = 5;

type MultiClickTracker = ReturnType<typeof createMultiClickTrackerState>;

/** The last mouse press, and how many came in a row: what tells a double click from two clicks. */
export const createMultiClickTrackerState = () => ({
  lastTimeMs: Number.NEGATIVE_INFINITY,
  lastX: 0,
  lastY: 0,
  lastButton: -1,
  count: 0,
});

export const isFarFromLastPress = (tracker: MultiClickTracker, x: number, y: number): boolean =>
  Math.hypot(x - tracker.lastX, y - tracker.lastY) > MULTI_CLICK_MAX_DISTANCE_DIP;

/** The click count of a press: 1, 2 or 3. A fourth quick press counts as 1 again. */
export function nextMultiClickCount(
  tracker: MultiClickTracker,
  now: number,
  x: number,
  y: number,
  rawButton: number,
): number {
  const pause = now - tracker.lastTimeMs;
  const continues =
    tracker.count > 0 &&
    tracker.lastButton === rawButton &&
    pause >= 0 &&
    pause <= MULTI_CLICK_MAX_INTERVAL_MS &&
    !isFarFromLastPress(tracker, x, y);
  const count = continues ? (tracker.count % 3) + 1 : 1;
  Object.assign(tracker, { lastTimeMs: now, lastX: x, lastY: y, lastButton: rawButton, count });
  return count;
}
