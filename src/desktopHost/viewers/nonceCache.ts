import { dropOldest } from '../../util/dropOldest.ts';

const MAX_NONCES = 4096;
const MIN_LIFE_MS = 60_000;

/** Remembers which proofs were used, for as long as somebody could use them again. */
export class NonceCache {
  /** In the order in which they came. */
  readonly #expiries = new Map<string, number>();

  /** False if it was used before. */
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
