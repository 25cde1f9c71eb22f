/** What happens in a tab's page, and what the Hub page hears of it. */
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvGuestEventType, WcvTabSnapshot } from './messages.ts';
import type { WcvTabEntry } from './tab.ts';

export function toSnapshot(_registry: WcvBrowserRegistry, _entry: WcvTabEntry): WcvTabSnapshot {
  throw new Error('not yet');
}

export function emitGuestStateEvent(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
  _type: WcvGuestEventType,
): void {}

export function attachGuestListeners(_registry: WcvBrowserRegistry, _entry: WcvTabEntry): void {}

/** Somebody else is about to navigate the tab. */
export function noteExternalNavigation(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _url: string,
): void {}

export function noteExternalNavigationSettled(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _succeeded: boolean,
): void {}
