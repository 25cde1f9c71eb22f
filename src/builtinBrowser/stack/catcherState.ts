/** What the controller keeps of the page that catches a three-layer window's input. */

import type { Protocol } from 'devtools-protocol';
import type { Point, Rectangle } from 'electron';

export interface WcvCatcherState {
  /** What was begun under an older one is void. */
  catcherEpoch: number;
  /** The last request id that was given out. */
  probeSeq: number;
  /** Older answers say nothing new. */
  latestAppliedProbeId: number;
  pendingProbes: Map<number, WcvCatcherProbe>;

  presses: Map<number, WcvCatcherPress>;
  /** Operations of the press chain that wait or run, and the chain's end. */
  pendingPressOps: number;
  chainGen: number;
  pointerChain: Promise<void>;

  /** Where the catcher is while it is shown, and over which tab. */
  slotBoundsDip?: Rectangle;
  visibleTabKey?: string;
  visibleWebContentsId?: number;

  lastKnownIsHole: boolean;
  lastCursorDip?: Point;
  needsRecoveryProbe: boolean;
  recoveryProbe?: { requestId: number; epoch: number; pt: Point };
  hoverProbeId?: number;
  queuedHoverDip?: Point;
  deferredHover?: { x: number; y: number; modifiers: number };
  deferredLeave: boolean;
  externalDrag?: WcvExternalDrag;
}

/** A question to the Hub page: is there nothing over the tab at this point? */
export interface WcvCatcherProbe {
  isDown: boolean;
  onSettle(isHole: boolean | undefined, fromHubPage: boolean): void;
}

export type DragButton = 'left' | 'middle' | 'right';

/** A tab as it is at one moment: after another commit, what was begun on it is stale. */
export interface TabRef {
  tabKey: string;
  webContentsId: number;
  commitSeq: number;
}

export const isSameTab = (a: TabRef, b: TabRef): boolean =>
  a.tabKey === b.tabKey && a.webContentsId === b.webContentsId && a.commitSeq === b.commitSeq;

/** A mouse button that went down over a tab. */
export interface WcvCatcherPress extends TabRef {
  epoch: number;
  button: DragButton;
  originPt: Point;
  lastPt: Point;
  lastModifiers: number;
  accepted: boolean;
  upQueued: boolean;
  /** The press was meant for the Hub page and is repeated there. */
  hubReplay?: { originDip: Point; lastDip: Point; skip?: Set<number> };
  /** The page began to drag something with this press. */
  interceptedDrag?: { data: Protocol.Input.DragData; entered: boolean };
}

/** Something from outside is being dragged over the tab. */
export interface WcvExternalDrag extends TabRef {
  lastPt: Point;
  modifiers: number;
  placeholderData: Protocol.Input.DragData;
}

export const newCatcherState = (): WcvCatcherState => ({
  catcherEpoch: 0,
  probeSeq: 0,
  latestAppliedProbeId: 0,
  pendingProbes: new Map(),
  presses: new Map(),
  pendingPressOps: 0,
  chainGen: 0,
  pointerChain: Promise.resolve(),
  lastKnownIsHole: false,
  needsRecoveryProbe: false,
  deferredLeave: false,
});

/** Halves go up, and there is no negative zero. */
export const toDip = (value: number): number => Math.round(value) || 0;

/** The catcher lies exactly over the tab, so its points are the tab's; the window's are further on. */
export const toWindowDip = (origin: Point, { x, y }: Point): Point => ({
  x: origin.x + toDip(x),
  y: origin.y + toDip(y),
});
