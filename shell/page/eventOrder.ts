import { guarded } from '../state.ts';

/** Runs callbacks in order, also if one of them has to wait for something. */
export class EventOrder {
  #waiting: (() => void)[] = [];
  #holds = 0;
  #isCatchingUp = false;

  /** Runs the callback now, or after those that wait. */
  readonly run = (step: () => void): void => {
    if (this.#holds > 0 || this.#isCatchingUp) this.#waiting.push(step);
    else guarded(step);
  };

  /** Delays all later callbacks until the promise has settled, then runs `next` first. */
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
