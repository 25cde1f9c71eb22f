import { dropOldest } from '../../util/dropOldest.ts';

const MAX_NONCES = 4096;
/** How long a nonce is remembered at least, however short the offer's deadline. */
const MIN_LIFE_MS = 60_000;

/** Remembers the nonces of accepted device proofs, so that no proof can be used twice. */
export class NonceCache {
  /** Expiry times by nonce, the oldest nonce first. */
  readonly #expiries = new Map<string, number>();

  /** Returns false if the nonce was used before. */
  use(nonce: string, expiresAtMs: number): boolean {
    const now = Date.now();
    for (const [known, expiry] of this.#expiries) {
      if (expiry <= now) this.#expiries.delete(known);
    }
    if (this.#expiries.has(nonce)) return false;
    this.#expiries.set(nonce, Math.max(expiresAtMs, now + MIN_LIFE_MS));
    dropOldest(this.#expiries, MAX_NONCES);
    return true;
  }
}
