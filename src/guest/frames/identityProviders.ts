/**
 * Recognises hosts of identity providers. `frameGuard.page.ts` uses it inside pages, so the lists are
 * parameters.
 */
import { isAtOrBelow, normalizeHostname } from '../urls/hostClasses.ts';

export interface IdentityProviderHosts {
  /** Hosts that are protected together with their subdomains. */
  exact: readonly string[];
  /** Ends of protected host names. They begin with a dot, so the bare domain isn't protected. */
  suffixes: readonly string[];
  /** Hosts that are never protected, nor their subdomains. */
  public: readonly string[];
}

export function isIdentityProviderHost(rawHost: string, hosts: IdentityProviderHosts): boolean {
  const host = normalizeHostname(rawHost).replace(/^www\./, '');
  if (isAtOrBelow(host, hosts.public)) return false;
  return isAtOrBelow(host, hosts.exact) || hosts.suffixes.some((suffix) => host.endsWith(suffix));
}
