import { IDENTITY_TENANT_SUFFIXES, PROMPTLESS_SIGN_IN_HOSTS } from '../siteLists.ts';
import { accessProxyTarget } from '../urls/accessProxy.ts';
import { extractNormalizedHostname, isSignInHost } from '../urls/signInHosts.ts';

/** Redirects may be wrapped in one another; more than this are no honest ones. */
const MAX_URLS = 8;

/** Whether the address is, or leads to, a page on which people sign in. */
export function isProtectedIdentityProviderUrl(text: string): boolean {
  let url = text.trim();
  for (let examined = 0; examined < MAX_URLS; examined++) {
    const parsed = URL.parse(url);
    const target = parsed && accessProxyTarget(parsed);
    if (!target || target === url) {
      const host = extractNormalizedHostname(url);
      return isSignInHost(host, PROMPTLESS_SIGN_IN_HOSTS, IDENTITY_TENANT_SUFFIXES);
    }
    url = target;
  }
  return false;
}
