/** Positions of the pointer, relative to the catcher of a three-layer window or to the window. */
import type { Point } from 'electron';

export interface CatcherPoint extends Point {
  modifiers: number;
}

/** A position outside of every page, where a release clicks on nothing. */
export const OUTSIDE: Readonly<Point> = { x: -1, y: -1 };

export type DragButton = 'left' | 'middle' | 'right';

/** Rounds to whole DIP, and never to -0. */
export const toDip = (value: number): number => Math.round(value) || 0;

/**
 * Converts a position relative to the catcher, which is also one relative to the tab, to one in the window.
 */
export const toWindowDip = (origin: Point, { x, y }: Point): Point => ({
  x: origin.x + toDip(x),
  y: origin.y + toDip(y),
});
