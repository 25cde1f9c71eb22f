/** What happens in a tab's page, and what the Hub page hears of it. */
import type { WebContents, WebContentsDidStartNavigationEventParams } from 'electron';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { getHubClipView, getHubWebContents } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { removeFromWindow } from '../viewTree.ts';
import { isErrorPage, isNowhere, isWorthReturningTo } from './addresses.ts';
import { normalizeWcvConsoleMessageEvent } from './console.ts';
import {
  WCV_GUEST_EVENT_CHANNEL,
  type WcvGuestEvent,
  type WcvGuestEventType,
  type WcvTabSnapshot,
} from './messages.ts';
import type { WcvTabEntry } from './tab.ts';

const ERR_ABORTED = -3;
const ERR_HTTP_RESPONSE_CODE_FAILURE = -379;

/** No page may declare a part of the window a handle to drag it by. */
const NO_DRAG_USER_CSS = `*, *::before, *::after {
  -webkit-app-region: no-drag !important;
  app-region: no-drag !important;
}`;

/** The tab as it is now, or as it last was if its page is gone. */
export function toSnapshot(_registry: WcvBrowserRegistry, entry: WcvTabEntry): WcvTabSnapshot {
  const guest = entry.guest.isDestroyed() ? undefined : entry.guest;
  const url = guest && !entry.lastLoadError ? guest.getURL() : '';
  return {
    tabKey: entry.tabKey,
    webContentsId: entry.webContentsId,
    url: isWorthReturningTo(url) ? url : entry.lastUrl,
    title: guest?.getTitle() || entry.lastTitle,
    canGoBack: guest?.navigationHistory.canGoBack() ?? false,
    canGoForward: guest?.navigationHistory.canGoForward() ?? false,
    isLoading: guest?.isLoading() ?? false,
    visible: entry.visible,
    pinned: entry.pinned,
    crashed: entry.crashed,
    remoteStreamActive: entry.remoteStreamActive,
    remoteControlActive: entry.remoteControlActive,
    lastHttpResponseCode: entry.lastHttpResponseCode,
    lastLoadError: entry.lastLoadError,
  };
}

/** Tells the tab's owner. What the event itself says of the tab beats the snapshot. */
export function emitGuestStateEvent(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  type: WcvGuestEventType,
  details: object = {},
): void {
  if (entry.hubSender.isDestroyed()) return;
  const event: WcvGuestEvent = { type, ...registry.toSnapshot(entry), ...details };
  entry.hubSender.send(WCV_GUEST_EVENT_CHANNEL, event);
}

