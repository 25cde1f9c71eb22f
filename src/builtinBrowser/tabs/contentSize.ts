import type { Size } from 'electron';

/** Clip and content are rounded apart when the page is zoomed by a fraction. */
const CLIP_TOLERANCE = 1;

/** Outside a slide a page is no larger than its place. */
export const clampContentToClip = (content: Size, clip: Size): Size => ({
  width: Math.min(content.width, clip.width + CLIP_TOLERANCE),
  height: Math.min(content.height, clip.height + CLIP_TOLERANCE),
});
