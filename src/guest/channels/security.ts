/*
 * Looks up the security record of a guest for the page that owns it, and answers with the
 * channel's refusal value when a check fails.
 */
import type { Handler, Handlers } from '../../windows/ipc/channelHandlers.ts';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import { findGuestSecurity, type GuestSecurity } from '../security/securityState.ts';
import { findOwnedGuest } from './guests.ts';

/** Calls about how safe the connections of the Hub page's guests are. A refusal is answered, never thrown. */
export const securityHandlers: Handlers = {
  'webview:get-security-state': forOwner(null, (guest) => guest.state),
  'webview:allow-certificate': forOwner(false, (guest, url) => guest.allowCertificate(url)),
  'webview:clear-site-data': forOwner(false, (guest, origin) => guest.clearSiteData(origin)),
};

function forOwner(
  refusal: unknown,
  answer: (guest: GuestSecurity, text: string) => unknown,
): Handler {
  return (event, guestId, text = '') => {
    // The id's type isn't checked here. A wrong frame, an unowned guest, a missing record and a
    // second argument that isn't text all end in `refusal`.
    const guest = isMainFrame(event) && findOwnedGuest(event.sender, guestId as number);
    const security = guest && findGuestSecurity(guest);
    return security && typeof text === 'string' ? answer(security, text) : refusal;
  };
}
