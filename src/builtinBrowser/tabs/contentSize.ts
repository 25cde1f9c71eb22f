import type { Rectangle, Size } from 'electron';

/** The size of a tab that never had a slot in its window, in DIP. */
export const DEFAULT_HIDDEN_WCV_BOUNDS: Readonly<Rectangle> = {
  x: 0,
  y: 0,
  width: 1280,
  height: 800,
};

/** DIP by which a tab may exceed its clip: at some zoom factors the two are rounded differently. */
const CLIP_TOLERANCE = 1;

export const hasArea = <Area extends Size>(size: Area | undefined): size is Area =>
  size !== undefined && size.width > 0 && size.height > 0;

/** Limits the size of a tab's page to that of the clip. */
export const clampContentToClip = (content: Size, clip: Size): Size => ({
  width: Math.min(content.width, clip.width + CLIP_TOLERANCE),
  height: Math.min(content.height, clip.height + CLIP_TOLERANCE),
});
