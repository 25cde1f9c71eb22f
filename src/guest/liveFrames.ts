import type { WebContents, WebFrameMain } from 'electron';

/**
 * The main frame and all within it. A crashed page has none, nor does one that comes back and has no
 * document yet: its main frame throws when asked for them.
 */
export function liveFramesOf(guest: WebContents): WebFrameMain[] {
  if (guest.isCrashed() || guest.mainFrame.isDestroyed()) return [];
  return guest.mainFrame.framesInSubtree.filter((frame) => !frame.isDestroyed());
}
