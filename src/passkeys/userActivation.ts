import type { InputEvent, WebContents } from 'electron';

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

/** Notes when somebody last clicked or typed in the guest. */
export function attachWebviewWebAuthnUserActivationTracking(guest: WebContents): void {
  const note = () => lastInputTimestampBySender.set(guest, Date.now());
  guest.on('before-input-event', note);
  guest.on('input-event', (_event, { type }: Partial<InputEvent>) => {
    if (ACTIVATION_INPUT_TYPES.includes(type)) note();
  });
}

export function hasRecentInput(guest: WebContents): boolean {
  const last = lastInputTimestampBySender.get(guest) ?? -Infinity;
  return Date.now() - last <= USER_ACTIVATION_WINDOW_MS;
}
