import { unexpected } from '../../util/unexpected.ts';

interface Step {
  operation: () => Promise<void>;
  /** The object that the operation moves. A newer move of the same object replaces it. */
  moves?: object;
}

/**
 * Runs presses, moves and releases over a tab of a three-layer window in order: each waits for the one
 * before.
 */
export class PressChain {
  readonly #onStep: () => void;
  #end: Promise<void> = Promise.resolve();
  #pending = 0;
  #generation = 0;
  /** The last added step, while it waits. */
  #last: Step | undefined;

  /** `onStep` is called after each step. */
  constructor(onStep: () => void) {
    this.#onStep = onStep;
  }

  get isEmpty(): boolean {
    return this.#pending === 0;
  }

  /**
   * Resolves when the operation is done. Of several moves of one object in a row only the newest runs, since
   * a page may be slower than the pointer.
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

  /** Drops all waiting steps. New ones don't wait for the step under way. */
  reset(): void {
    this.#generation++;
    this.#pending = 0;
    this.#last = undefined;
    this.#end = Promise.resolve();
  }
}
