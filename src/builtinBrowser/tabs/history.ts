/** The pages behind and ahead of a tab, which an evicted one gets back. */
import type { WebContents } from 'electron';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import type { WcvTabHistory } from './tab.ts';

const ERR_CACHE_MISS = -10;

export type HistoryRestoration =
  | 'restored'
  /** The pages are back, but the current one must be loaded anew: the engine has no copy of it. */
  | 'cache-miss'
  | 'not-restored';

export function captureHistory(guest: WebContents): WcvTabHistory | undefined {
  try {
    const entries = guest.navigationHistory.getAllEntries();
    const index = guest.navigationHistory.getActiveIndex();
    return index >= 0 && index < entries.length ? { entries, index } : undefined;
  } catch {
    return undefined;
  }
}

/** Drops what a tab may not load. Nothing remains without the current page. */
export function filterRestorableHistory(history?: WcvTabHistory): WcvTabHistory | undefined {
  const active = history?.entries[history.index];
  const entries = history?.entries.filter(
    ({ url }) =>
      !isExternalOnlyAuthUrl(url) &&
      validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed,
  );
  const index = entries && active ? entries.indexOf(active) : -1;
  return entries && index >= 0 ? { entries, index } : undefined;
}

export async function restoreHistory(
  guest: WebContents,
  history?: WcvTabHistory,
): Promise<HistoryRestoration> {
  if (!history) return 'not-restored';
  try {
    await guest.navigationHistory.restore(history);
    return 'restored';
  } catch (error) {
    // It also fails when only the current page does, or when a newer navigation takes its place.
    if (!captureHistory(guest)) return 'not-restored';
    const { code, errno } = error as { code?: unknown; errno?: unknown };
    const isCacheMiss = code === 'ERR_CACHE_MISS' || [code, errno].includes(ERR_CACHE_MISS);
    return isCacheMiss ? 'cache-miss' : 'restored';
  }
}
