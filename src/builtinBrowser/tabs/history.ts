/** Saves the back and forward history of a tab that is evicted, and restores it later. */
import type { NavigationEntry, WebContents } from 'electron';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import type { WcvTabHistory } from './tab.ts';

const ERR_CACHE_MISS = -10;

const MAX_ADDRESS_LENGTH = 128 * 1024;
/** Characters kept of the page states of all entries together. Pages choose how much they put into theirs. */
const MAX_STATES_LENGTH = 4 * 1024 ** 2;

type HistoryRestoration =
  | 'restored'
  /** The history is back, but the current page must be loaded again: it isn't in the cache. */
  | 'cache-miss'
  | 'not-restored';

export function captureHistory(guest: WebContents): WcvTabHistory | undefined {
  try {
    const index = guest.navigationHistory.getActiveIndex();
    const entries = dropLongStates(guest.navigationHistory.getAllEntries(), index);
    return keepOnly({ entries, index }, ({ url }) => url.length <= MAX_ADDRESS_LENGTH);
  } catch {
    return undefined;
  }
}

function dropLongStates(entries: NavigationEntry[], index: number): NavigationEntry[] {
  let left = MAX_STATES_LENGTH;
  const shorten = (entry: NavigationEntry): NavigationEntry => {
    const { pageState = '', ...page } = entry;
    if (pageState.length > left) return page;
    left -= pageState.length;
    return entry;
  };
  // The current page's state is kept first, as it may hold what the user has just typed into a form.
  const current = entries[index] && shorten(entries[index]);
  return entries.map((entry, place) => (place === index && current) || shorten(entry));
}

/** The history without the entries that tabs may not load; undefined if the current page is one of them. */
export const filterRestorableHistory = (history?: WcvTabHistory): WcvTabHistory | undefined =>
  history &&
  keepOnly(
    history,
    ({ url }) =>
      !isExternalOnlyAuthUrl(url) &&
      validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed,
  );

/** Filters the entries. Undefined if the current page isn't kept. */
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
    // The restoration also fails when only the current page can't load, or a newer navigation replaces it.
    if (!captureHistory(guest)) return 'not-restored';
    const { code, errno } = error as { code?: unknown; errno?: unknown };
    const isCacheMiss = code === 'ERR_CACHE_MISS' || [code, errno].includes(ERR_CACHE_MISS);
    return isCacheMiss ? 'cache-miss' : 'restored';
  }
}
