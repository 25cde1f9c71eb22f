/**
 * Tells which addresses belong to one site. The Hub page judges by the same rule when it hides frames
 * of other sites from the agent.
 */
import { SHARED_HOSTING_SUFFIXES } from '../siteLists.ts';
import { isTrustworthyLoopbackHost } from './hostClasses.ts';
import { webUrl } from './webOrigins.ts';

/** Below a country's label these are part of the public suffix, as in "co.uk". */
const CC_GENERIC_SECOND_LEVELS: ReadonlySet<string> = new Set([
  ...['ac', 'co', 'com', 'edu', 'go', 'gob', 'gouv', 'gov', 'ltd', 'me'],
  ...['mil', 'ne', 'net', 'nhs', 'nic', 'nom', 'or', 'org', 'plc', 'sch'],
]);

/** Scheme and registrable domain, such as "https://example.com". Empty for other than http and https addresses. */
export function getSchemefulSite(url: string): string {
  const parsed = webUrl(url);
  if (!parsed) return '';
  const host = parsed.hostname.replace(/(?<!\.)\.+$/, '');
  return host && `${parsed.protocol}//${siteHostOf(host)}`;
}

/** Whether a frame belongs to another site than its top page. Addresses without a site always do. */
export function isCrossSite(frameUrl: string, topUrl: string): boolean {
  const site = getSchemefulSite(frameUrl);
  return site === '' || site !== getSchemefulSite(topUrl);
}

function siteHostOf(host: string): string {
  if (isTrustworthyLoopbackHost(host)) return 'localhost';
  const labels = host.split('.');
  const isAddress = host.startsWith('[') || /^\d+(\.\d+){3}$/.test(host);
  if (isAddress || labels.length <= 2 || isSharedHost(labels)) return host;
  const [second = '', top = ''] = labels.slice(-2);
  const isBelowSuffix = top.length === 2 && CC_GENERIC_SECOND_LEVELS.has(second);
  return labels.slice(isBelowSuffix ? -3 : -2).join('.');
}

/**
 * Whether the host is below one of `SHARED_HOSTING_SUFFIXES`. These have four labels at most, but a page may name hosts
 * of thousands.
 */
const isSharedHost = (labels: string[]) =>
  labels
    .slice(-4)
    .some((_, index, last) => SHARED_HOSTING_SUFFIXES.has(last.slice(index).join('.')));
