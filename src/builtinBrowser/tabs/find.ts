/** Searches in a tab's page. The Hub page names each with a token of its own. */
import type { FindInPageOptions, Result } from 'electron';
import { isGuestAgentControlled } from '../../guest/agentControl.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvFindResult } from './messages.ts';
import type { WcvTabEntry } from './tab.ts';

const MAX_TRACKED_FIND_TOKENS_PER_TAB = 64;

export type WcvStopFindAction = 'clearSelection' | 'keepSelection' | 'activateSelection';

export function find(
  registry: WcvBrowserRegistry,
  tabKey: string,
  text: string,
  { forward, findNext, matchCase }: Required<FindInPageOptions>,
  token: number,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry || entry.crashed || entry.guest.isDestroyed() || isAgentsTab(entry)) return;
  const { findTokensByEntry, inFlightFindTokenByEntry } = registry;
  if (!findTokensByEntry.has(entry)) findTokensByEntry.set(entry, new Map());
  inFlightFindTokenByEntry.set(entry, token);
  let requestId: number;
  let isStillWanted = false;
  try {
    requestId = entry.guest.findInPage(text, { forward, findNext, matchCase });
    isStillWanted = inFlightFindTokenByEntry.get(entry) === token;
  } finally {
    inFlightFindTokenByEntry.delete(entry);
  }
  const tokens = findTokensByEntry.get(entry);
  if (!isStillWanted || !tokens) return;
  const [oldest] = tokens.keys();
  if (!tokens.has(requestId) && tokens.size >= MAX_TRACKED_FIND_TOKENS_PER_TAB) {
    tokens.delete(oldest!);
  }
  tokens.set(requestId, token);
}

/** Highlights may not get into an agent's pictures. */
const isAgentsTab = ({ isAgentStepActive, webContentsId }: WcvTabEntry) =>
  isAgentStepActive || isGuestAgentControlled(webContentsId);

/** What the engine found, under the token of the search. Nothing if nobody waits for it. */
export function resolveFindResult(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  { requestId, activeMatchOrdinal, matches, finalUpdate }: Result,
): WcvFindResult | undefined {
  if (isAgentsTab(entry)) return undefined;
  const token =
    registry.findTokensByEntry.get(entry)?.get(requestId) ??
    registry.inFlightFindTokenByEntry.get(entry);
  if (token === undefined) return undefined;
  return {
    requestId: token,
    activeMatchOrdinal: activeMatchOrdinal || 0,
    matches: matches || 0,
    finalUpdate,
  };
}

/** Works whoever drives the tab, so that an agent's step can clear the highlights. */
export function stopFind(
  registry: WcvBrowserRegistry,
  tabKey: string,
  action: WcvStopFindAction,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry) return;
  registry.clearFindTokens(entry);
  if (!entry.crashed && !entry.guest.isDestroyed()) entry.guest.stopFindInPage(action);
}

/** Whether the tab ran a search since its last stop, navigation or crash. */
export function hasActiveFind(registry: WcvBrowserRegistry, tabKey: string): boolean {
  const entry = registry.entries.get(tabKey);
  return entry !== undefined && registry.findTokensByEntry.has(entry);
}

export function clearFindTokens(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  registry.findTokensByEntry.delete(entry);
  registry.inFlightFindTokenByEntry.delete(entry);
}
