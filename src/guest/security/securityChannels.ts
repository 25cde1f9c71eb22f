/*
 * Connects three IPC channels to the security tracking of guests. A request is answered only if it
 * comes from a main frame whose sender owns the guest; otherwise the channel's refusal, null or
 * false, is returned.
 */
import { ipcMain } from 'electron';
import { type Handler, registerHandlers } from '../../windows/ipc/registerHandlers.ts';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import { type GuestSecurity, guestSecurityForOwner } from './securityState.ts';

/** Answers Hub pages about the connections of their own guests. Every refusal is a value. */
export function registerSecurityChannels(): void {
  registerHandlers(ipcMain, {
    'webview:get-security-state': forOwner(null, (guest) => guest.state),
    'webview:allow-certificate': forOwner(false, (guest, url) => guest.allowCertificate(url)),
    'webview:clear-site-data': forOwner(false, (guest, origin) => guest.clearSiteData(origin)),
  });
}

function forOwner(
  refusal: unknown,
  answer: (guest: GuestSecurity, text: string) => unknown,
): Handler {
  // The default lets the state channel, whose answer ignores the text, be called with an id alone.
  return (event, guestId, text = '') => {
    const guest = isMainFrame(event) && guestSecurityForOwner(guestId, event.sender.id);
    return guest && typeof text === 'string' ? answer(guest, text) : refusal;
  };
}
