import { isIdentityProviderHost } from '../frames/identityProviders.ts';
import {
  IDENTITY_TENANT_SUFFIXES,
  PROMPTLESS_SIGN_IN_HOSTS,
  PROTECTED_IDP_PUBLIC_HOSTS,
} from '../siteLists.ts';
import { accessProxyTarget } from '../urls/accessProxy.ts';
import { extractNormalizedHostname } from '../urls/signInHosts.ts';

const SIGN_IN_HOSTS = {
  exact: PROMPTLESS_SIGN_IN_HOSTS,
  suffixes: IDENTITY_TENANT_SUFFIXES,
  public: PROTECTED_IDP_PUBLIC_HOSTS,
};

/** Addresses followed through nested redirects. Honest ones need fewer. */
const MAX_URLS = 8;

/** Whether the address is, or redirects to, a protected sign-in page. */
export function isProtectedIdentityProviderUrl(text: string): boolean {
  let url = text.trim();
  for (let examined = 0; examined < MAX_URLS; examined++) {
    const parsed = URL.parse(url);
    const target = parsed && accessProxyTarget(parsed);
    if (!target || target === url) {
      return isIdentityProviderHost(extractNormalizedHostname(url), SIGN_IN_HOSTS);
    }
    url = target;
  }
  return false;
}
