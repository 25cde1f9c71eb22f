import type { WebContents, WebPreferences } from 'electron';
import { configureWebviewBrowserContents } from '../../guest/configureGuest.ts';
import { guestNetworkController } from '../../guest/network/guestNetworkController.ts';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { configureSessionPromptPreload } from '../../guest/prompts/guestPromptController.ts';
import { waitForWebContentsCanExecuteJs } from '../../guest/scripts/isolatedWorlds.ts';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import { type HubWindow, registerWindowWebContents } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { removeFromWindow } from '../viewTree.ts';
import { isBlankUrl } from './addresses.ts';
import { waitForNextDocument } from './eviction.ts';
import { reportGuest } from './guestEvents.ts';
import { filterRestorableHistory, restoreHistory } from './history.ts';
import { leaveFullscreen } from './htmlFullscreen.ts';
import type { WcvTabSnapshot } from './messages.ts';
import { parkTab } from './parking.ts';
import {
  type WcvAcquireRequest,
  type WcvEvictedTab,
  WcvTabEntry,
  type WcvTabHistory,
  type WcvTabMemory,
} from './tab.ts';
import { lockZoom } from './zoomLock.ts';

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
  safeDialogs: true,
  // Hidden tabs go on working for the agent.
  backgroundThrottling: false,
};

/** That of a tab whose key is new. */
const BLANK_MEMORY: Readonly<WcvTabMemory> = { lastUrl: '', lastTitle: '', everAgentOwned: false };

/** Gives the Hub page the tab of that key: the living one, the evicted one anew, or a new one. */
export async function acquireTab(
  registry: WcvBrowserRegistry,
  parentWindow: HubWindow,
  hubSender: WebContents,
  request: WcvAcquireRequest,
): Promise<WcvTabSnapshot> {
  const { tabKey, partition, initialUrl, title = '' } = request;
  const isValid = typeof tabKey === 'string' && typeof partition === 'string';
  if (!isValid || !tabKey || !VALID_PARTITION_RE.test(partition)) {
    throw new Error(`Invalid WCV tabKey or partition: ${tabKey}`);
  }
  const known = registry.getEntry(tabKey);
  if (known?.partition === partition && !known.guest.isDestroyed()) {
    return takeOver(known, parentWindow, hubSender);
  }
  const evicted = registry.evicted.get(tabKey);
  requireFree(tabKey, evicted, parentWindow, hubSender);
  registry.evicted.delete(tabKey);

  const memory = (known ?? evicted)?.memory ?? BLANK_MEMORY;
  const target = resolveTarget(memory.lastUrl, initialUrl);
  const signInUrl = isExternalOnlyAuthUrl(target) ? target : undefined;
  const tab = createTab(registry, parentWindow, hubSender, request, {
    ...memory,
    lastUrl: signInUrl ? '' : target,
    lastTitle: memory.lastTitle || title,
  });
  known?.dispose('disposed');
  const opened = openFirstPage(tab, signInUrl, evicted?.history);
  await (evicted ? Promise.race([opened, waitForNextDocument(tab)]) : opened);
  registry.evictHiddenIfNeeded();
  if (tab.isLive && tab.pane.clip) await registry.notifyTabAcquired(tab);
  return tab.snapshot;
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
  tab: WcvTabEntry,
  window: HubWindow,
  hubSender: WebContents,
): Promise<WcvTabSnapshot> {
  if (!tab.hubSender.isDestroyed()) requireFree(tab.tabKey, tab, window, hubSender);
  const moves = tab.parentWindow !== window;
  tab.hubSender = hubSender;
  tab.hubSenderId = hubSender.id;
  if (moves) moveToWindow(tab, window);
  tab.lastShownAt = performance.now();
  guestNetworkController.trackGuest(tab.guest, { sender: hubSender });
  if (moves) await tab.registry.notifyTabAcquired(tab);
  return tab.snapshot;
}

/** The tab arrives hidden. */
function moveToWindow(tab: WcvTabEntry, window: HubWindow): void {
  const { tabKey, view, guest, remoteStreamActive, pane: old } = tab;
  const wasSeen = tab.visible || remoteStreamActive;
  tab.reveal.stopTimeout();
  old.forgetRequest(tabKey);
  tab.visible = false;
  guest.setAudioMuted(true);
  if (tab.htmlFullscreen) leaveFullscreen(tab, false);
  removeFromWindow(tab);

  tab.parentWindow = window;
  registerWindowWebContents(window, guest);
  old.layOut();
  if (wasSeen) old.notifyChange('tab-reparented');
  tab.boundsDip = undefined;
  tab.appliedBoundsDip = undefined;
  tab.contentSizeDip = undefined;
  tab.shownInVisibleClip = false;
  if (!tab.pane.clip) view.setVisible(true);
  parkTab(tab);
  if (remoteStreamActive && tab.pane.clip) tab.pane.notifyChange('tab-reparented');
}

