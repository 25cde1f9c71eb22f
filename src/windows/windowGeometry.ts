import type { Display, Rectangle } from 'electron';

const DEFAULT_WINDOW_WIDTH = 1400;
const DEFAULT_WINDOW_HEIGHT = 900;
export const MIN_WINDOW_WIDTH = 500;
export const MIN_WINDOW_HEIGHT = 400;
/** Width and height of the part of a window that must stay on a display, so that users can find and drag it. */
const MIN_VISIBLE_PX = 64;
/** Distance of a new window to the right of, and below, the window from which it was opened. */
const RILLOW_OFFSET_PX = 28;

export const DEFAULT_TITLE_BAR_OVERLAY_HEIGHT = 30;
const MIN_TITLE_BAR_OVERLAY_HEIGHT = 20;
const MAX_TITLE_BAR_OVERLAY_HEIGHT = 96;

/**
 * Bounds of a window while it is neither maximised nor in full screen, and whether it is. `x` and `y` are given
 * together. Without them the window is centred.
 */
export interface WindowState {
  x?: number;
  y?: number;
  width: number;
  height: number;
  isMaximized: boolean;
  isFullScreen: boolean;
}

type Size = Pick<Rectangle, 'width' | 'height'>;
type DisplayAreas = Pick<Display, 'bounds' | 'workArea'>;

/** Reads a window state from untrusted data, with defaults for all that is missing or invalid. */
export function parseWindowState(raw: unknown): WindowState {
  const stored = (raw ?? {}) as Record<keyof WindowState, unknown>;
  const { x, y, width, height } = stored;
  return {
    ...(isNumber(x) && isNumber(y) && { x: Math.round(x), y: Math.round(y) }),
    width: isNumber(width) && width >= MIN_WINDOW_WIDTH ? Math.round(width) : DEFAULT_WINDOW_WIDTH,
    height:
      isNumber(height) && height >= MIN_WINDOW_HEIGHT ? Math.round(height) : DEFAULT_WINDOW_HEIGHT,
    isMaximized: Boolean(stored.isMaximized),
    isFullScreen: Boolean(stored.isFullScreen),
  };
}

export function hasPosition(state: WindowState): state is WindowState & Rectangle {
  return state.x !== undefined && state.y !== undefined;
}

export function isValidRectangle({ x, y, width, height }: Rectangle): boolean {
  return [x, y, width, height].every(isNumber) && width > 0 && height > 0;
}

/** Rounds bounds to whole pixels, and to at least the smallest size of a window. */
export function roundWindowBounds({ x, y, width, height }: Rectangle): Rectangle {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(Math.round(width), MIN_WINDOW_WIDTH),
    height: Math.max(Math.round(height), MIN_WINDOW_HEIGHT),
  };
}

/** The part of a display without task bars, Dock and panels. */
export function usableArea({ workArea, bounds }: DisplayAreas): Rectangle | undefined {
  return [workArea, bounds].find(isValidRectangle);
}

/** Changes a stored state so that the window can be seen on the connected displays. */
export function resolveWindowStateForDisplays(
  stored: WindowState,
  displays: readonly DisplayAreas[],
  primary = displays[0],
): WindowState {
  const state = parseWindowState(stored);
  if (!primary || displays.length === 0) return state;
  const area = hasPosition(state) ? findBestArea(state, displays) : undefined;
  const { isMaximized, isFullScreen } = state;
  if (!hasPosition(state) || !area) {
    return { ...fitSize(state, usableArea(primary)), isMaximized, isFullScreen };
  }
  const { width, height } = fitSize(state, area);
  return {
    x: clamp(state.x, area.x + MIN_VISIBLE_PX - width, area.x + area.width - MIN_VISIBLE_PX),
    // The whole top of the window stays on the display, as the user drags it there.
    y: clamp(state.y, area.y, area.y + area.height - MIN_VISIBLE_PX),
    width,
    height,
    isMaximized,
    isFullScreen,
  };
}

/** The state of a new window that is opened from a window with the state `base`. */
export function rillowWindowState(
  base: WindowState,
  displays: readonly DisplayAreas[],
): WindowState {
  const { width, height } = base;
  const restored = { width, height, isMaximized: false, isFullScreen: false };
  if (!hasPosition(base)) return restored;
  const x = base.x + RILLOW_OFFSET_PX;
  const y = base.y + RILLOW_OFFSET_PX;
  const area = findBestArea(base, displays);
  if (!area) return { x, y, ...restored };
  const lastX = area.x + area.width - width;
  const lastY = area.y + area.height - height;
  const startAgain = x > lastX || y > lastY;
  return {
    x: clamp(startAgain ? area.x + RILLOW_OFFSET_PX : x, area.x, lastX),
    y: clamp(startAgain ? area.y + RILLOW_OFFSET_PX : y, area.y, lastY),
    ...restored,
  };
}

/** Shrinks a window to the area, unless that is smaller than the smallest size of a window. */
export function fitSize({ width, height }: Size, area?: Size): Size {
  if (!area) return { width, height };
  return {
    width: area.width >= MIN_WINDOW_WIDTH ? Math.min(width, Math.round(area.width)) : width,
    height: area.height >= MIN_WINDOW_HEIGHT ? Math.min(height, Math.round(area.height)) : height,
  };
}

/** The height for the native window buttons, within limits. Undefined if the page gives none. */
export function titleBarOverlayHeight(requested: unknown): number | undefined {
  if (!isNumber(requested)) return undefined;
  return Math.round(clamp(requested, MIN_TITLE_BAR_OVERLAY_HEIGHT, MAX_TITLE_BAR_OVERLAY_HEIGHT));
}

/** The usable area of the display that shows most of the rectangle. Undefined if none shows enough of it. */
function findBestArea(
  rectangle: Rectangle,
  displays: readonly DisplayAreas[],
): Rectangle | undefined {
  let best: Rectangle | undefined;
  let bestOverlap = 0;
  for (const area of displays.map(usableArea)) {
    if (!area) continue;
    const width = overlap(rectangle.x, rectangle.width, area.x, area.width);
    const height = overlap(rectangle.y, rectangle.height, area.y, area.height);
    if (width < MIN_VISIBLE_PX || height < MIN_VISIBLE_PX || width * height <= bestOverlap)
      continue;
    best = area;
    bestOverlap = width * height;
  }
  return best;
}

const overlap = (a: number, aLength: number, b: number, bLength: number) =>
  Math.min(a + aLength, b + bLength) - Math.max(a, b);

/** Limits the value to the range. If `low` is above `high`, the result is `low`. */
const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

const isNumber = (value: unknown): value is number => Number.isFinite(value);
