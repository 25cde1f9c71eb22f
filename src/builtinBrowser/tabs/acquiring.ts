import type { WebContents, WebPreferences } from 'electron';
import { configureWebviewBrowserContents } from '../../guest/configureGuest.ts';
import { guestNetworkController } from '../../guest/network/guestNetworkController.ts';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { configureSessionPromptPreload } from '../../guest/prompts/guestPromptController.ts';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import {
  getHubClipView,
  type HubWindow,
  registerWindowWebContents,
} from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { removeFromWindow } from '../viewTree.ts';
import { isNowhere } from './addresses.ts';
import { filterRestorableHistory, restoreHistory } from './history.ts';
import type { WcvTabSnapshot } from './messages.ts';
import type { WcvAcquireRequest, WcvEvictedTab, WcvTabEntry, WcvTabHistory } from './tab.ts';

/** Browsing data of tabs, kept on disk. */
const VALID_PARTITION_RE = /^persist:hub-browser-[a-zA-Z0-9_-]+$/;

const TAB_PREFERENCES: WebPreferences = {
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  // In a sandbox this brings no Node, but the frame scripts that all frames need.
  nodeIntegrationInSubFrames: true,
  webviewTag: false,
  navigateOnDragDrop: false,
  focusOnNavigation: false,
  // Hidden tabs go on working for the agent.
  backgroundThrottling: false,
};

/** Gives the Hub page the tab of that key: the living one, the evicted one anew, or a new one. */
export async function acquire(
  registry: WcvBrowserRegistry,
  parentWindow: HubWindow,
  hubSender: WebContents,
  request: WcvAcquireRequest,
): Promise<WcvTabSnapshot> {
  const { tabKey, partition } = request;
  const isValid = typeof tabKey === 'string' && typeof partition === 'string';
  if (!isValid || !tabKey || !VALID_PARTITION_RE.test(partition)) {
    throw new Error(`Invalid WCV tabKey or partition: ${tabKey}`);
  }
  const known = registry.entries.get(tabKey);
  if (known?.partition === partition && !known.guest.isDestroyed()) {
    return takeOver(registry, known, parentWindow, hubSender);
  }
  const evicted = registry.evicted.get(tabKey);
  requireFree(tabKey, evicted, parentWindow, hubSender);

  const remembered = known
    ? { url: known.lastUrl, title: known.lastTitle, everAgentOwned: known.everAgentOwned }
    : evicted;
  if (known) registry.dispose(tabKey, false);
  registry.evicted.delete(tabKey);

  const target = resolveTarget(remembered?.url, request.initialUrl);
  const signInUrl = isExternalOnlyAuthUrl(target) ? target : undefined;
  const entry = createTab(registry, parentWindow, hubSender, request, {
    lastUrl: signInUrl ? '' : target,
    lastTitle: remembered?.title || request.title || '',
    everAgentOwned: remembered?.everAgentOwned ?? false,
  });
  await openFirstPage(registry, entry, signInUrl, evicted?.history);
  registry.evictHiddenIfNeeded();
  if (isCurrent(registry, entry) && getHubClipView(entry.parentWindow)) {
    await registry.notifyTabAcquired(entry);
  }
  return registry.toSnapshot(entry);
}

/** Another page may have the tab if it lies in its own window, or in one that has closed. */
function requireFree(
  tabKey: string,
  tab: Pick<WcvEvictedTab, 'hubSenderId' | 'parentWindow'> | undefined,
  window: HubWindow,
  hubSender: WebContents,
): void {
  if (!tab || tab.hubSenderId === hubSender.id) return;
  if (tab.parentWindow === window || tab.parentWindow.isDestroyed()) return;
  throw new Error(`Tab ${tabKey} is already owned by another Hub window`);
}

/** The tab stays as it is; only its owner, and perhaps its window, are others now. */
async function takeOver(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  window: HubWindow,
  hubSender: WebContents,
): Promise<WcvTabSnapshot> {
  if (!entry.hubSender.isDestroyed()) requireFree(entry.tabKey, entry, window, hubSender);
  const moves = entry.parentWindow !== window;
  entry.hubSender = hubSender;
  entry.hubSenderId = hubSender.id;
  if (moves) moveToWindow(registry, entry, window);
  entry.lastShownAt = registry.now();
  guestNetworkController.trackGuest(entry.guest, { sender: hubSender });
  if (moves) await registry.notifyTabAcquired(entry);
  return registry.toSnapshot(entry);
}

