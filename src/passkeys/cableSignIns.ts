/** Keeps the running sign-ins by phone. Each ends with the document that has asked for it. */
import type {
  Event,
  WebContentsDidStartNavigationEventParams as NavigationStart,
  WebContents,
} from 'electron';
import { onDocumentGone } from '../guest/documentEnd.ts';

interface SignIn {
  requestId: string;
  interruption: AbortController;
}

/** Keys are guest ids. Each guest has one sign-in at most. */
const activeSenderCeremonies = new Map<number, SignIn>();

export const isSigningIn = (guestId: number): boolean => activeSenderCeremonies.has(guestId);

/** Runs a sign-in for the guest. It can be cancelled from the very beginning. */
export async function runSignIn<Result>(
  guest: WebContents,
  requestId: string,
  ceremony: (interruption: AbortController) => Promise<Result>,
): Promise<Result> {
  const { id } = guest;
  const signIn: SignIn = { requestId, interruption: new AbortController() };
  const cancel = () => cancelCableGetAssertion(requestId, id);
  const onNavigationStart = ({ isMainFrame, isSameDocument }: Event<NavigationStart>) => {
    if (isMainFrame && !isSameDocument) cancel();
  };
  activeSenderCeremonies.set(id, signIn);
  guest.on('did-start-navigation', onNavigationStart);
  const unwatch = onDocumentGone(guest, cancel);
  try {
    return await ceremony(signIn.interruption);
  } finally {
    if (activeSenderCeremonies.get(id) === signIn) activeSenderCeremonies.delete(id);
    guest.off('did-start-navigation', onNavigationStart);
    unwatch();
  }
}

/** Cancels the sign-in for its page. The guest's id keeps pages from cancelling those of others. */
export function cancelCableGetAssertion(requestId: unknown, guestId: number): void {
  if (activeSenderCeremonies.get(guestId)?.requestId !== requestId) return;
  interrupt(guestId, '[AbortError] Passkey sign-in was cancelled');
}

/**
 * Cancels the guest's sign-in when its tab is hidden or taken over by an agent: the sheet would cover another
 * tab.
 */
export function cancelCableForGuest(guestId: number): void {
  interrupt(guestId, '[NotAllowedError] Passkey sign-in lost its tab');
}

function interrupt(guestId: number, reason: string): void {
  const signIn = activeSenderCeremonies.get(guestId);
  // Removed at once, as pages often cancel and ask anew while this sign-in is still being cleaned up.
  activeSenderCeremonies.delete(guestId);
  signIn?.interruption.abort(new Error(reason));
}
