/** Origins of guests' documents in one form, so that they can be compared as texts. */
import type { WebContents } from 'electron';
import { innerUrlOf, isBlankPopupUrl } from './webOrigins.ts';

/** The origin of a document. Empty for one without an origin of its own: sandboxed, blank or unreadable. */
export function extractComparableOrigin(securityOrigin: string, url = ''): string {
  const inner = innerUrlOf(securityOrigin.trim() || url);
  if (inner?.protocol === 'file:') return 'file://';
  return inner && inner.origin !== 'null' ? inner.origin.toLowerCase() : '';
}

export function getGuestMainOrigin(guest: WebContents): string {
  const { origin, url } = guest.mainFrame;
  return extractComparableOrigin(origin, guest.getURL() || url);
}

export const isGuestOnBlankOrEmptyUrl = (guest: WebContents): boolean =>
  isBlankPopupUrl(guest.getURL().trim());