/** The tab arrives hidden. */
function moveToWindow(registry: WcvBrowserRegistry, entry: WcvTabEntry, window: HubWindow): void {
  const { tabKey, view, guest, remoteStreamActive, parentWindow: oldWindow } = entry;
  const wasSeen = entry.visible || remoteStreamActive;
  const wasClipped = getHubClipView(oldWindow) !== undefined;
  const isClipped = getHubClipView(window) !== undefined;
  registry.clearClipRevealTimer(entry);
  if (registry.activeRequestedTabByWindow.get(oldWindow) === tabKey) {
    registry.activeRequestedTabByWindow.delete(oldWindow);
  }
  entry.visible = false;
  if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, false);
  removeFromWindow(entry);

  entry.parentWindow = window;
  registerWindowWebContents(window, guest);
  registry.ensureWindowMonitored(window);
  if (!oldWindow.isDestroyed()) {
    registry.syncWindowClipAndEntryBounds(oldWindow);
    if (wasSeen) registry.notifyClipVisibilityChanged(oldWindow, 'tab-reparented');
  }
  entry.boundsDip = undefined;
  entry.appliedBoundsDip = undefined;
  entry.contentSizeDip = undefined;
  entry.shownInVisibleClip = false;
  if (wasClipped && !isClipped) view.setVisible(true);
  if (isClipped && !wasClipped) {
    entry.clipRevealReady =
      registry.canHoldClipTarget(entry) &&
      !guest.isLoading() &&
      registry.hasRevealableClipDoc(entry, entry.lastUrl);
  }
  registry.parkHiddenView(entry);
  if (remoteStreamActive && isClipped) {
    registry.notifyClipVisibilityChanged(window, 'tab-reparented');
  }
}

/** Where the tab was beats where it was first meant to go. */
function resolveTarget(lastUrl: string | undefined, initialUrl: unknown): string {
  if (lastUrl && lastUrl !== 'about:blank') return lastUrl;
  return typeof initialUrl === 'string' ? initialUrl : '';
}

function createTab(
  registry: WcvBrowserRegistry,
  parentWindow: HubWindow,
  hubSender: WebContents,
  { tabKey, partition, initialUrl, title }: WcvAcquireRequest,
  remembered: Pick<WcvTabEntry, 'lastUrl' | 'lastTitle' | 'everAgentOwned'>,
): WcvTabEntry {
  // Fixed for the life of the page.
  const hasPageTools = guestWebMcpController.isEnabled();
  const view = registry.options.createView({
    webPreferences: {
      ...TAB_PREFERENCES,
      partition,
      ...(hasPageTools && { enableBlinkFeatures: 'WebMCP' }),
    },
  });
  const guest = view.webContents;
  guestWebMcpController.noteGuestCreated(guest.id, hasPageTools);
  const entry: WcvTabEntry = {
    ...{ tabKey, partition, initialUrl, title },
    ...{ view, guest, webContentsId: guest.id },
    ...{ parentWindow, hubSender, hubSenderId: hubSender.id },
    lastShownAt: registry.now(),
    ...remembered,
    visible: false,
    htmlFullscreen: false,
    pinned: false,
    isAgentStepActive: false,
    remoteStreamActive: false,
    remoteControlActive: false,
    crashed: false,
    lastLoadError: null,
    lastHttpResponseCode: null,
    hasCommittedNonBlankNav: false,
    clipRevealReady: false,
    isSlotTransitioning: false,
    shownInVisibleClip: false,
  };
  registry.entries.set(tabKey, entry);
  registry.byWebContentsId.set(guest.id, entry);
  setUpGuest(registry, entry);
  registry.attachGuestListeners(entry);
  registry.ensureWindowMonitored(parentWindow);
  registry.parkHiddenView(entry);
  return entry;
}

