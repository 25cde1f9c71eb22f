import type { Rectangle, Size } from 'electron';

/** Size of a tab that never had a place in its window. */
export const DEFAULT_HIDDEN_WCV_BOUNDS: Readonly<Rectangle> = {
  x: 0,
  y: 0,
  width: 1280,
  height: 800,
};

/** Clip and content are rounded apart when the page is zoomed by a fraction. */
const CLIP_TOLERANCE = 1;

export const hasArea = <Area extends Size>(size: Area | undefined): size is Area =>
  size !== undefined && size.width > 0 && size.height > 0;

/** Outside a slide a page is no larger than its place. */
export const clampContentToClip = (content: Size, clip: Size): Size => ({
  width: Math.min(content.width, clip.width + CLIP_TOLERANCE),
  height: Math.min(content.height, clip.height + CLIP_TOLERANCE),
});
