/** Shared with the check that runs inside frames, so it takes its lists from outside. */
import { isAtOrBelow, normalizeHostname } from '../urls/hostClasses.ts';

export interface IdentityProviderHosts {
  /** Protected with all below them. */
  exact: readonly string[];
  /** Protected when something stands before them. */
  suffixes: readonly string[];
  /** Never protected, with all below them. */
  public: readonly string[];
}

export function isIdentityProviderHost(rawHost: string, hosts: IdentityProviderHosts): boolean {
  const host = normalizeHostname(rawHost).replace(/^www\./, '');
  if (isAtOrBelow(host, hosts.public)) return false;
  return isAtOrBelow(host, hosts.exact) || hosts.suffixes.some((suffix) => host.endsWith(suffix));
}
