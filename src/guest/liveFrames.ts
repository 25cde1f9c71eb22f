import type { WebContents, WebFrameMain } from 'electron';

/**
 * Whether the guest can be asked for its frames. A crashed page has none, nor does one that comes back and
 * has no document yet: its main frame throws when asked.
 */
export const hasLiveFrames = (guest: WebContents): boolean =>
  !guest.isDestroyed() && !guest.isCrashed() && !guest.mainFrame.isDestroyed();

/** The guest's main frame and all frames within it. */
export function liveFramesOf(guest: WebContents): WebFrameMain[] {
  if (!hasLiveFrames(guest)) return [];
  return guest.mainFrame.framesInSubtree.filter((frame) => !frame.isDestroyed());
}
