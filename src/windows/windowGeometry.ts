import type { Display, Rectangle } from 'electron';

const DEFAULT_WINDOW_WIDTH = 1400;
const DEFAULT_WINDOW_HEIGHT = 900;
export const MIN_WINDOW_WIDTH = 500;
export const MIN_WINDOW_HEIGHT = 400;
/** What must stay on a display, in each direction, so that a window can be found and dragged. */
const MIN_VISIBLE_PX = 64;
/** How far a new window stands right of and below the one it was opened from. */
const RILLOW_OFFSET_PX = 28;

export const DEFAULT_TITLE_BAR_OVERLAY_HEIGHT = 30;
const MIN_TITLE_BAR_OVERLAY_HEIGHT = 20;
const MAX_TITLE_BAR_OVERLAY_HEIGHT = 96;

/**
 * Where a window stands when it is neither maximized nor full screen, and whether it is. Without a
 * position (`x` and `y` come together) the platform centres it.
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
export type DisplayAreas = Pick<Display, 'bounds' | 'workArea'>;

/** Makes a window state of whatever a file or a caller holds. */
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

/** A window's bounds as a state keeps them. */
export function roundWindowBounds({ x, y, width, height }: Rectangle): Rectangle {
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(Math.round(width), MIN_WINDOW_WIDTH),
    height: Math.max(Math.round(height), MIN_WINDOW_HEIGHT),
  };
}

/** A display's area clear of task bars, docks and panels. */
export function usableArea({ workArea, bounds }: DisplayAreas): Rectangle | undefined {
  return [workArea, bounds].find(isValidRectangle);
}

/** Fits a stored state onto the displays connected now. */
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
    // The window's drag region lies at its top: it stays clear of menu bars and panels.
    y: clamp(state.y, area.y, area.y + area.height - MIN_VISIBLE_PX),
    width,
    height,
    isMaximized,
    isFullScreen,
  };
}

/** The state of a new window opened from one at `base`. */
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

/** Lowers a window's size to the area, unless the area is smaller than any window may be. */
export function fitSize({ width, height }: Size, area?: Size): Size {
  if (!area) return { width, height };
  return {
    width: area.width >= MIN_WINDOW_WIDTH ? Math.min(width, Math.round(area.width)) : width,
    height: area.height >= MIN_WINDOW_HEIGHT ? Math.min(height, Math.round(area.height)) : height,
  };
}

/** The height to give the native caption buttons, or nothing if the page asked for none. */
export function titleBarOverlayHeight(requested: unknown): number | undefined {
  if (!isNumber(requested)) return undefined;
  return Math.round(clamp(requested, MIN_TITLE_BAR_OVERLAY_HEIGHT, MAX_TITLE_BAR_OVERLAY_HEIGHT));
}

/** The usable area of the display that shows most of the rectangle, if any shows enough. */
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

/** The lower bound wins when the bounds cross. */
const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

const isNumber = (value: unknown): value is number => Number.isFinite(value);
