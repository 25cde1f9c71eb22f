/** What the registry keeps of each tab. */
import type { NavigationEntry, Rectangle, Size, WebContents, WebContentsView } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';

/** Size of a tab that never had a place in its window. */
export const DEFAULT_HIDDEN_WCV_BOUNDS: Readonly<Rectangle> = {
  ...{ x: 0, y: 0 },
  ...{ width: 1280, height: 800 },
};

export interface WcvAcquireRequest {
  /** Chosen by the Hub page: "builtin-browser:<conversation>:<tab>". */
  tabKey: string;
  partition: string;
  /** Opened unless the registry remembers where the tab was. */
  initialUrl?: string;
  /** Reported until the page has a title of its own. */
  title?: string;
}

/** A living tab. Only the registry writes it; others read it in place, and again after each wait. */
export interface WcvTabEntry extends WcvAcquireRequest {
  readonly view: WebContentsView;
  /** The tab's page. The view itself no longer knows it when it is gone. */
  readonly guest: WebContents;
  readonly webContentsId: number;
  parentWindow: HubWindow;
  /** The Hub page that owns the tab, and its id, which can't be read from a page that is gone. */
  hubSender: WebContents;
  hubSenderId: number;
  lastShownAt: number;
  /** The last address worth returning to. */
  lastUrl: string;
  lastTitle: string;

  /** The window's one shown tab. */
  visible: boolean;
  /** The place that the page last gave the tab, in whole DIP. */
  boundsDip?: Rectangle;
  /** What the view has now; absent when it must be sized again. */
  appliedBoundsDip?: Rectangle;
  lastNonZeroSize?: Size;
  htmlFullscreen: boolean;

  /** An agent keeps the tab: it is never evicted. */
  pinned: boolean;
  isAgentStepActive: boolean;
  everAgentOwned: boolean;
  remoteStreamActive: boolean;
  remoteControlActive: boolean;

  /** The renderer went away; the next navigation brings it back. */
  crashed: boolean;
  lastLoadError: WcvLoadError | null;
  lastHttpResponseCode: number | null;
  hasCommittedNonBlankNav: boolean;

  /** Three-layer windows: the document may be shown. */
  clipRevealReady: boolean;
  clipRevealTimer?: NodeJS.Timeout;
  /** The page moves its browser pane right now. */
  isSlotTransitioning: boolean;
  slotTransitionTimer?: NodeJS.Timeout;
  /** The size that the tab lays out at, which its place may crop. */
  contentSizeDip?: Size;
  /** Shown in a visible clip since it came into the window or crashed. */
  shownInVisibleClip: boolean;
}

/** The last failure of the main frame. */
export interface WcvLoadError {
  errorCode: number;
  errorDescription: string;
  validatedURL: string;
}

/** What remains of a tab whose page was closed to save memory. */
export interface WcvEvictedTab {
  url: string;
  title: string;
  partition: string;
  hubSenderId: number;
  parentWindow: HubWindow;
  history?: WcvTabHistory;
  everAgentOwned: boolean;
}

export interface WcvTabHistory {
  entries: NavigationEntry[];
  /** Position of the active entry. */
  index: number;
}

/** Three-layer windows: more about a tab's place, in DIP. */
export interface WcvBoundsOptions {
  contentWidth?: number;
  contentHeight?: number;
  isTransitioning?: boolean;
}
