import type { WebContents } from 'electron';
import {
  isDriven,
  isUserInControl,
  markChosenByUser,
  markOpenedByOther,
} from '../userInControl.ts';

/** How long after a click or key press a page may open a window. */
export const POPUP_USER_ACTIVATION_WINDOW_MS = 5_000;

const ACTIVATION_INPUT_TYPES: ReadonlySet<string> = new Set([
  ...['mouseDown', 'mouseUp', 'pointerDown', 'pointerUp', 'pointerCausedUaAction'],
  ...['rawKeyDown', 'keyDown', 'char'],
  ...['gestureTapDown', 'gestureTap', 'touchStart', 'touchEnd'],
]);

/** When a page last received a click or key press, which its own scripts can't fake. */
export interface GuestUserActivationTracker {
  hasRecentActivation(currentTime?: number): boolean;
  /** Uses the last click or key press up, so that it opens only one window. */
  clear(): void;
  /** When the last input came, even if it is used up; 0 if there was none. */
  lastInputMs(): number;
  /** When the user's own last input came, not that of an agent or a remote viewer; 0 if there was none. */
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
    if (!isUserInControl(contents)) return;
    lastInputByUserMs = lastUserActivationMs;
    markChosenByUser(contents);
  };
  // The first two events are emitted for all frames, the last one for the main frame only.
  contents.on('before-input-event', note);
  contents.on('before-mouse-event', note);
  contents.on('input-event', note);
  contents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument && isDriven(contents)) markOpenedByOther(contents);
  });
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
