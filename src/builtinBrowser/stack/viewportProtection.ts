import { isProtectedIdentityProviderOriginUrl } from '../../guest/files/protectedSignIns.ts';
import { accessProxyTarget } from '../../guest/urls/accessProxy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';

/** Addresses that are followed when one holds the next as its redirect target. */
const MAX_URLS = 8;

/** Whether the address is, or redirects to, a sign-in page, which never gets a viewport override. */
export function isProtectedViewportOverrideUrl(rawUrl: string): boolean {
  let url = rawUrl.trim();
  for (let examined = 0; url && examined < MAX_URLS; examined++) {
    if (isExternalOnlyAuthUrl(url)) return true;
    const parsed = URL.parse(url);
    if (!parsed) return false;
    const target = accessProxyTarget(parsed);
    if (!target || target === url) return isProtectedIdentityProviderOriginUrl(url);
    url = target;
  }
  return false;
}
