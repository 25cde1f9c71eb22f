import type { FindInPageOptions } from 'electron';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabEntry } from './tab.ts';

export type WcvStopFindAction = 'clearSelection' | 'keepSelection' | 'activateSelection';

export function find(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _text: string,
  _options: Required<FindInPageOptions>,
  _token: number,
): void {}

export function stopFind(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _action: WcvStopFindAction,
): void {}

/** Whether the tab ran a search since its last stop, navigation or crash. */
export function hasActiveFind(registry: WcvBrowserRegistry, tabKey: string): boolean {
  const entry = registry.entries.get(tabKey);
  return entry !== undefined && registry.findTokensByEntry.has(entry);
}

export function clearFindTokens(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  registry.findTokensByEntry.delete(entry);
  registry.inFlightFindTokenByEntry.delete(entry);
}