function setUpGuest(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { guest } = entry;
  const { passkeys, now } = registry.options;
  registerWindowWebContents(entry.parentWindow, guest);
  passkeys?.configureSessionWebAuthn(guest.session);
  configureSessionPromptPreload(guest.session);
  passkeys?.attachWebviewWebAuthnUserActivationTracking(guest);
  configureWebviewBrowserContents(guest, {
    allowWebContentsView: true,
    getHostWebContents: () => entry.hubSender,
    getParentWindow: () => entry.parentWindow,
    openExternal: (url) => registry.openExternalUrl(url),
    now,
    isAgentControlled: () => entry.isAgentStepActive,
  });
  guest.setAudioMuted(true);
  guest.setZoomLevel(0);
  guest.setVisualZoomLevelLimits(1, 1).catch(() => {});
  guest.setIgnoreMenuShortcuts(true);
}

const isCurrent = (registry: WcvBrowserRegistry, entry: WcvTabEntry) =>
  registry.entries.get(entry.tabKey) === entry && !entry.guest.isDestroyed();

/** Waits for the session's proxy; whoever navigates the tab meanwhile wins over its first page. */
async function openFirstPage(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  signInUrl: string | undefined,
  history: WcvTabHistory | undefined,
): Promise<void> {
  const { guest, lastUrl: plannedUrl } = entry;
  const ownNavigations = watchNavigations(guest);
  try {
    await registry.options.configureProxy(guest.session);
  } finally {
    ownNavigations.stop();
  }
  if (!isCurrent(registry, entry)) return;
  const isUnderWay =
    ownNavigations.seen ||
    registry.externallyNavigatedEntries.has(entry) ||
    guest.isLoading() ||
    !isNowhere(guest.getURL()) ||
    (entry.lastUrl !== '' && entry.lastUrl !== plannedUrl);
  if (!isUnderWay) {
    if (signInUrl) registry.openExternalUrl(signInUrl).catch(() => {});
    await restoreOrLoad(registry, entry, signInUrl ? undefined : history);
  } else if (!guest.isLoading() && registry.hasRevealableClipDoc(entry, guest.getURL())) {
    registry.markClipEntryRevealReady(entry, 'load-settled');
  }
  if (isCurrent(registry, entry)) {
    guestNetworkController.trackGuest(guest, { sender: entry.hubSender });
  }
}

/** Notes whether the page goes anywhere by itself. */
function watchNavigations(guest: WebContents) {
  const watch = {
    seen: false,
    stop() {
      guest.off('did-start-navigation', note);
      guest.off('will-navigate', note);
    },
  };
  const note = ({ url, isMainFrame }: { url: string; isMainFrame: boolean }) => {
    if (isMainFrame && !isNowhere(url)) watch.seen = true;
  };
  guest.on('did-start-navigation', note);
  guest.on('will-navigate', note);
  return watch;
}

async function restoreOrLoad(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  history: WcvTabHistory | undefined,
): Promise<void> {
  const { guest } = entry;
  const restoration = await restoreHistory(guest, filterRestorableHistory(history));
  if (!isCurrent(registry, entry) || registry.externallyNavigatedEntries.has(entry)) return;
  const mayLoad = validateWebviewNavigationUrl(entry.lastUrl, TRUSTED_OPENER_ORIGIN).allowed;
  if (restoration !== 'restored' && mayLoad) {
    await guest.loadURL(entry.lastUrl).catch(() => {});
  } else if (restoration === 'not-restored') {
    registry.bootstrappedBlankEntries.add(entry);
    await guest.loadURL('about:blank').catch(() => {});
  }
  const hasPage = mayLoad || restoration === 'restored';
  if (hasPage && isCurrent(registry, entry) && !guest.isLoading()) {
    registry.markClipEntryRevealReady(entry, 'load-settled');
  }
}

/** Listeners are waited for, one after the other, before the page gets its tab. */
export function onTabAcquired(
  registry: WcvBrowserRegistry,
  listener: (entry: WcvTabEntry) => unknown,
): () => void {
  registry.tabAcquiredListeners.add(listener);
  return () => registry.tabAcquiredListeners.delete(listener);
}

export async function notifyTabAcquired(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
): Promise<void> {
  for (const listener of [...registry.tabAcquiredListeners]) {
    try {
      await listener(entry);
    } catch {}
  }
}
