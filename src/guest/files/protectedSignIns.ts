/** Recognises sign-in pages of identity providers, on which agents may not act. */
import type { WebContents } from 'electron';
import { type IdentityProviderHosts, isIdentityProviderHost } from '../frames/identityProviders.ts';
import { liveFramesOf } from '../liveFrames.ts';
import {
  PROTECTED_IDP_EXACT_HOSTS,
  PROTECTED_IDP_PUBLIC_HOSTS,
  PROTECTED_IDP_WILDCARD_SUFFIXES,
} from '../siteLists.ts';
import { extractNormalizedHostname } from '../urls/hostClasses.ts';

const SIGN_IN_HOSTS: IdentityProviderHosts = {
  // Without its dot a suffix also stands for the bare domain.
  exact: [
    ...PROTECTED_IDP_EXACT_HOSTS,
    ...PROTECTED_IDP_WILDCARD_SUFFIXES.map((suffix) => suffix.slice(1)),
  ],
  suffixes: [],
  public: PROTECTED_IDP_PUBLIC_HOSTS,
};

export const isProtectedIdentityProviderOriginUrl = (url: string): boolean =>
  isIdentityProviderHost(extractNormalizedHostname(url), SIGN_IN_HOSTS);

/** Whether the guest, or any frame in it, shows a protected sign-in page. */
export function isGuestOnProtectedIdp(guest: WebContents): boolean {
  if (guest.isDestroyed()) return false;
  if (isProtectedIdentityProviderOriginUrl(guest.getURL())) return true;
  return liveFramesOf(guest).some(
    ({ url, origin }) =>
      isProtectedIdentityProviderOriginUrl(url) || isProtectedIdentityProviderOriginUrl(origin),
  );
}
