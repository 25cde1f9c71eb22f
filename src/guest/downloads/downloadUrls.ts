/** The addresses that a download came through. */
import type { DownloadItem } from 'electron';
import { cutText } from '../toldText.ts';

/** One more than the Hub page looks at, so that it can tell a longer chain. */
const MAX_DOWNLOAD_URL_CHAIN_ENTRIES = 33;
const MAX_DOWNLOAD_URL_CHAIN_ENTRY_LENGTH = 2048;

/** The redirects as the Hub page gets them, from the first on. */
export const getDownloadUrlChain = (item: DownloadItem): string[] =>
  item
    .getURLChain()
    .slice(0, MAX_DOWNLOAD_URL_CHAIN_ENTRIES)
    .map((url) => cutText(url, MAX_DOWNLOAD_URL_CHAIN_ENTRY_LENGTH));

/** All addresses by which the download can be known. */
export const collectItemCandidateUrls = (item: DownloadItem): Set<string> =>
  new Set([item.getURL(), ...item.getURLChain()].filter(Boolean));

/** What an approval covers; empty for what is no address at all, which no approval covers. */
export function downloadUrlSiteKey(url: string): string {
  const parsed = URL.parse(url);
  if (!parsed) return '';
  const { protocol, host, origin } = parsed;
  if (/^https?:$/.test(protocol)) return `${protocol}//${host}`;
  return protocol === 'blob:' ? `blob:${origin}` : protocol;
}
