import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';

/** Ends the tab. What is kept of an evicted one goes too, unless the tab is to come back. */
export function dispose(_registry: WcvBrowserRegistry, _tabKey: string, _clearEvicted = true) {}

/** Ends all tabs of a window that has closed. */
export function disposeForWindow(_registry: WcvBrowserRegistry, _win: HubWindow): void {}
