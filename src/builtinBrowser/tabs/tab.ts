/** A living tab, and what is known of one that isn't. */
import type { NavigationEntry, Rectangle, Size, WebContents, WebContentsView } from 'electron';
import { deviceChooserController } from '../../guest/devices/deviceChooser.ts';
import type { GuestHostContext } from '../../guest/hostContext.ts';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { toldText } from '../../guest/toldText.ts';
import { getHubWebContents, type HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvAgentCursorState } from '../remoteControl.ts';
import { removeFromWindow } from '../viewTree.ts';
import { isBlankUrl, isWorthReturningTo } from './addresses.ts';
import type { BrowserPane } from './browserPane.ts';
import { ClipReveal } from './clipReveal.ts';
import { hasArea } from './contentSize.ts';
import { TabSearches } from './find.ts';
import { leaveFullscreen } from './htmlFullscreen.ts';
import {
  WCV_GUEST_EVENT_CHANNEL,
  type WcvGuestEvent,
  type WcvGuestEventType,
  type WcvTabSnapshot,
} from './messages.ts';
import { PaneSlide } from './paneSlide.ts';

export { DEFAULT_HIDDEN_WCV_BOUNDS } from './contentSize.ts';

export interface WcvAcquireRequest {
  /** Chosen by the Hub page: "builtin-browser:<conversation>:<tab>". */
  tabKey: string;
  partition: string;
  /** Opened unless the registry remembers where the tab was. */
  initialUrl?: string;
  /** Reported until the page has a title of its own. */
  title?: string;
}

/** What a tab keeps when its page is closed, or made anew. */
export interface WcvTabMemory {
  /** The last address worth returning to. */
  lastUrl: string;
  lastTitle: string;
  everAgentOwned: boolean;
}

/** Only the registry and its modules write a tab; others read it in place, and again after each wait. */
export class WcvTabEntry {
  readonly registry: WcvBrowserRegistry;
  readonly tabKey: string;
  readonly partition: string;
  readonly view: WebContentsView;
  /** The tab's page. The view itself no longer knows it when it is gone. */
  readonly guest: WebContents;
  readonly webContentsId: number;
  readonly memory: WcvTabMemory;
  readonly searches: TabSearches;
  readonly reveal: ClipReveal;
  readonly slide: PaneSlide;
  parentWindow: HubWindow;
  /** The Hub page that owns the tab, and its id, which can't be read from a page that is gone. */
  hubSender: WebContents;
  hubSenderId: number;
  /** By the clock of `performance.now`, which never goes back. */
  lastShownAt: number;

  /** The window's one shown tab. */
  visible = false;
  /** The place that the page last gave the tab, in whole DIP. */
  boundsDip?: Rectangle;
  /** What the view has now; absent when it must be sized again. */
  appliedBoundsDip?: Rectangle;
  lastNonZeroSize?: Size;
  /** Three-layer windows: the size that the tab lays out at, which its place may crop. */
  contentSizeDip?: Size;
  htmlFullscreen = false;

  /** An agent keeps the tab: it is never evicted. */
  pinned = false;
  isAgentStepActive = false;
  /** How often the Hub page has ended an agent's step on this page. */
  endedSteps = 0;
  /** As the Hub page draws it over the tab. */
  agentCursor: WcvAgentCursorState | null = null;
  remoteStreamActive = false;
  remoteControlActive = false;

  /** The renderer went away; the next navigation brings it back. */
  crashed = false;
  lastLoadError: WcvLoadError | null = null;
  lastHttpResponseCode: number | null = null;
  hasCommittedNonBlankNav = false;
  /** Its first page was blank, which must not stay in its history. */
  beganBlank = false;
  /** Somebody navigated it, perhaps while it was being set up. */
  wasNavigated = false;
  /** Shown in a visible clip since it came into the window or crashed. */
  shownInVisibleClip = false;

  #isDisposed = false;

  constructor(
    registry: WcvBrowserRegistry,
    view: WebContentsView,
    { tabKey, partition }: WcvAcquireRequest,
    parentWindow: HubWindow,
    hubSender: WebContents,
    memory: WcvTabMemory,
  ) {
    this.registry = registry;
    this.tabKey = tabKey;
    this.partition = partition;
    this.view = view;
    this.guest = view.webContents;
    this.webContentsId = this.guest.id;
    this.parentWindow = parentWindow;
    this.hubSender = hubSender;
    this.hubSenderId = hubSender.id;
    this.lastShownAt = performance.now();
    this.memory = memory;
    this.searches = new TabSearches(this);
    this.reveal = new ClipReveal(this);
    this.slide = new PaneSlide(this);
  }

  /** The key still names this page. */
  get isLive(): boolean {
    return this.registry.getEntry(this.tabKey) === this && !this.guest.isDestroyed();
  }

  get pane(): BrowserPane {
    return this.registry.paneOf(this.parentWindow);
  }

