import type { WebContents } from 'electron';
import { isBeforeItsUser } from '../beforeUser.ts';

/** How long a click or a key press counts. */
export const POPUP_USER_ACTIVATION_WINDOW_MS = 5_000;

const ACTIVATION_INPUT_TYPES: ReadonlySet<string> = new Set([
  ...['mouseDown', 'mouseUp', 'pointerDown', 'pointerUp', 'pointerCausedUaAction'],
  ...['rawKeyDown', 'keyDown', 'char'],
  ...['gestureTapDown', 'gestureTap', 'touchStart', 'touchEnd'],
]);

/** Knows when a page last got a real click or key. */
export interface GuestUserActivationTracker {
  hasRecentActivation(currentTime?: number): boolean;
  /** Spends the activation. */
  clear(): void;
  /** Time of the last input, spent or not; 0 if there was none. */
  lastInputMs(): number;
  /** The same without the input of agents and remote viewers. */
  lastInputByUserMs(): number;
}

export function attachGuestUserActivationTracker(
  contents: WebContents,
  now: () => number,
): GuestUserActivationTracker {
  let lastUserActivationMs = 0;
  let lastActivationInputMs = 0;
  let lastInputByUserMs = 0;
  const note = (_event: unknown, { type }: { type: string }) => {
    if (!ACTIVATION_INPUT_TYPES.has(type)) return;
    lastUserActivationMs = now();
    lastActivationInputMs = lastUserActivationMs;
    if (isBeforeItsUser(contents)) lastInputByUserMs = lastUserActivationMs;
  };
  // The first two see the input of all frames, the last one that of the main frame only.
  contents.on('before-input-event', note);
  contents.on('before-mouse-event', note);
  contents.on('input-event', note);
  return {
    hasRecentActivation(currentTime = now()) {
      const age = currentTime - lastUserActivationMs;
      return lastUserActivationMs > 0 && age >= 0 && age <= POPUP_USER_ACTIVATION_WINDOW_MS;
    },
    clear() {
      lastUserActivationMs = 0;
    },
    lastInputMs: () => lastActivationInputMs,
    lastInputByUserMs: () => lastInputByUserMs,
  };
}
