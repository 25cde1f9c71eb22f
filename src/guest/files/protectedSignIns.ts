/** Sign-in pages of identity providers, on which no agent may act. */
import type { WebContents } from 'electron';
import {
  PROTECTED_IDP_EXACT_HOSTS,
  PROTECTED_IDP_PUBLIC_HOSTS,
  PROTECTED_IDP_WILDCARD_SUFFIXES,
} from '../siteLists.ts';
import { normalizeHostname } from '../urls/hostClasses.ts';

export function isProtectedIdentityProviderOriginUrl(url: string): boolean {
  const host = extractNormalizedHostname(url);
  const isAtOrBelow = (known: string) => host === known || host.endsWith(`.${known}`);
  if (!host || PROTECTED_IDP_PUBLIC_HOSTS.some(isAtOrBelow)) return false;
  return (
    PROTECTED_IDP_EXACT_HOSTS.some(isAtOrBelow) ||
    PROTECTED_IDP_WILDCARD_SUFFIXES.some((suffix) => isAtOrBelow(suffix.slice(1)))
  );
}

function extractNormalizedHostname(text: string): string {
  const parsed = URL.parse(text.trim());
  const inner = parsed?.protocol === 'blob:' ? URL.parse(parsed.pathname) : parsed;
  return normalizeHostname(inner?.hostname ?? '').replace(/^www\./, '');
}

/** Also when only a frame of the page is one. */
export function isGuestOnProtectedIdp(guest: WebContents): boolean {
  if (guest.isDestroyed()) return false;
  if (isProtectedIdentityProviderOriginUrl(guest.getURL())) return true;
  return guest.mainFrame.framesInSubtree.some(
    (frame) =>
      !frame.isDestroyed() &&
      (isProtectedIdentityProviderOriginUrl(frame.url) ||
        isProtectedIdentityProviderOriginUrl(frame.origin)),
  );
}
