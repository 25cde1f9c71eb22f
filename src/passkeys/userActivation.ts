import type { WebContents } from 'electron';
import { configuredWebviewOf } from '../guest/configuredGuests.ts';

const USER_ACTIVATION_WINDOW_MS = 5_000;

/** The user's last input in a guest when they closed its sheet. */
const inputMsAtClosedSheet = new WeakMap<WebContents, number>();

/** Keeps the guest from showing its sheet again before its user's next click or key in it. */
export const noteSheetClosedByUser = (guest: WebContents) =>
  void inputMsAtClosedSheet.set(guest, lastInputMs(guest));

/** Whether the user is busy with the guest, so that a passkey sheet over it is no surprise. */
export function isUserActiveIn(guest: WebContents): boolean {
  const inputMs = lastInputMs(guest);
  if (inputMsAtClosedSheet.get(guest) === inputMs) return false;
  return guest.isFocused() || performance.now() - inputMs <= USER_ACTIVATION_WINDOW_MS;
}

const lastInputMs = (guest: WebContents) =>
  configuredWebviewOf(guest)?.guestUserActivation.lastInputByUserMs() || -Infinity;