  /** The page has something to show. */
  get isHealthy(): boolean {
    return !this.crashed && !this.lastLoadError && !this.guest.isDestroyed();
  }

  get hasSlot(): boolean {
    return hasArea(this.boundsDip);
  }

  /** What its page lays out at, unless it never had a place. */
  get wantedSize(): Size | undefined {
    return this.contentSizeDip ?? this.boundsDip;
  }

  get isShownInClip(): boolean {
    const { visible, parentWindow, pane } = this;
    return visible && !parentWindow.isDestroyed() && !!pane.clip && pane.shown === this;
  }

  /** Whether the Hub page must be see-through for the tab. */
  get hasClipSurface(): boolean {
    return this.htmlFullscreen || this.slide.isOn || this.hasSlot;
  }

  /** A remote viewer sees the tab, so it must go on painting while it is hidden. */
  get isWatched(): boolean {
    return this.remoteStreamActive && this.isHealthy;
  }

  /** The user types into the tab. A page in a window behind may count as focused as well. */
  get hasKeyboard(): boolean {
    const { guest, visible, pane } = this;
    return pane.isFocused && (guest.isDestroyed() ? visible : guest.isFocused());
  }

  /** What all rules for the tab's page ask. */
  get host(): GuestHostContext {
    const { hubSender: hostSender, tabKey, visible, isAgentStepActive, remoteControlActive } = this;
    return { hostSender, tabKey, visible, isAgentStepActive, remoteControlActive };
  }

  /** Where the tab is, or was when it last had a page. */
  get address(): string {
    const { guest, lastLoadError, memory } = this;
    const url = guest.isDestroyed() || lastLoadError ? '' : guest.getURL();
    return isWorthReturningTo(url) ? url : memory.lastUrl;
  }

  /** The tab as it is now, or as it last was if its page is gone. */
  get snapshot(): WcvTabSnapshot {
    const guest = this.guest.isDestroyed() ? undefined : this.guest;
    return {
      tabKey: this.tabKey,
      webContentsId: this.webContentsId,
      url: toldText(this.address),
      title: toldText(guest?.getTitle() || this.memory.lastTitle),
      canGoBack: guest?.navigationHistory.canGoBack() ?? false,
      canGoForward: guest?.navigationHistory.canGoForward() ?? false,
      isLoading: guest?.isLoading() ?? false,
      visible: this.visible,
      pinned: this.pinned,
      crashed: this.crashed,
      remoteStreamActive: this.remoteStreamActive,
      remoteControlActive: this.remoteControlActive,
      lastHttpResponseCode: this.lastHttpResponseCode,
      lastLoadError: this.lastLoadError,
    };
  }

  /** Somebody else is about to navigate the tab, and wins over what it was set up to load. */
  noteNavigation(url: string): void {
    this.searches.reset();
    this.wasNavigated = true;
    if (isBlankUrl(url)) return;
    this.memory.lastUrl = url;
    this.reveal.awaitDocument();
  }

  /** Tells the tab's owner. What the event itself says of the tab beats the snapshot. */
  sendEvent(type: WcvGuestEventType, details: object = {}): void {
    if (this.#isDisposed || this.hubSender.isDestroyed()) return;
    const event: WcvGuestEvent = { type, ...this.snapshot, ...details };
    event.url = toldText(event.url);
    event.title = toldText(event.title);
    this.hubSender.send(WCV_GUEST_EVENT_CHANNEL, event);
  }

  /** Closes the page, unless it has gone by itself. */
  dispose(reason: string): void {
    const { registry, tabKey, webContentsId, guest, parentWindow, pane, visible } = this;
    const { hasKeyboard } = this;
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    const wasSeen = visible || this.remoteStreamActive;
    this.searches.reset();
    this.reveal.reset();
    this.slide.set(false);
    this.remoteStreamActive = false;
    this.remoteControlActive = false;
    if (pane.clip) this.visible = false;
    leaveFullscreen(this, false);
    this.visible = false;

    guestPromptController.cancelForGuest(webContentsId);
    dismissNativeGuestPopups(guest);
    registry.options.dialogController.disposeGuest(guest);
    removeFromWindow(this);
    if (registry.getEntry(tabKey) === this) registry.entries.delete(tabKey);
    registry.byWebContentsId.delete(webContentsId);
    guestWebMcpController.noteGuestDisposed(webContentsId);
    if (!guest.isDestroyed()) guest.close();
    deviceChooserController.cancelForGuest(webContentsId);
    if (hasKeyboard) getHubWebContents(parentWindow)?.focus();
    pane.layOut();
    if (wasSeen) pane.notifyChange(reason);
  }
}

/** The last failure of the main frame. */
export interface WcvLoadError {
  errorCode: number;
  errorDescription: string;
  validatedURL: string;
}

/** What remains of a tab whose page was closed to save memory. */
export interface WcvEvictedTab {
  memory: WcvTabMemory;
  partition: string;
  hubSenderId: number;
  parentWindow: HubWindow;
  history?: WcvTabHistory;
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
