import { guarded } from '../state.ts';

/** Lets things happen one after the other, also when one of them has to wait for something. */
export class EventOrder {
  #waiting: (() => void)[] = [];
  #holds = 0;
  #isCatchingUp = false;

  /** Now, or once nothing holds it back any more. */
  readonly run = (step: () => void): void => {
    if (this.#holds > 0 || this.#isCatchingUp) this.#waiting.push(step);
    else guarded(step);
  };

  /** Holds back all that comes later until this has ended, well or not. `next` comes first then. */
  async hold(until: Promise<unknown>, next: () => void = () => {}): Promise<void> {
    this.#waiting.unshift(next);
    this.#holds += 1;
    await until.catch(() => {});
    this.#holds -= 1;
    this.#isCatchingUp = true;
    for (let step = this.#next(); step; step = this.#next()) guarded(step);
    this.#isCatchingUp = false;
  }

  #next(): (() => void) | undefined {
    return this.#holds > 0 ? undefined : this.#waiting.shift();
  }
}
