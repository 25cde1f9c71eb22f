/** An open tab, and the record that remains of an evicted one. */
import type { NavigationEntry, Rectangle, Size, WebContents, WebContentsView } from 'electron';
import { deviceChooserController } from '../../guest/devices/deviceChooser.ts';
import type { GuestHostContext } from '../../guest/guestHosts.ts';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { cutForHubPage } from '../../guest/textLimits.ts';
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

export interface WcvAcquireRequest {
  /** The name that the Hub page gives the tab: "builtin-browser:<conversation>:<tab>". */
  tabKey: string;
  partition: string;
  /** The address to open, unless the registry remembers the tab's last one. */
  initialUrl?: string;
  /** The tab's title until its page has one. */
  title?: string;
}

/** The part of a tab's state that outlives its page, as in an eviction. */
export interface WcvTabMemory {
  /** The last address that a new page for the tab should open. */
  lastUrl: string;
  lastTitle: string;
  everAgentOwned: boolean;
}

/**
 * An open tab. Only the registry's modules write it. Others read it in place, and again after each `await`.
 */
export class WcvTabEntry {
  readonly registry: WcvBrowserRegistry;
  readonly tabKey: string;
  readonly partition: string;
  readonly view: WebContentsView;
  /** The tab's page. Kept here since the view loses it when the page is destroyed. */
  readonly guest: WebContents;
  readonly webContentsId: number;
  readonly memory: WcvTabMemory;
  readonly searches: TabSearches;
  readonly reveal: ClipReveal;
  readonly slide: PaneSlide;
  parentWindow: HubWindow;
  /** The Hub page that owns the tab, and its id, which can't be read once the page is destroyed. */
  hubSender: WebContents;
  hubSenderId: number;
  /** When the tab was last shown, by `performance.now()`. */
  lastShownAt: number;

  /** Whether this is the window's one shown tab. */
  visible = false;
  /** The slot that the Hub page last gave the tab, in whole DIP. */
  boundsDip?: Rectangle;
  /** The view's present bounds; undefined when they must be set again. */
  appliedBoundsDip?: Rectangle;
  lastNonZeroSize?: Size;
  /** Three-layer windows: the size at which the tab's page lays out. The slot may crop it. */
  contentSizeDip?: Size;
  htmlFullscreen = false;

  /** An agent keeps the tab, which is therefore never evicted. */
  pinned = false;
  isAgentStepActive = false;
  /** How many agents' steps the Hub page has ended on the tab. */
  endedSteps = 0;
  /** The agent's cursor, which the Hub page draws over the tab. */
  agentCursor: WcvAgentCursorState | null = null;
  remoteStreamActive = false;
  remoteControlActive = false;

  /** The renderer process has gone. The next navigation starts a new one. */
  crashed = false;
  lastLoadError: WcvLoadError | null = null;
  lastHttpResponseCode: number | null = null;
  hasCommittedNonBlankNav = false;
  /** The tab's first page was blank, and has to leave the history when the next one loads. */
  beganBlank = false;
  /** The Hub page, an agent or a viewer has navigated the tab, perhaps before its first page loaded. */
  wasNavigated = false;
  /** Three-layer windows: the tab was shown since it came into the window, or last crashed. */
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

  /** Whether the tab's key still belongs to this page. */
  get isLive(): boolean {
    return this.registry.getEntry(this.tabKey) === this && !this.guest.isDestroyed();
  }

  get pane(): BrowserPane {
    return this.registry.paneOf(this.parentWindow);
  }

  /** Whether the page has neither crashed nor failed to load. */
  get isHealthy(): boolean {
    return !this.crashed && !this.lastLoadError && !this.guest.isDestroyed();
  }

  get hasSlot(): boolean {
    return hasArea(this.boundsDip);
  }

  /** The size for the tab's page; undefined before the tab had a slot. */
  get wantedSize(): Size | undefined {
    return this.contentSizeDip ?? this.boundsDip;
  }

  get isShownInClip(): boolean {
    const { visible, parentWindow, pane } = this;
    return visible && !parentWindow.isDestroyed() && !!pane.clip && pane.shown === this;
  }

  /** Whether the Hub page must be transparent, so that the tab below shows. */
  get hasClipSurface(): boolean {
    return this.htmlFullscreen || this.slide.isOn || this.hasSlot;
  }

  /** A remote viewer watches the tab, which must go on painting while it is hidden. */
  get isWatched(): boolean {
    return this.remoteStreamActive && this.isHealthy;
  }

  /** Whether the tab has the keyboard focus. `isFocused` alone may be true in a window behind, too. */
  get hasKeyboard(): boolean {
    const { guest, visible, pane } = this;
    return pane.isFocused && (guest.isDestroyed() ? visible : guest.isFocused());
  }

  /** The context by which the rules for guests judge the tab's page. */
  get host(): GuestHostContext {
    const { hubSender: hostSender, tabKey, visible, isAgentStepActive, remoteControlActive } = this;
    return { hostSender, tabKey, visible, isAgentStepActive, remoteControlActive };
  }

  /** The tab's address, or its last one if the page is gone or has failed to load. */
  get address(): string {
    const { guest, lastLoadError, memory } = this;
    const url = guest.isDestroyed() || lastLoadError ? '' : guest.getURL();
    return isWorthReturningTo(url) ? url : memory.lastUrl;
  }

  /** The tab's present state, or its last one if the page is gone. */
  get snapshot(): WcvTabSnapshot {
    const guest = this.guest.isDestroyed() ? undefined : this.guest;
    return {
      tabKey: this.tabKey,
      webContentsId: this.webContentsId,
      url: cutForHubPage(this.address),
      title: cutForHubPage(guest?.getTitle() || this.memory.lastTitle),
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

  /** To be called before a navigation that isn't the page's own. It replaces the tab's first page. */
  noteNavigation(url: string): void {
    this.searches.reset();
    this.wasNavigated = true;
    if (isBlankUrl(url)) return;
    this.memory.lastUrl = url;
    this.reveal.awaitDocument();
  }

  /** Sends an event to the Hub page that owns the tab. Details override the tab's present state. */
  sendEvent(type: WcvGuestEventType, details: object = {}): void {
    if (this.#isDisposed || this.hubSender.isDestroyed()) return;
    const event: WcvGuestEvent = { type, ...this.snapshot, ...details };
    event.url = cutForHubPage(event.url);
    event.title = cutForHubPage(event.title);
    this.hubSender.send(WCV_GUEST_EVENT_CHANNEL, event);
  }

  /** Ends the tab, and closes its page if that is still there. */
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

/** The last failed load of the tab's main frame. */
export interface WcvLoadError {
  errorCode: number;
  errorDescription: string;
  validatedURL: string;
}

/** The record of a tab that was closed to save memory. */
export interface WcvEvictedTab {
  memory: WcvTabMemory;
  partition: string;
  hubSenderId: number;
  parentWindow: HubWindow;
  history?: WcvTabHistory;
}

export interface WcvTabHistory {
  entries: NavigationEntry[];
  /** Index of the current page's entry. */
  index: number;
}

/** Three-layer windows: further details of a tab's slot. Sizes are in DIP. */
export interface WcvBoundsOptions {
  contentWidth?: number;
  contentHeight?: number;
  isTransitioning?: boolean;
}
