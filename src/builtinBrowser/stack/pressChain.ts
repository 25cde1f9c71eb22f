/**
 * What pointers do over a tab in a three-layer window happens in order: each press, move and release
 * waits for the one before.
 */
export class PressChain {
  readonly #onStep: () => void;
  #end: Promise<void> = Promise.resolve();
  #pending = 0;
  #generation = 0;

  /** Told after each step. */
  constructor(onStep: () => void) {
    this.#onStep = onStep;
  }

  get isEmpty(): boolean {
    return this.#pending === 0;
  }

  /** Done when the operation is. */
  add(operation: () => Promise<void>): Promise<void> {
    const before = this.#end;
    const generation = this.#generation;
    const isCurrent = () => this.#generation === generation;
    const runInTurn = async () => {
      await before.catch(() => {});
      if (!isCurrent()) return;
      await operation().catch(() => {});
      if (!isCurrent()) return;
      this.#pending--;
      this.#onStep();
    };
    this.#pending++;
    this.#end = runInTurn();
    return this.#end;
  }

  /** What waits runs no more, and nothing new waits for it. */
  reset(): void {
    this.#generation++;
    this.#pending = 0;
    this.#end = Promise.resolve();
  }
}
