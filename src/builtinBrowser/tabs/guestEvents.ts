/** Follows the events of a tab's page, and passes them on to the Hub page. */
import type { WebContents, WebContentsDidStartNavigationEventParams } from 'electron';
import { cutForHubPage } from '../../guest/textLimits.ts';
import { ERR_ABORTED } from '../../util/netErrors.ts';
import { atMostPerSecond } from '../../util/rateLimits.ts';
import { isBlankUrl, isErrorPage, isWorthReturningTo } from './addresses.ts';
import { MAX_WCV_SELECTION_LENGTH, normalizeWcvConsoleMessageEvent } from './console.ts';
import { enterFullscreen, leaveFullscreen } from './htmlFullscreen.ts';
import type { WcvGuestEventType } from './messages.ts';
import { parkTab } from './parking.ts';
import type { WcvTabEntry } from './tab.ts';

const ERR_HTTP_RESPONSE_CODE_FAILURE = -379;

/** Titles, icons and console messages a second that a tab's page can send to the Hub page. */
const MAX_EVENTS_PER_SECOND = 100;
const MAX_ICONS = 8;
/** Characters of an icon's address. A `data:` address holds the whole icon. */
const MAX_ICON_URL_CHARS = 32_768;

/** Members of the context menu's parameters whose text the page chooses. */
const PAGE_TEXTS = ['selectionText', 'linkText', 'titleText', 'altText'] as const;

/** Keeps pages from declaring regions by which the user would drag the window. */
const NO_DRAG_USER_CSS = `*, *::before, *::after {
  -webkit-app-region: no-drag !important;
  app-region: no-drag !important;
}`;

/**
 * Call it once for a tab, as a second set of listeners would send the events twice. Handlers that
 * also change the tab's state do so before they send, so the new state is in place when the event
 * goes out.
 */
export function reportGuest(tab: WcvTabEntry): void {
  const { guest } = tab;
  const send = (type: WcvGuestEventType, details?: object) => tab.sendEvent(type, details);

  guest.on('will-navigate', (details) => {
    if (details.isMainFrame) send('will-navigate', navigation(details));
  });
  guest.on('did-start-navigation', (details) => {
    // A frame inside the page doesn't replace the tab's document, so its navigation must not clear
    // the tab's faults or hide the tab.
    if (!details.isMainFrame) return;
    beginNavigation(tab, details);
    send('did-start-navigation', navigation(details));
  });
  guest.on('did-redirect-navigation', (details) => {
    if (!details.isMainFrame) return;
    send('did-redirect-navigation', { ...navigation(details), isRedirect: true });
  });
  guest.on('dom-ready', () => {
    // Inserted CSS goes away with its document, so it is inserted again for each new one, here and
    // in `commit`.
    forbidDragHandles(guest);
    send('dom-ready');
  });
  guest.on('did-start-loading', () => send('did-start-loading'));
  guest.on('did-stop-loading', () => {
    tab.reveal.settleIfLoaded();
    send('did-stop-loading');
  });
  guest.on('did-navigate', (_event, url, httpResponseCode, httpStatusText) => {
    commit(tab, url, httpResponseCode);
    send('did-navigate', { url, httpResponseCode, httpStatusText });
  });
  guest.on('did-navigate-in-page', (_event, url, isMainFrame) => {
    if (!isMainFrame || !url) return;
    // A move within the document causes no `did-navigate`, so `commit` doesn't run and the address
    // is noted here.
    tab.memory.lastUrl = url;
    send('did-navigate-in-page', { url });
  });
  const sendTitle = sendLatest(tab, 'page-title-updated');
  guest.on('page-title-updated', (_event, title) => {
    tab.memory.lastTitle = title;
    sendTitle({ title });
  });
  const sendIcons = sendLatest(tab, 'page-favicon-updated');
  guest.on('page-favicon-updated', (_event, icons) => {
    // Filtering comes first, so that icons with long addresses don't use up the eight places.
    const favicons = icons.filter(({ length }) => length <= MAX_ICON_URL_CHARS).slice(0, MAX_ICONS);
    sendIcons({ favicons });
  });
  // The frame is a live object of the main process, not data to send. The rest is a copy, so
  // cutting its texts leaves the event's own parameters alone.
  guest.on('context-menu', (_event, { frame: _frame, ...params }) => {
    for (const name of PAGE_TEXTS) params[name] = params[name].slice(0, MAX_WCV_SELECTION_LENGTH);
    send('context-menu', { params });
  });
  guest.on('found-in-page', (_event, found) => {
    const result = tab.searches.resultOf(found);
    if (result) send('found-in-page', { result });
  });
  const maySendLine = atMostPerSecond(MAX_EVENTS_PER_SECOND);
  guest.on('console-message', (details) => {
    const message = normalizeWcvConsoleMessageEvent(details);
    // Only messages that pass the filter count towards the limit. Unlike titles, those above it
    // are dropped, not sent later.
    if (message && maySendLine()) send('console-message', message);
  });
  guest.on('did-fail-load', (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    // Chromium also reports a load as aborted when a newer navigation cancels it, so that isn't
    // treated as a failure.
    if (!isMainFrame || errorCode === ERR_ABORTED) return;
    const failure = { errorCode, errorDescription, validatedURL: cutForHubPage(validatedURL) };
    // Takes the whole address, since the one cut for the Hub page might no longer lead to the same
    // page.
    if (isWorthReturningTo(validatedURL)) tab.memory.lastUrl = validatedURL;
    // An error status such as 404 comes with a page, which is shown like any other.
    if (errorCode !== ERR_HTTP_RESPONSE_CODE_FAILURE) {
      tab.lastLoadError = failure;
      tab.reveal.fail('guest-load-failed');
    }
    send('did-fail-load', failure);
  });
  guest.on('render-process-gone', (_event, { reason }) => {
    noteCrash(tab);
    send('render-process-gone', { reason: reason || 'crashed' });
  });
  guest.on('enter-html-full-screen', () => enterFullscreen(tab));
  guest.on('leave-html-full-screen', () => leaveFullscreen(tab, false));
  guest.once('destroyed', () => {
    // The Hub page may still want to see a tab that was evicted.
    if (tab.registry.getEntry(tab.tabKey) === tab) tab.pane.forgetRequest(tab.tabKey);
    tab.dispose('guest-destroyed');
  });
}

