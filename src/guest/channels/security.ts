import type { Handler, Handlers } from '../../windows/ipc/registerHandlers.ts';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import { type GuestSecurity, guestSecurityForOwner } from '../security/securityState.ts';

/** The connections of the sender's guests. Every refusal is a value. */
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
    const guest = isMainFrame(event) && guestSecurityForOwner(guestId, event.sender.id);
    return guest && typeof text === 'string' ? answer(guest, text) : refusal;
  };
}
