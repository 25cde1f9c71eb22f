/** Points as the page that catches a three-layer window's input speaks of them. */
import type { Point } from 'electron';

export interface CatcherPoint extends Point {
  modifiers: number;
}

/** No page has anything there. */
export const OUTSIDE: Readonly<Point> = { x: -1, y: -1 };

export type DragButton = 'left' | 'middle' | 'right';

/** Halves go up, and there is no negative zero. */
export const toDip = (value: number): number => Math.round(value) || 0;

/** The catcher lies exactly over the tab, so its points are the tab's; the window's are further on. */
export const toWindowDip = (origin: Point, { x, y }: Point): Point => ({
  x: origin.x + toDip(x),
  y: origin.y + toDip(y),
});
