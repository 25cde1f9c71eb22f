/** What the view stack controller keeps of each tab, beside the registry's own record. */
import type { Size } from 'electron';

/** The tab lies above the Hub view, or below it. */
export type ZOrder = 0 | 1;

/** What the Hub page learns of a tab's place in the stack. */
export interface WcvZOrderState {
  tabKey: string;
  zOrder: ZOrder;
  userElevationLatch: boolean;
  dragElevationActive: false;
  overlayActive: boolean;
  portalOverlayOpen: boolean;
  isAgentStepActive: boolean;
}

/** Made anew when the tab gets another page, except for what the Hub page said of its place. */
export interface WcvZOrderTabRecord {
  webContentsId: number;
  zOrder: ZOrder;

  /** The user, and neither an agent nor the Hub page, gave the tab the keyboard. */
  userElevationLatch: boolean;
  /** The keyboard goes back to the Hub page once the catcher hides. */
  pendingLeaveBlur: boolean;
  /** Something of the Hub page covers the tab's place. */
  overlayActive: boolean;
  humanPromptOpen: boolean;

  /** Mouse and drag events sent and not yet answered: what the page feels then isn't the user. */
  cdpMouseInFlight: number;
  cdpAttached: boolean;
  /** An attach that ends under an older one doesn't count. */
  cdpAttachEpoch: number;
  cdpAttachInFlight?: Promise<void>;

  guestCssCursor: string;
  listenersAttached: boolean;
  clipNavListenersAttached: boolean;
  dragInterceptListenerAttached: boolean;
  committedMainFrameUrl?: string;
  pendingMainFrameUrl?: string;
  /** Main-frame commits and crashes: presses taken before are stale. */
  clipCommitSeq: number;
  clipNavGen: number;
  /** Until then the tab ignores that it gets the focus, which a hidden one gave back. */
  focusHandBackUntil?: number;

  popupSuppressionCssKey?: string;
  popupSuppressionCssInFlight?: Promise<void>;
  popupCssGeneration: number;
  isolatedGuardSuppressed?: boolean;
  isolatedGuardInFlight?: Promise<void>;
  isolatedGuardFlushPending: boolean;
  /** Null: it was sent once, and what is in effect since a crash isn't known. */
  focusEmulationEnabled?: boolean | null;
  focusEmulationSeq: number;
  dragInterceptionEnabled?: boolean | null;
  dragInterceptionSeq: number;

  visualZoomGen: number;
  visualZoomUnlocked: boolean;
  pinchZoomed: boolean;
  queuedPinch?: PinchGesture;
  pinchInFlight?: Promise<void>;
  hoverInFlight?: Promise<void>;
  queuedHoverMove?: HoverMove;
}

export interface PinchGesture {
  x: number;
  y: number;
  scaleFactor: number;
}

export interface HoverMove {
  x: number;
  y: number;
  modifiers: number;
  /** The pointer has left the tab. */
  oob: boolean;
}

export const newTabRecord = (webContentsId: number): WcvZOrderTabRecord => ({
  webContentsId,
  zOrder: 0,
  userElevationLatch: false,
  pendingLeaveBlur: false,
  overlayActive: false,
  humanPromptOpen: false,
  cdpMouseInFlight: 0,
  cdpAttached: false,
  cdpAttachEpoch: 0,
  guestCssCursor: 'default',
  listenersAttached: false,
  clipNavListenersAttached: false,
  dragInterceptListenerAttached: false,
  clipCommitSeq: 0,
  clipNavGen: 0,
  popupCssGeneration: 0,
  isolatedGuardFlushPending: false,
  focusEmulationSeq: 0,
  dragInterceptionSeq: 0,
  visualZoomGen: 0,
  visualZoomUnlocked: false,
  pinchZoomed: false,
});

/** The size that a tab's page believes to have. */
export interface WcvViewportOverride {
  webContentsId: number;
  callerDesired: Size | null;
  /** Three-layer windows: what the page has without a caller's wish. */
  fallbackDesired: Size | null;
  /** "800x600" while that is in effect. */
  appliedKey?: string;
  /** The view's own size when one was last sent. */
  viewSize?: string;
  /** A size was sent, and whether it is in effect isn't known yet. */
  pipeDirty: boolean;
  inFlight?: Promise<void>;
  syncClearSeq: number;
}
