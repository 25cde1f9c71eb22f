/** A timeout whose time stands still while it is paused. */
export class PausableTimeout {
  readonly #fire: () => void;
  #left: number;
  #done = false;
  /** The timer, and when it was started by `performance.now()`. Undefined while paused. */
  #running?: { timer: NodeJS.Timeout; since: number };

  constructor(fire: () => void, milliseconds: number) {
    this.#fire = fire;
    this.#left = milliseconds;
    this.resume();
  }

  resume(): void {
    if (this.#running || this.#done) return;
    const timer = setTimeout(() => {
      this.clear();
      this.#fire();
    }, this.#left);
    this.#running = { timer, since: performance.now() };
  }

  pause(): void {
    if (!this.#running) return;
    clearTimeout(this.#running.timer);
    this.#left = Math.max(0, this.#left - (performance.now() - this.#running.since));
    this.#running = undefined;
  }

  /** Cancels the timeout for good. */
  clear(): void {
    this.pause();
    this.#done = true;
  }
}
