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

const lastInputTimestampBySender = new WeakMap<WebContents, number>();
/** When the user last closed a guest's sheet. */
const lastRefusalTimestampBySender = new WeakMap<WebContents, number>();

/** Notes when the guest's user last clicked or typed in it. */
export function attachWebviewWebAuthnUserActivationTracking(guest: WebContents): void {
  const note = () => {
    const isViewers = configuredWebviewOf(guest)?.getTab?.().remoteControlActive;
    if (isViewers || isGuestAgentControlled(guest.id)) return;
    lastInputTimestampBySender.set(guest, Date.now());
  };
  guest.on('before-input-event', note);
  guest.on('input-event', (_event, { type }: Partial<InputEvent>) => {
    if (ACTIVATION_INPUT_TYPES.includes(type)) note();
  });
}

export function hasRecentInput(guest: WebContents): boolean {
  const age = Date.now() - (lastInputTimestampBySender.get(guest) ?? -Infinity);
  // The clock may have been set back.
  return age >= 0 && age <= USER_ACTIVATION_WINDOW_MS;
}

export const noteRefusal = (guest: WebContents) =>
  void lastRefusalTimestampBySender.set(guest, Date.now());

/** Whoever has closed a guest's sheet sees it again only after a click or a key of theirs in the guest. */
export function isWelcome(guest: WebContents): boolean {
  const refusal = lastRefusalTimestampBySender.get(guest);
  return refusal === undefined || refusal < (lastInputTimestampBySender.get(guest) ?? -Infinity);
}
