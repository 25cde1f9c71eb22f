/** The sign-ins by phone that run, each of which ends with the document that has asked for it. */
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

/** By guest: each has one at most. */
const activeSenderCeremonies = new Map<number, SignIn>();

export const isSigningIn = (guestId: number): boolean => activeSenderCeremonies.has(guestId);

/** Runs the guest's sign-in, which may be interrupted from the very beginning. */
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

/** Ends that sign-in if it still runs. A page reaches only its own. */
export function cancelCableGetAssertion(requestId: unknown, guestId: number): void {
  if (activeSenderCeremonies.get(guestId)?.requestId !== requestId) return;
  interrupt(guestId, '[AbortError] Passkey sign-in was cancelled');
}

/** The user doesn't see the guest any more, or an agent drives it: its sheet would lie over another tab. */
export function cancelCableForGuest(guestId: number): void {
  interrupt(guestId, '[NotAllowedError] Passkey sign-in lost its tab');
}

function interrupt(guestId: number, reason: string): void {
  const signIn = activeSenderCeremonies.get(guestId);
  // Pages that give up often ask anew in the same breath, while this one is still being tidied away.
  activeSenderCeremonies.delete(guestId);
  signIn?.interruption.abort(new Error(reason));
}
