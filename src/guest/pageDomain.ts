import type { WebContents } from 'electron';
import { within } from '../util/within.ts';
import { frameSessionsOf } from './frameSessions.ts';
import { ensureGuestDebuggerAttached } from './sharedDebugger.ts';

/** How long a page may take to enable the Page domain: one that stands still never answers. */
export const PAGE_ENABLE_TIMEOUT_MS = 1500;

/**
 * One module's use of the protocol's Page domain in a guest's shared debugger session. The module calls
 * `reset` when that session has ended, which also tells its own unfinished work so (`watch`).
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

  /** Returns a function that tells after a wait whether the debugger session is still the same one. */
  watch(): () => boolean {
    const epoch = this.#epoch;
    return () => this.#epoch === epoch && !this.#guest.isDestroyed();
  }

  reset(): void {
    this.#epoch++;
    this.#isEnabled = false;
    this.#enabling = undefined;
  }

  /** Enables the domain. False if that fails; the next call tries again. */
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
