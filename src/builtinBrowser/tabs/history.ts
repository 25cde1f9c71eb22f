/** The pages behind and ahead of a tab, which an evicted one gets back. */
import type { NavigationEntry, WebContents } from 'electron';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import type { WcvTabHistory } from './tab.ts';

const ERR_CACHE_MISS = -10;

/** Of an address, and of what a page keeps beside it: both as long as the page likes. */
const MAX_KEPT_LENGTH = 128 * 1024;

export type HistoryRestoration =
  | 'restored'
  /** The pages are back, but the current one must be loaded anew: the engine has no copy of it. */
  | 'cache-miss'
  | 'not-restored';

export function captureHistory(guest: WebContents): WcvTabHistory | undefined {
  try {
    const entries = guest.navigationHistory.getAllEntries().map(withoutLongState);
    const index = guest.navigationHistory.getActiveIndex();
    return keepOnly({ entries, index }, ({ url }) => url.length <= MAX_KEPT_LENGTH);
  } catch {
    return undefined;
  }
}

function withoutLongState(entry: NavigationEntry): NavigationEntry {
  const { pageState = '', ...page } = entry;
  return pageState.length > MAX_KEPT_LENGTH ? page : entry;
}

/** Drops what a tab may not load. */
export const filterRestorableHistory = (history?: WcvTabHistory): WcvTabHistory | undefined =>
  history &&
  keepOnly(
    history,
    ({ url }) =>
      !isExternalOnlyAuthUrl(url) &&
      validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed,
  );

/** Nothing remains without the current page. */
function keepOnly(
  { entries, index }: WcvTabHistory,
  mayStay: (entry: NavigationEntry) => boolean,
): WcvTabHistory | undefined {
  const active = entries[index];
  const kept = entries.filter(mayStay);
  const place = active ? kept.indexOf(active) : -1;
  return place < 0 ? undefined : { entries: kept, index: place };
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