/** Where the tab was beats where it was first meant to go. */
function resolveTarget(lastUrl: string, initialUrl: unknown): string {
  if (lastUrl && lastUrl !== 'about:blank') return lastUrl;
  return typeof initialUrl === 'string' ? initialUrl : '';
}

function createTab(
  registry: WcvBrowserRegistry,
  parentWindow: HubWindow,
  hubSender: WebContents,
  request: WcvAcquireRequest,
  memory: WcvTabMemory,
): WcvTabEntry {
  const { tabKey, partition } = request;
  // Fixed for the life of the page.
  const hasPageTools = guestWebMcpController.isEnabled();
  const view = registry.options.createView({
    webPreferences: {
      ...TAB_PREFERENCES,
      // The engine writes the folder so, which must not have two sessions.
      partition: partition.toLowerCase(),
      ...(hasPageTools && { enableBlinkFeatures: 'WebMCP' }),
    },
  });
  guestWebMcpController.noteGuestCreated(view.webContents.id, hasPageTools);
  const tab = new WcvTabEntry(registry, view, request, parentWindow, hubSender, memory);
  registry.entries.set(tabKey, tab);
  registry.byWebContentsId.set(tab.webContentsId, tab);
  setUpGuest(tab);
  reportGuest(tab);
  parkTab(tab);
  return tab;
}

function setUpGuest(tab: WcvTabEntry): void {
  const { guest, registry } = tab;
  const { passkeys, openExternal } = registry.options;
  registerWindowWebContents(tab.parentWindow, guest);
  passkeys?.configureSessionWebAuthn(guest.session);
  configureSessionPromptPreload(guest.session);
  configureWebviewBrowserContents(guest, {
    getTab: () => tab.host,
    getParentWindow: () => tab.parentWindow,
    openExternal,
  });
  guest.setAudioMuted(true);
  lockZoom(guest);
  guest.setIgnoreMenuShortcuts(true);
}

/** Waits for the session's proxy; whoever navigates the tab meanwhile wins over its first page. */
async function openFirstPage(
  tab: WcvTabEntry,
  signInUrl: string | undefined,
  history: WcvTabHistory | undefined,
): Promise<void> {
  const { guest, registry, memory } = tab;
  const plannedUrl = memory.lastUrl;
  const ownNavigations = watchNavigations(guest);
  try {
    await registry.options.configureProxy(guest.session);
  } finally {
    ownNavigations.stop();
  }
  if (!tab.isLive) return;
  const isUnderWay =
    ownNavigations.seen ||
    tab.wasNavigated ||
    guest.isLoading() ||
    !isBlankUrl(guest.getURL()) ||
    (memory.lastUrl !== '' && memory.lastUrl !== plannedUrl);
  if (isUnderWay) {
    tab.reveal.settleIfLoaded();
  } else {
    if (signInUrl) registry.openExternalUrl(signInUrl).catch(() => {});
    const opened = restoreOrLoad(tab, signInUrl ? undefined : history);
    const usable = waitForWebContentsCanExecuteJs(guest);
    // A document whose pictures never come will do: its tab and its network log are wanted now.
    await Promise.race([opened, usable.then(() => (isAmidLoad(guest) ? undefined : opened))]);
  }
  if (tab.isLive) guestNetworkController.trackGuest(guest, { sender: tab.hubSender });
}

const isAmidLoad = (guest: WebContents) => !guest.isDestroyed() && guest.isLoadingMainFrame();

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
    if (isMainFrame && !isBlankUrl(url)) watch.seen = true;
  };
  guest.on('did-start-navigation', note);
  guest.on('will-navigate', note);
  return watch;
}

async function restoreOrLoad(tab: WcvTabEntry, history?: WcvTabHistory): Promise<void> {
  const { guest, memory } = tab;
  const restoration = await restoreHistory(guest, filterRestorableHistory(history));
  if (!tab.isLive || tab.wasNavigated) return;
  const mayLoad = validateWebviewNavigationUrl(memory.lastUrl, TRUSTED_OPENER_ORIGIN).allowed;
  if (restoration !== 'restored' && mayLoad) {
    await guest.loadURL(memory.lastUrl).catch(() => {});
  } else if (restoration === 'not-restored') {
    tab.beganBlank = true;
    await guest.loadURL('about:blank').catch(() => {});
  }
  const hasPage = mayLoad || restoration === 'restored';
  if (hasPage && tab.isLive && !guest.isLoading()) tab.reveal.settle();
}