export function attachGuestListeners(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { guest } = entry;
  const tell = (type: WcvGuestEventType, details?: object) =>
    registry.emitGuestStateEvent(entry, type, details);

  guest.on('will-navigate', (details) => {
    if (details.isMainFrame) tell('will-navigate', navigation(details));
  });
  guest.on('did-start-navigation', (details) => {
    if (!details.isMainFrame) return;
    beginNavigation(registry, entry, details);
    tell('did-start-navigation', navigation(details));
  });
  guest.on('did-redirect-navigation', (details) => {
    if (!details.isMainFrame) return;
    tell('did-redirect-navigation', { ...navigation(details), isRedirect: true });
  });
  guest.on('dom-ready', () => {
    keepUnzoomed(guest);
    forbidDragHandles(guest);
    tell('dom-ready');
  });
  guest.on('did-start-loading', () => tell('did-start-loading'));
  guest.on('did-stop-loading', () => {
    if (!guest.isLoading() && registry.hasRevealableClipDoc(entry, guest.getURL())) {
      registry.markClipEntryRevealReady(entry, 'load-settled');
    }
    tell('did-stop-loading');
  });
  guest.on('did-finish-load', () => keepUnzoomed(guest));
  guest.on('did-navigate', (_event, url, httpResponseCode, httpStatusText) => {
    commit(registry, entry, url, httpResponseCode);
    tell('did-navigate', { url, httpResponseCode, httpStatusText });
  });
  guest.on('did-navigate-in-page', (_event, url, isMainFrame) => {
    if (!isMainFrame || !url) return;
    entry.lastUrl = url;
    tell('did-navigate-in-page', { url });
  });
  guest.on('page-title-updated', (_event, title) => {
    entry.lastTitle = title;
    tell('page-title-updated', { title });
  });
  guest.on('page-favicon-updated', (_event, favicons) =>
    tell('page-favicon-updated', { favicons }),
  );
  guest.on('context-menu', (_event, { frame: _frame, ...params }) => {
    tell('context-menu', { params });
  });
  guest.on('found-in-page', (_event, found) => {
    const result = registry.resolveFindResult(entry, found);
    if (result) tell('found-in-page', { result });
  });
  guest.on('console-message', (details) => {
    const message = normalizeWcvConsoleMessageEvent(details);
    if (message) tell('console-message', message);
  });
  guest.on('did-fail-load', (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    if (!isMainFrame || errorCode === ERR_ABORTED) return;
    const failure = { errorCode, errorDescription, validatedURL };
    if (isWorthReturningTo(validatedURL)) entry.lastUrl = validatedURL;
    // The page of a server that answers with an error is a page all the same.
    if (errorCode !== ERR_HTTP_RESPONSE_CODE_FAILURE) {
      entry.lastLoadError = failure;
      registry.hideClipEntryOnFault(entry, 'guest-load-failed');
    }
    tell('did-fail-load', failure);
  });
  guest.on('render-process-gone', (_event, { reason }) => {
    noteCrash(registry, entry);
    tell('render-process-gone', { reason: reason || 'crashed' });
  });
  guest.on('zoom-changed', (event) => {
    event.preventDefault();
    guest.setZoomLevel(0);
  });
  registry.attachFullscreenListeners(entry);
  guest.once('destroyed', () => forgetGuest(registry, entry));
}

type NavigationDetails = Pick<
  WebContentsDidStartNavigationEventParams,
  'url' | 'isSameDocument' | 'isMainFrame'
>;

const navigation = ({ url, isSameDocument }: NavigationDetails) => ({
  url,
  isInPlace: isSameDocument,
  isSameDocument,
  isRedirect: false,
  isMainFrame: true,
});

function beginNavigation(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  { url, isSameDocument }: NavigationDetails,
): void {
  if (isSameDocument || !url || isErrorPage(url)) return;
  entry.crashed = false;
  entry.lastLoadError = null;
  entry.lastHttpResponseCode = null;
  if (isNowhere(url)) return;
  if (!registry.isClipEntryRevealed(entry) && entry.guest.isLoading())
    entry.clipRevealReady = false;
  registry.armClipRevealTimerIfNeeded(entry, true);
}

function commit(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  url: string,
  httpResponseCode: number,
): void {
  const { guest } = entry;
  registry.clearFindTokens(entry);
  if (!isErrorPage(url)) {
    const hadFault = entry.crashed || entry.lastLoadError !== null;
    entry.crashed = false;
    entry.lastLoadError = null;
    entry.lastHttpResponseCode = httpResponseCode > 0 ? httpResponseCode : null;
    entry.hasCommittedNonBlankNav = !isNowhere(url);
    if (isWorthReturningTo(url)) {
      entry.lastUrl = url;
      if (registry.bootstrappedBlankEntries.delete(entry)) guest.navigationHistory.clear();
    }
    if (hadFault) registry.armClipRevealTimerIfNeeded(entry);
    recoverStream(registry, entry);
  }
  if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, false);
  keepUnzoomed(guest);
  guest.setVisualZoomLevelLimits(1, 1).catch(() => {});
  forbidDragHandles(guest);
}

