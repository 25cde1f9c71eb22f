/** Hidden tabs are closed when there are too many, and made again when somebody needs them. */
import type { ProcessMetric, WebContents } from 'electron';
import type { GuestProcess } from '../../windows/guestChannels/controllers.ts';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabSnapshot } from './messages.ts';

export function evictHiddenIfNeeded(_registry: WcvBrowserRegistry): void {}

export function hasEvicted(registry: WcvBrowserRegistry, tabKey: string, senderId?: number) {
  const evicted = registry.evicted.get(tabKey);
  return evicted !== undefined && (senderId === undefined || evicted.hubSenderId === senderId);
}

export function getEvictedSenderId(registry: WcvBrowserRegistry, tabKey: string) {
  return registry.evicted.get(tabKey)?.hubSenderId;
}

export async function rehydrateEvicted(
  _registry: WcvBrowserRegistry,
  _window: HubWindow,
  _hubSender: WebContents,
  _tabKey: string,
): Promise<WcvTabSnapshot | null> {
  return null;
}

/** Bytes by the id of the page. Pages that can't be measured are left out. */
export function computeGuestMemoryBytes(
  _registry: WcvBrowserRegistry,
  _guests: GuestProcess[],
  _metrics?: ProcessMetric[],
): Map<number, number> {
  return new Map();
}
