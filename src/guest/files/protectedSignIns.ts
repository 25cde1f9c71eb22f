/** Recognises sign-in pages of identity providers, on which agents may not act. */
import type { WebContents } from 'electron';
import { liveFramesOf } from '../liveFrames.ts';
import { PROTECTED_IDP_EXACT_HOSTS, PROTECTED_IDP_WILDCARD_SUFFIXES } from '../siteLists.ts';
import { extractNormalizedHostname, isSignInHost } from '../urls/signInHosts.ts';

export const isProtectedIdentityProviderOriginUrl = (url: string): boolean =>
  isSignInHost(
    extractNormalizedHostname(url),
    PROTECTED_IDP_EXACT_HOSTS,
    PROTECTED_IDP_WILDCARD_SUFFIXES,
  );

/** Whether the guest, or any frame in it, shows a protected sign-in page. */
export function isGuestOnProtectedIdp(guest: WebContents): boolean {
  if (guest.isDestroyed()) return false;
  if (isProtectedIdentityProviderOriginUrl(guest.getURL())) return true;
  return liveFramesOf(guest).some(
    ({ url, origin }) =>
      isProtectedIdentityProviderOriginUrl(url) || isProtectedIdentityProviderOriginUrl(origin),
  );
}