/** Sends events of one type. When they come too fast, the last one is sent a second later. */
function sendLatest(tab: WcvTabEntry, type: WcvGuestEventType): (details: object) => void {
  // Made outside the returned function, so that the count lasts from one event to the next.
  const maySend = atMostPerSecond(MAX_EVENTS_PER_SECOND);
  let late: NodeJS.Timeout | undefined;
  return (details) => {
    // A newer event cancels the one held back. If titles 101 to 150 are refused and no more
    // follow, only the 150th is sent, a second after it came.
    clearTimeout(late);
    if (maySend()) tab.sendEvent(type, details);
    else late = setTimeout(() => tab.sendEvent(type, details), 1000).unref();
  };
}

type NavigationDetails = Pick<
  WebContentsDidStartNavigationEventParams,
  'url' | 'isSameDocument' | 'isMainFrame'
>;

/**
 * `isMainFrame` can be fixed, as the callers have already left out other frames.
 */
const navigation = ({ url, isSameDocument }: NavigationDetails) => ({
  url,
  isInPlace: isSameDocument,
  isSameDocument,
  isRedirect: false,
  isMainFrame: true,
});

/**
 * Forgets the faults of the previous document. An error page is skipped, or its own start would
 * wipe the failure that it stands for.
 */
function beginNavigation(tab: WcvTabEntry, { url, isSameDocument }: NavigationDetails): void {
  if (isSameDocument || !url || isErrorPage(url)) return;
  tab.crashed = false;
  tab.lastLoadError = null;
  tab.lastHttpResponseCode = null;
  // A blank page ends old faults but isn't awaited: it neither marks a hidden tab as unready nor
  // restarts the timeout.
  if (isBlankUrl(url)) return;
  tab.reveal.awaitDocument();
}

function commit(tab: WcvTabEntry, url: string, httpResponseCode: number): void {
  const { guest } = tab;
  // Without tokens, late results of a search in the previous document are dropped by `resultOf`.
  tab.searches.reset();
  // An error page leaves the recorded failure and the address to return to as they are.
  if (!isErrorPage(url)) {
    const hadFault = tab.crashed || tab.lastLoadError !== null;
    tab.crashed = false;
    tab.lastLoadError = null;
    // Electron passes -1 for navigations without HTTP, such as to a `data:` address; that becomes
    // null.
    tab.lastHttpResponseCode = httpResponseCode > 0 ? httpResponseCode : null;
    tab.hasCommittedNonBlankNav = !isBlankUrl(url);
    if (isWorthReturningTo(url)) {
      tab.memory.lastUrl = url;
      // Clears the history once, at the first address worth returning to. With the flag left on,
      // each later commit would erase the entries that the user can go back to.
      if (tab.beganBlank) guest.navigationHistory.clear();
      tab.beganBlank = false;
    }
    // `startTimeout` does nothing for an unhealthy tab, so the faults have to be cleared before
    // this.
    if (hadFault) tab.reveal.startTimeout();
    recoverStream(tab);
  }
  // Fullscreen belonged to the document that has just been replaced.
  if (tab.htmlFullscreen) leaveFullscreen(tab, false);
  forbidDragHandles(guest);
}

/** Lets a hidden tab that a remote viewer watches paint again, after a crash or a failed load. */
function recoverStream(tab: WcvTabEntry): void {
  const { pane, visible, isWatched } = tab;
  if (visible || !isWatched || pane.window.isDestroyed()) return;
  if (!pane.clip) return parkTab(tab);
  pane.layOut();
  if (!pane.shown) pane.notifyChange('remote-stream-recovered');
}

function noteCrash(tab: WcvTabEntry): void {
  // The streaming flag is read first because it is cleared below, yet still decides what follows.
  const { pane, visible, remoteStreamActive: wasStreamed } = tab;
  const reason = 'guest-render-process-gone';
  tab.searches.reset();
  tab.agentCursor = null;
  tab.remoteStreamActive = false;
  tab.remoteControlActive = false;
  tab.crashed = true;
  tab.shownInVisibleClip = false;
  // `fail` would find the streaming flag already off, so it is told separately that someone was
  // watching; otherwise a hidden tab would cause no refresh.
  tab.reveal.fail(reason, wasStreamed);
  // Without a clip `fail` returns before any refresh, so a streamed tab is parked and the change
  // announced here.
  if (pane.clip || !wasStreamed || pane.window.isDestroyed()) return;
  if (!visible) parkTab(tab);
  pane.notifyChange(reason);
}

/**
 * Important rules of user origin outrank even the page's own important ones.
 */
function forbidDragHandles(guest: WebContents): void {
  guest.insertCSS(NO_DRAG_USER_CSS, { cssOrigin: 'user' }).catch(() => {});
}
