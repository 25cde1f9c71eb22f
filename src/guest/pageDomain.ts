import type { WebContents } from 'electron';
import { within } from '../util/within.ts';
import { frameSessionsOf } from './frameSessions.ts';
import { ensureGuestDebuggerAttached } from './sharedDebugger.ts';

/** A page that doesn't answer may hold nobody up for longer. */
export const PAGE_ENABLE_TIMEOUT_MS = 1500;

/**
 * One client's use of the protocol's Page domain in a guest's shared session. Its owner resets it when
 * the session has ended, which also voids what the owner has under way (`watch`).
 */
export class PageDomain {
  readonly #guest: WebContents;
  readonly #timeoutMs: number;
  #epoch = 0;
  #isEnabled = false;
  #enabling: Promise<boolean> | undefined;

  constructor(guest: WebContents, timeoutMs: number) {
    this.#guest = guest;
    this.#timeoutMs = timeoutMs;
  }

  get isEnabled(): boolean {
    return this.#isEnabled;
  }

  /** Gives a question to ask after each wait: whether the session is still the same one. */
  watch(): () => boolean {
    const epoch = this.#epoch;
    return () => this.#epoch === epoch && !this.#guest.isDestroyed();
  }

  reset(): void {
    this.#epoch++;
    this.#isEnabled = false;
    this.#enabling = undefined;
  }

  /** Whether it is enabled now. Failures count as no, and the next call tries again. */
  enable(): Promise<boolean> {
    if (this.#isEnabled) return Promise.resolve(true);
    if (this.#enabling) return this.#enabling;
    const enabling = this.#enable().finally(() => {
      if (this.#enabling === enabling) this.#enabling = undefined;
    });
    this.#enabling = enabling;
    return enabling;
  }

  async #enable(): Promise<boolean> {
    const guest = this.#guest;
    if (guest.isDestroyed() || !ensureGuestDebuggerAttached(guest.debugger)) return false;
    const isCurrent = this.watch();
    const answer = frameSessionsOf(guest)
      .send('', 'Page.enable')
      .then(
        () => true,
        () => false,
      );
    const isEnabled = (await within(this.#timeoutMs, answer)) === true && isCurrent();
    if (isEnabled) this.#isEnabled = true;
    return isEnabled;
  }
}
