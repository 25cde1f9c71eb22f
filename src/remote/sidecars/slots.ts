/** A semaphore: lets `max` callers proceed at a time, in order, and refuses more than `maxPending`. */
export class Slots {
  readonly #max: number;
  readonly #maxPending: number;
  readonly #waiters: (() => void)[] = [];
  #held = 0;

  constructor({ max, maxPending }: { max: number; maxPending: number }) {
    this.#max = max;
    this.#maxPending = maxPending;
  }

  /** Waits for a slot, which is released by disposing of it. Resolves with undefined if too many wait already. */
  async take(): Promise<Disposable | undefined> {
    if (this.#held < this.#max) this.#held++;
    else if (this.#held + this.#waiters.length >= this.#maxPending) return undefined;
    else await new Promise<void>((resolve) => this.#waiters.push(resolve));
    return { [Symbol.dispose]: () => this.#release() };
  }

  #release(): void {
    const next = this.#waiters.shift();
    // The next caller takes over the slot, so the number of held ones stays.
    if (next) next();
    else this.#held--;
  }
}
