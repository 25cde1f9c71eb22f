import type { WebContents } from 'electron';
import { configuredWebviewOf } from '../guest/configuredGuests.ts';

const USER_ACTIVATION_WINDOW_MS = 5_000;

/** For each guest whose sheet the user has closed: the time of their last click or key in the guest before that. */
const inputMsAtClosedSheet = new WeakMap<WebContents, number>();

/** Keeps the guest from showing its sheet again until its user clicks or types in it. */
export const noteSheetClosedByUser = (guest: WebContents) =>
  void inputMsAtClosedSheet.set(guest, lastInputMs(guest));

/** Whether the user has just used the guest, so that a passkey sheet over it doesn't surprise them. */
export function isUserActiveIn(guest: WebContents): boolean {
  const inputMs = lastInputMs(guest);
  if (inputMsAtClosedSheet.get(guest) === inputMs) return false;
  return guest.isFocused() || performance.now() - inputMs <= USER_ACTIVATION_WINDOW_MS;
}

const lastInputMs = (guest: WebContents) =>
  configuredWebviewOf(guest)?.guestUserActivation.lastInputByUserMs() || -Infinity;
