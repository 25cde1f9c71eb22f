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
import { markOpenedByOther } from '../../guest/userInControl.ts';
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

/** Names of the sessions in which tabs may keep their browsing data. */
const VALID_PARTITION_RE = /^persist:hub-browser-[a-zA-Z0-9_-]+$/;

const TAB_PREFERENCES: WebPreferences = {
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  // In a sandboxed page this brings no Node: it lets the preload script run in all frames.
  nodeIntegrationInSubFrames: true,
  webviewTag: false,
  navigateOnDragDrop: false,
  focusOnNavigation: false,
  safeDialogs: true,
  // Hidden tabs go on working for the agent.
  backgroundThrottling: false,
};

/** The memory of a tab whose key is new. */
const BLANK_MEMORY: Readonly<WcvTabMemory> = { lastUrl: '', lastTitle: '', everAgentOwned: false };

/** Gives the Hub page the tab with the key: the open one, the evicted one loaded again, or a new one. */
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

/** Throws if the tab belongs to the Hub page of another open window. */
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

/** Gives an open tab to another Hub page, and moves it to that page's window. */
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

/** Moves the tab to another window, where it is hidden at first. */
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

/** The address to open: the tab's last one, else the one that the Hub page asks for. */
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
  // The engine decides this when it creates the page: a later change reaches new tabs only.
  const hasPageTools = guestWebMcpController.isEnabled();
  const view = registry.options.createView({
    webPreferences: {
      ...TAB_PREFERENCES,
      // Electron lowercases the folder's name: two spellings would be two sessions in one folder.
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
  // The page of an evicted tab may be one that the agent has opened.
  if (tab.memory.everAgentOwned) markOpenedByOther(guest);
  guest.setAudioMuted(true);
  lockZoom(guest);
  guest.setIgnoreMenuShortcuts(true);
}

/** Loads the tab's first page once its session has its proxy, unless the tab was navigated meanwhile. */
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
    // A picture may never come. The Hub page gets the tab all the same, and the network log begins.
    await Promise.race([opened, usable.then(() => (isAmidLoad(guest) ? undefined : opened))]);
  }
  if (tab.isLive) guestNetworkController.trackGuest(guest, { sender: tab.hubSender });
}

const isAmidLoad = (guest: WebContents) => !guest.isDestroyed() && guest.isLoadingMainFrame();

/** Notes whether the page navigates by itself. */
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
