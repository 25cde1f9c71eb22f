/** Tells hosts on which people sign in. Each rule that asks has its own list of them. */
import { PROTECTED_IDP_PUBLIC_HOSTS } from '../siteLists.ts';
import { isAtOrBelow, normalizeHostname } from './hostClasses.ts';
import { innerUrlOf } from './webOrigins.ts';

/** Empty for what has no host. */
export const extractNormalizedHostname = (url: string): string =>
  normalizeHostname(innerUrlOf(url)?.hostname ?? '').replace(/^www\./, '');

/** Whether the host is one of these or lies below one, and isn't a provider's public page. */
export function isSignInHost(
  host: string,
  hosts: readonly string[],
  tenantSuffixes: readonly string[],
): boolean {
  if (!host || isAtOrBelow(host, PROTECTED_IDP_PUBLIC_HOSTS)) return false;
  const tenantDomains = tenantSuffixes.map((suffix) => suffix.slice(1));
  return isAtOrBelow(host, [...hosts, ...tenantDomains]);
}
