import type { WebContents, WebFrameMain } from 'electron';

/** The main frame and all within it. A crashed page has none: it throws when asked for them. */
export const liveFramesOf = (guest: WebContents): WebFrameMain[] =>
  guest.isCrashed() ? [] : guest.mainFrame.framesInSubtree.filter((frame) => !frame.isDestroyed());
