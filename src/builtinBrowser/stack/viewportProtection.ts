import { isProtectedIdentityProviderOriginUrl } from '../../guest/files/protectedSignIns.ts';
import { followAccessProxy } from '../../guest/urls/accessProxy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';

/** Whether the address is, or redirects to, a sign-in page, which never gets a viewport override. */
export function isProtectedViewportOverrideUrl(rawUrl: string): boolean {
  const url = followAccessProxy(rawUrl) ?? '';
  return isExternalOnlyAuthUrl(url) || isProtectedIdentityProviderOriginUrl(url);
}
