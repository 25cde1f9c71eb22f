/** Recognises hosts on which users sign in. Each rule brings its own list of them. */
import { PROTECTED_IDP_PUBLIC_HOSTS } from '../siteLists.ts';
import { isAtOrBelow, normalizeHostname } from './hostClasses.ts';
import { innerUrlOf } from './webOrigins.ts';

/** The address's host without "www."; empty if it has none. */
export const extractNormalizedHostname = (url: string): string =>
  normalizeHostname(innerUrlOf(url)?.hostname ?? '').replace(/^www\./, '');

/** Whether the host is one of `hosts`, a subdomain of one or an identity provider's customer host. */
export function isSignInHost(
  host: string,
  hosts: readonly string[],
  tenantSuffixes: readonly string[],
): boolean {
  if (!host || isAtOrBelow(host, PROTECTED_IDP_PUBLIC_HOSTS)) return false;
  const tenantDomains = tenantSuffixes.map((suffix) => suffix.slice(1));
  return isAtOrBelow(host, [...hosts, ...tenantDomains]);
}
