/** Hidden tabs are closed when there are too many, and made again when somebody needs them. */
import type { ProcessMetric, WebContents } from 'electron';
import type { GuestProcess } from '../../guest/channels/controllers.ts';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { computeGuestMemoryBytesByWebContentsId } from './guestMemory.ts';
import { captureHistory } from './history.ts';
import type { WcvTabSnapshot } from './messages.ts';
import type { WcvTabEntry } from './tab.ts';

/** Closes idle hidden tabs, those shown longest ago first, until count and memory are in bounds. */
export function evictHiddenIfNeeded(registry: WcvBrowserRegistry): void {
  const { maxHiddenTabs, minHiddenTabs, memoryBudgetBytes } = registry.options;
  const idle = [...registry.entries.values()]
    .filter((entry) => isIdle(registry, entry))
    .sort((a, b) => a.lastShownAt - b.lastShownAt);
  if (idle.length === 0) return;
  const sizeOf = measureTabs(registry);
  const floor = Math.min(minHiddenTabs, maxHiddenTabs);
  let total = idle.reduce((sum, entry) => sum + sizeOf(entry), 0);
  for (const [index, entry] of idle.entries()) {
    const count = idle.length - index;
    const isOverBudget = count > floor && total > memoryBudgetBytes;
    if (count <= maxHiddenTabs && !isOverBudget) return;
    total -= sizeOf(entry);
    evict(registry, entry);
  }
}

const isIdle = ({ operationPins }: WcvBrowserRegistry, entry: WcvTabEntry): boolean =>
  !entry.visible &&
  !entry.pinned &&
  !entry.isAgentStepActive &&
  !entry.remoteStreamActive &&
  !entry.remoteControlActive &&
  !operationPins.has(entry.tabKey);

/** All living pages are measured, since busy ones may share a process with idle ones. */
function measureTabs(registry: WcvBrowserRegistry): (entry: WcvTabEntry) => number {
  const guests = [...registry.entries.values()]
    .filter(({ guest }) => !guest.isDestroyed())
    .map(({ guest, webContentsId }) => ({ webContentsId, pid: processOf(guest) }));
  const bytes = registry.computeGuestMemoryBytes(guests);
  return ({ webContentsId }) =>
    bytes.get(webContentsId) ?? registry.options.fallbackGuestMemoryBytes;
}

function processOf(guest: WebContents): number | undefined {
  try {
    return guest.getOSProcessId();
  } catch {
    return undefined;
  }
}

function evict(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { tabKey, partition, hubSenderId, parentWindow, everAgentOwned, guest } = entry;
  const { url, title } = registry.toSnapshot(entry);
  const history = captureHistory(guest);
  registry.evicted.set(tabKey, {
    ...{ url, title, partition, hubSenderId, parentWindow, everAgentOwned },
    ...(history && { history }),
  });
  registry.dispose(tabKey, false);
}

export function hasEvicted(registry: WcvBrowserRegistry, tabKey: string, senderId?: number) {
  const evicted = registry.evicted.get(tabKey);
  return evicted !== undefined && (senderId === undefined || evicted.hubSenderId === senderId);
}

export function getEvictedSenderId(registry: WcvBrowserRegistry, tabKey: string) {
  return registry.evicted.get(tabKey)?.hubSenderId;
}

/** Makes an evicted tab anew, hidden. Whoever asks meanwhile gets the same one. */
export async function rehydrateEvicted(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  hubSender: WebContents,
  tabKey: string,
): Promise<WcvTabSnapshot | null> {
  const { rehydrating } = registry;
  const underWay = rehydrating.get(tabKey);
  if (underWay) return underWay;
  const evicted = registry.evicted.get(tabKey);
  if (evicted?.hubSenderId !== hubSender.id) return null;
  const { partition, url, title } = evicted;
  const request = { tabKey, partition, initialUrl: url, title };
  const tab = registry.acquire(window, hubSender, request);
  rehydrating.set(tabKey, tab);
  try {
    return await tab;
  } finally {
    if (rehydrating.get(tabKey) === tab) rehydrating.delete(tabKey);
  }
}

export function computeGuestMemoryBytes(
  registry: WcvBrowserRegistry,
  guests: GuestProcess[],
  metrics: ProcessMetric[] = readMetrics(registry),
): Map<number, number> {
  return computeGuestMemoryBytesByWebContentsId(guests, metrics);
}

function readMetrics({ options }: WcvBrowserRegistry): ProcessMetric[] {
  try {
    return options.getAppMetrics();
  } catch {
    return [];
  }
}
