import type { WebContents } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabSnapshot } from './messages.ts';
import type { WcvAcquireRequest, WcvTabEntry } from './tab.ts';

/** Gives the Hub page the tab of that key: the living one, the evicted one anew, or a new one. */
export async function acquire(
  _registry: WcvBrowserRegistry,
  _parentWindow: HubWindow,
  _hubSender: WebContents,
  _request: WcvAcquireRequest,
): Promise<WcvTabSnapshot> {
  throw new Error('not yet');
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
