/** Runs an action once its time has passed, not counting the time that it was paused. */
export class PausableTimeout {
  readonly #fire: () => void;
  #left: number;
  #done = false;
  /** On the clock that timers go by, which no change of the computer's time moves. */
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

  /** Ends it for good. */
  clear(): void {
    this.pause();
    this.#done = true;
  }
}
