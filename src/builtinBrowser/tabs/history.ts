/** The pages behind and ahead of a tab, which an evicted one gets back. */
import type { NavigationEntry, WebContents } from 'electron';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import type { WcvTabHistory } from './tab.ts';

const ERR_CACHE_MISS = -10;

const MAX_ADDRESS_LENGTH = 128 * 1024;
/** Of all that pages keep beside their addresses: texts of their forms, and whatever they like. */
const MAX_STATES_LENGTH = 4 * 1024 ** 2;

export type HistoryRestoration =
  | 'restored'
  /** The pages are back, but the current one must be loaded anew: the engine has no copy of it. */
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
  // The current page comes first, since it may hold what the user has just written.
  const current = entries[index] && shorten(entries[index]);
  return entries.map((entry, place) => (place === index && current) || shorten(entry));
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
