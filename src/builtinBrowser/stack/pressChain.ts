import { unexpected } from '../../util/unexpected.ts';

interface Step {
  operation: () => Promise<void>;
  /** What it moves, if it does nothing else. */
  moves?: object;
}

/**
 * What pointers do over a tab in a three-layer window happens in order: each press, move and release
 * waits for the one before.
 */
export class PressChain {
  readonly #onStep: () => void;
  #end: Promise<void> = Promise.resolve();
  #pending = 0;
  #generation = 0;
  /** Added last, and not yet begun. */
  #last: Step | undefined;

  /** Told after each step. */
  constructor(onStep: () => void) {
    this.#onStep = onStep;
  }

  get isEmpty(): boolean {
    return this.#pending === 0;
  }

  /**
   * Done when the operation is. A page that is slower than the pointer gets only the newest of several
   * moves of one thing.
   */
  add(operation: () => Promise<void>, moves?: object): Promise<void> {
    if (moves && this.#last?.moves === moves) {
      this.#last.operation = operation;
      return this.#end;
    }
    const step: Step = { operation, moves };
    this.#last = step;
    const before = this.#end;
    const generation = this.#generation;
    const isCurrent = () => this.#generation === generation;
    const runInTurn = async () => {
      await before.catch(() => {});
      if (!isCurrent()) return;
      if (this.#last === step) this.#last = undefined;
      await step.operation().catch(unexpected);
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
    this.#last = undefined;
    this.#end = Promise.resolve();
  }
}
