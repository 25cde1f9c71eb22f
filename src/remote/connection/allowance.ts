/** How much of something a host may cause: so many at once, and then so many a minute. */
export class Allowance {
  readonly #atOnce: number;
  readonly #perMinute: number;
  #left: number;
  #countedAt = performance.now();

  constructor({ atOnce, perMinute }: { atOnce: number; perMinute: number }) {
    this.#atOnce = atOnce;
    this.#perMinute = perMinute;
    this.#left = atOnce;
  }

  /** Whether there may be one more. */
  take(): boolean {
    const now = performance.now();
    const earned = ((now - this.#countedAt) / 60_000) * this.#perMinute;
    this.#countedAt = now;
    this.#left = Math.min(this.#atOnce, this.#left + earned);
    if (this.#left < 1) return false;
    this.#left--;
    return true;
  }
}
