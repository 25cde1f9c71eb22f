/*
 * Turns repeated wishes to stay awake into at most one running blocker per instance, by
 * remembering its id.
 */
import type { PowerSaveBlocker } from 'electron';

/** Keeps the display, and with it the computer, awake. */
export class SleepBlocker {
  readonly #powerSaveBlocker: Pick<PowerSaveBlocker, 'start' | 'stop'>;
  /**
   * Undefined while no blocker runs. It is compared with undefined because an id may be 0.
   */
  #currentBlockerId: number | undefined;

  constructor(powerSaveBlocker: Pick<PowerSaveBlocker, 'start' | 'stop'>) {
    this.#powerSaveBlocker = powerSaveBlocker;
  }

  shouldKeepComputerAwake(keep: boolean): void {
    if (keep && this.#currentBlockerId === undefined) {
      this.#currentBlockerId = this.#powerSaveBlocker.start('prevent-display-sleep');
      console.log('Power save blocker started:', this.#currentBlockerId);
    } else if (!keep && this.#currentBlockerId !== undefined) {
      this.#powerSaveBlocker.stop(this.#currentBlockerId);
      console.log('Power save blocker stopped:', this.#currentBlockerId);
      // Without this reset, a later call with true would start nothing.
      this.#currentBlockerId = undefined;
    }
  }
}
