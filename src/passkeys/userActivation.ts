import type { InputEvent, WebContents } from 'electron';
import { isGuestAgentControlled } from '../guest/agentControl.ts';
import { configuredWebviewOf } from '../guest/configuredGuests.ts';

const USER_ACTIVATION_WINDOW_MS = 5000;

const ACTIVATION_INPUT_TYPES: readonly (string | undefined)[] = [
  'mouseDown',
  'mouseUp',
  'rawKeyDown',
  'keyDown',
  'char',
  'gestureTap',
  undefined,
];

/** Times by `performance.now()`, as the computer's clock may be set back. */
const lastInputMsByGuest = new WeakMap<WebContents, number>();
/** Guests whose sheet the user has closed without a click or a key in the guest since. */
const guestsWithClosedSheet = new WeakSet<WebContents>();

/** Notes when the guest's user last clicked or typed in it; what agents and viewers do doesn't count. */
export function attachWebviewWebAuthnUserActivationTracking(guest: WebContents): void {
  const note = () => {
    const isViewers = configuredWebviewOf(guest)?.getTab?.().remoteControlActive;
    if (isViewers || isGuestAgentControlled(guest.id)) return;
    lastInputMsByGuest.set(guest, performance.now());
    guestsWithClosedSheet.delete(guest);
  };
  guest.on('before-input-event', note);
  guest.on('input-event', (_event, { type }: Partial<InputEvent>) => {
    if (ACTIVATION_INPUT_TYPES.includes(type)) note();
  });
}

/** Keeps the guest from showing its sheet again before its user's next click or key in it. */
export const noteSheetClosedByUser = (guest: WebContents) => void guestsWithClosedSheet.add(guest);

/** Whether the user is busy with the guest, so that a passkey sheet over it is no surprise. */
export function isUserActiveIn(guest: WebContents): boolean {
  if (guestsWithClosedSheet.has(guest)) return false;
  const inputAgeMs = performance.now() - (lastInputMsByGuest.get(guest) ?? -Infinity);
  return guest.isFocused() || inputAgeMs <= USER_ACTIVATION_WINDOW_MS;
}
