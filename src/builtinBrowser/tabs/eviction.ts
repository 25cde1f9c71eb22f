/** Eviction: hidden tabs are closed when there are too many, and created again when they are needed. */
import type { Rectangle, WebContents } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { captureHistory } from './history.ts';
import type { WcvTabSnapshot } from './messages.ts';
import type { WcvBoundsOptions, WcvEvictedTab, WcvTabEntry } from './tab.ts';

/** Timeout for the next document of a tab: a site may accept the request and never answer. */
const DOCUMENT_LIMIT_MS = 5000;

/** Closes idle hidden tabs, those shown longest ago first, until count and memory are in bounds. */
export function evictIdleTabs(registry: WcvBrowserRegistry): void {
  const { maxHiddenTabs, minHiddenTabs, memoryBudgetBytes } = registry.options;
  const idle = [...registry.entries.values()]
    .filter((tab) => isIdle(registry, tab))
    .sort((a, b) => a.lastShownAt - b.lastShownAt);
  if (idle.length === 0) return;
  const sizeOf = measureTabs(registry);
  const floor = Math.min(minHiddenTabs, maxHiddenTabs);
  let total = idle.reduce((sum, tab) => sum + sizeOf(tab), 0);
  for (const [index, tab] of idle.entries()) {
    const count = idle.length - index;
    const isOverBudget = count > floor && total > memoryBudgetBytes;
    if (count <= maxHiddenTabs && !isOverBudget) return;
    total -= sizeOf(tab);
    evict(registry, tab);
  }
}

const isIdle = ({ operationPins }: WcvBrowserRegistry, tab: WcvTabEntry): boolean =>
  !tab.visible &&
  !tab.pinned &&
  !tab.isAgentStepActive &&
  !tab.remoteStreamActive &&
  !tab.remoteControlActive &&
  !operationPins.has(tab.tabKey);

/** Measures all tabs, also those in use: they may share a process with idle ones. */
function measureTabs(registry: WcvBrowserRegistry): (tab: WcvTabEntry) => number {
  const guests = [...registry.entries.values()]
    .filter(({ guest }) => !guest.isDestroyed())
    .map(({ guest, webContentsId }) => ({ webContentsId, pid: guest.getOSProcessId() }));
  const bytes = registry.computeGuestMemoryBytes(guests);
  return ({ webContentsId }) =>
    bytes.get(webContentsId) ?? registry.options.fallbackGuestMemoryBytes;
}

function evict({ evicted, rehydrating }: WcvBrowserRegistry, tab: WcvTabEntry): void {
  const { tabKey, partition, hubSenderId, parentWindow, memory, address, snapshot } = tab;
  evicted.set(tabKey, {
    memory: { ...memory, lastUrl: address, lastTitle: snapshot.title },
    partition,
    hubSenderId,
    parentWindow,
    history: captureHistory(tab.guest),
  });
  rehydrating.delete(tabKey);
  tab.dispose('disposed');
}

/** Creates an evicted tab again, hidden. Calls that come meanwhile share the result. */
export async function restoreEvictedTab(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  hubSender: WebContents,
  tabKey: string,
): Promise<WcvTabSnapshot | null> {
  const { rehydrating, evicted } = registry;
  const underWay = rehydrating.get(tabKey);
  if (underWay) return underWay;
  const closed = evicted.get(tabKey);
  if (closed?.hubSenderId !== hubSender.id) return null;
  const { partition } = closed;
  const back = registry.acquire(window, hubSender, { tabKey, partition });
  rehydrating.set(tabKey, back);
  try {
    return await back;
  } finally {
    if (rehydrating.get(tabKey) === back) rehydrating.delete(tabKey);
  }
}

/** Resolves when the tab has its next document, or its load has failed or timed out. Never rejects. */
export function waitForNextDocument(tab: WcvTabEntry): Promise<WcvTabSnapshot> {
  const { guest } = tab;
  return new Promise((resolve) => {
    const settle = () => {
      clearTimeout(timer);
      guest.off('did-navigate', settle);
      guest.off('did-fail-load', settle);
      resolve(tab.snapshot);
    };
    guest.on('did-navigate', settle);
    guest.on('did-fail-load', settle);
    const timer = setTimeout(settle, DOCUMENT_LIMIT_MS).unref();
  });
}

/** Makes an evicted tab open the address when it is created again. False without such a tab. */
export function redirectEvictedTab(evicted: WcvEvictedTab | undefined, url: string): boolean {
  if (!evicted) return false;
  const { entries = [], index = -1 } = evicted.history ?? {};
  evicted.memory.lastUrl = url;
  evicted.history = {
    entries: [...entries.slice(0, index + 1), { url, title: '' }],
    index: index + 1,
  };
  return true;
}

/** Creates an evicted tab again and shows it, unless the Hub page has asked for another one meanwhile. */
export async function restoreAndShowEvictedTab(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  hubSender: WebContents,
  tabKey: string,
  slot: Rectangle,
  options?: WcvBoundsOptions,
): Promise<WcvTabSnapshot | null> {
  if (!registry.hasEvicted(tabKey, hubSender.id)) return null;
  const pane = registry.paneOf(window);
  const { resetEpoch } = pane;
  pane.requestedKey = tabKey;
  pane.hideShown();

  const snapshot = await registry.rehydrateEvicted(window, hubSender, tabKey);
  const tab = registry.getEntry(tabKey);
  if (!snapshot || tab?.webContentsId !== snapshot.webContentsId) return null;
  if (window.isDestroyed() || hubSender.isDestroyed()) {
    registry.dispose(tabKey);
    return null;
  }
  const isWanted = pane.requestedKey === tabKey;
  if (isWanted && pane.resetEpoch === resetEpoch) {
    const [place, more] = newestPlace(tab) ?? [slot, options];
    return registry.show(tabKey, place, window, more);
  }
  // A newer request for the same tab shows it itself.
  if (isWanted) pane.layOut();
  else registry.hide(tabKey);
  return null;
}

/** The slot that the Hub page has given the tab meanwhile; undefined if it has given none. */
function newestPlace(tab: WcvTabEntry): [Rectangle, WcvBoundsOptions] | undefined {
  const { boundsDip, contentSizeDip, slide } = tab;
  if (!boundsDip) return undefined;
  const { width: contentWidth, height: contentHeight } = contentSizeDip ?? boundsDip;
  return [boundsDip, { contentWidth, contentHeight, isTransitioning: slide.isOn }];
}
