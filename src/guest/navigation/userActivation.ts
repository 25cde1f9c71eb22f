import type { WebContents } from 'electron';

/** How long a click or a key press counts. */
export const POPUP_USER_ACTIVATION_WINDOW_MS = 5_000;

/** Knows when somebody last really clicked or typed in a page. */
export interface GuestUserActivationTracker {
  hasRecentActivation(currentTime?: number): boolean;
  /** Spends the activation. */
  clear(): void;
  /** Time of the last input, spent or not; 0 if there was none. */
  lastInputMs(): number;
}

export function attachGuestUserActivationTracker(
  _contents: WebContents,
  _now: () => number,
): GuestUserActivationTracker {
  return { hasRecentActivation: () => false, clear() {}, lastInputMs: () => 0 };
}
