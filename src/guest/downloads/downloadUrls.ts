/** The addresses that a download came through. */
import type { DownloadItem } from 'electron';
import { cutText } from '../textLimits.ts';

/** Redirects of a download that the Hub page is sent: one more than it examines, so that it notices longer chains. */
const MAX_DOWNLOAD_URL_CHAIN_ENTRIES = 33;
const MAX_DOWNLOAD_URL_CHAIN_ENTRY_LENGTH = 2048;

/** The first redirects of a download, as they are sent to the Hub page. */
export const getDownloadUrlChain = (item: DownloadItem): string[] =>
  item
    .getURLChain()
    .slice(0, MAX_DOWNLOAD_URL_CHAIN_ENTRIES)
    .map((url) => cutText(url, MAX_DOWNLOAD_URL_CHAIN_ENTRY_LENGTH));

/** All addresses by which the download can be known. */
export const collectItemCandidateUrls = (item: DownloadItem): Set<string> =>
  new Set([item.getURL(), ...item.getURLChain()].filter(Boolean));

/** The site that a download comes from, to which its approval is limited. Empty for an invalid address. */
export function downloadUrlSiteKey(url: string): string {
  const parsed = URL.parse(url);
  if (!parsed) return '';
  const { protocol, host, origin } = parsed;
  if (/^https?:$/.test(protocol)) return `${protocol}//${host}`;
  return protocol === 'blob:' ? `blob:${origin}` : protocol;
}
