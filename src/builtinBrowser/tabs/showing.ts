import type { Rectangle, WebContents } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabSnapshot } from './messages.ts';
import type { WcvBoundsOptions, WcvTabEntry } from './tab.ts';

export function getVisibleEntryForWindow(
  registry: WcvBrowserRegistry,
  window: HubWindow,
): WcvTabEntry | undefined {
  const shown = registry
    .getEntriesForWindow(window)
    .filter(({ visible, guest }) => visible && !guest.isDestroyed());
  const requested = registry.activeRequestedTabByWindow.get(window);
  return shown.find(({ tabKey }) => tabKey === requested) ?? shown[0];
}

/** Whether the window's shown tab takes any room. */
export function windowHasClipArea(registry: WcvBrowserRegistry, window: HubWindow): boolean {
  const { width = 0, height = 0 } = registry.getVisibleEntryForWindow(window)?.boundsDip ?? {};
  return width > 0 && height > 0;
}

export function show(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _slot: Rectangle,
  _window: HubWindow,
  _options?: WcvBoundsOptions,
): WcvTabSnapshot | null {
  return null;
}

export function hide(_registry: WcvBrowserRegistry, _tabKey: string): void {}

/** Forgets what the window's page wanted to see, and hides what it sees. */
export function cancelWindowShowRequests(_registry: WcvBrowserRegistry, _window: HubWindow) {}

export async function rehydrateEvictedAndShow(
  _registry: WcvBrowserRegistry,
  _window: HubWindow,
  _hubSender: WebContents,
  _tabKey: string,
  _slot: Rectangle,
  _options?: WcvBoundsOptions,
): Promise<WcvTabSnapshot | null> {
  return null;
}

/** Puts a hidden tab where it goes on painting unseen. */
export function parkHiddenView(_registry: WcvBrowserRegistry, _entry: WcvTabEntry): void {}

/** Puts a hidden tab above others that would cover its picture. */
export function prepareHiddenCapture(_registry: WcvBrowserRegistry, _tabKey: string): void {}

export function setUserMuted(_registry: WcvBrowserRegistry, _tabKey: string, _muted: boolean) {}

export function isUserMuted(registry: WcvBrowserRegistry, tabKey: string): boolean {
  return registry.userMutedTabs.has(tabKey);
}
