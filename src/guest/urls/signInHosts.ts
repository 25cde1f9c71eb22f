/** Tells hosts on which people sign in. Each rule that asks has its own list of them. */
import { PROTECTED_IDP_PUBLIC_HOSTS } from '../siteLists.ts';
import { normalizeHostname } from './hostClasses.ts';

/** Empty for what has no host. */
export function extractNormalizedHostname(text: string): string {
  const parsed = URL.parse(text.trim());
  const inner = parsed?.protocol === 'blob:' ? URL.parse(parsed.pathname) : parsed;
  return normalizeHostname(inner?.hostname ?? '').replace(/^www\./, '');
}

/** Whether the host is one of these or lies below one, and isn't a provider's public page. */
export function isSignInHost(
  host: string,
  hosts: readonly string[],
  tenantSuffixes: readonly string[],
): boolean {
  const isAtOrBelow = (known: string) => host === known || host.endsWith(`.${known}`);
  if (!host || PROTECTED_IDP_PUBLIC_HOSTS.some(isAtOrBelow)) return false;
  return hosts.some(isAtOrBelow) || tenantSuffixes.some((suffix) => isAtOrBelow(suffix.slice(1)));
}