/** A hidden tab that a remote viewer watches has a picture again. */
function recoverStream(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { parentWindow } = entry;
  if (entry.visible || !registry.isStreamKeepaliveEntry(entry) || parentWindow.isDestroyed())
    return;
  if (!getHubClipView(parentWindow)) return registry.parkHiddenView(entry);
  registry.syncWindowClipAndEntryBounds(parentWindow);
  if (!registry.getVisibleEntryForWindow(parentWindow)) {
    registry.notifyClipVisibilityChanged(parentWindow, 'remote-stream-recovered');
  }
}

function noteCrash(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { parentWindow } = entry;
  const reason = 'guest-render-process-gone';
  const wasStreamed = entry.remoteStreamActive;
  registry.clearFindTokens(entry);
  entry.remoteStreamActive = false;
  entry.remoteControlActive = false;
  entry.crashed = true;
  entry.shownInVisibleClip = false;
  registry.hideClipEntryOnFault(entry, reason, wasStreamed);
  if (getHubClipView(parentWindow) || !wasStreamed || parentWindow.isDestroyed()) return;
  if (!entry.visible) registry.parkHiddenView(entry);
  registry.notifyClipVisibilityChanged(parentWindow, reason);
}

/** The page is gone for good, whoever ended it. */
function forgetGuest(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { tabKey, webContentsId, parentWindow } = entry;
  const wasVisible = entry.visible;
  const wasSeen = wasVisible || entry.remoteStreamActive;
  const isCurrent = registry.entries.get(tabKey) === entry;
  registry.clearFindTokens(entry);
  registry.clearClipRevealTimer(entry);
  registry.clearSlotTransitionTimer(entry);
  entry.remoteStreamActive = false;
  entry.remoteControlActive = false;
  guestWebMcpController.noteGuestDisposed(webContentsId);
  registry.byWebContentsId.delete(webContentsId);
  if (isCurrent) {
    registry.entries.delete(tabKey);
    entry.visible = false;
    const { activeRequestedTabByWindow } = registry;
    if (activeRequestedTabByWindow.get(parentWindow) === tabKey) {
      activeRequestedTabByWindow.delete(parentWindow);
    }
    if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, false);
  }
  removeFromWindow(entry);
  if (parentWindow.isDestroyed()) return;
  // It may have had the keyboard, which nobody else would get.
  if (isCurrent && wasVisible && parentWindow.isFocused()) getHubWebContents(parentWindow)?.focus();
  registry.syncWindowClipAndEntryBounds(parentWindow);
  if (isCurrent && wasSeen) registry.notifyClipVisibilityChanged(parentWindow, 'guest-destroyed');
}

/** The Hub page's zoom is the only one: a tab would misplace what is laid over it. */
function keepUnzoomed(guest: WebContents): void {
  if (guest.getZoomLevel() !== 0) guest.setZoomLevel(0);
}

function forbidDragHandles(guest: WebContents): void {
  guest.insertCSS(NO_DRAG_USER_CSS, { cssOrigin: 'user' }).catch(() => {});
}

/** Somebody else is about to navigate the tab, and wins over what it was set up to load. */
export function noteExternalNavigation(
  registry: WcvBrowserRegistry,
  tabKey: string,
  url: string,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry) return;
  registry.clearFindTokens(entry);
  registry.externallyNavigatedEntries.add(entry);
  if (isNowhere(url)) return;
  entry.lastUrl = url;
  if (!getHubClipView(entry.parentWindow) || registry.isClipEntryRevealed(entry)) return;
  entry.clipRevealReady = false;
  registry.armClipRevealTimerIfNeeded(entry, true);
}

export function noteExternalNavigationSettled(
  registry: WcvBrowserRegistry,
  tabKey: string,
  succeeded: boolean,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry || entry.guest.isDestroyed() || entry.guest.isLoading()) return;
  if (succeeded || registry.hasRevealableClipDoc(entry, entry.guest.getURL())) {
    registry.markClipEntryRevealReady(entry, 'load-settled');
  }
}
