/** Lets so many callers go on at a time, in the order of their coming. */
export class Slots {
  readonly #max: number;
  readonly #maxPending: number;
  readonly #waiters: (() => void)[] = [];
  #held = 0;

  constructor({ max, maxPending }: { max: number; maxPending: number }) {
    this.#max = max;
    this.#maxPending = maxPending;
  }

  /** Resolves with what gives the slot back, or with nothing when too many wait already. */
  async take(): Promise<Disposable | undefined> {
    if (this.#held < this.#max) this.#held++;
    else if (this.#held + this.#waiters.length >= this.#maxPending) return undefined;
    else await new Promise<void>((resolve) => this.#waiters.push(resolve));
    return { [Symbol.dispose]: () => this.#release() };
  }

  #release(): void {
    const next = this.#waiters.shift();
    // The slot passes to the next one as it is.
    if (next) next();
    else this.#held--;
  }
}
