import type { BaseWindow } from 'electron';
import type { SshPromptAnswer } from '../askpass/prompts.ts';
import { askOnWindow, type MarkedSshPrompt } from './askOnWindow.ts';

/** Decides on which window one of ssh's prompts shows, and when: one at a time on each. */
export class PromptTurns {
  /**
   * Windows reopened at start-up, until their first connect is over. They take turns with each other: a
   * second prompt would take the focus, and the rest of a password, from the first.
   */
  readonly reopening = new WeakSet<BaseWindow>();
  readonly #closing = new WeakSet<BaseWindow>();
  readonly #watched = new WeakSet<BaseWindow>();
  /** The end of the last prompt that waits for a window, or for all those in `reopening`. */
  readonly #chains = new WeakMap<object, Promise<unknown>>();

  /** To be called for each window that prompts may show on, before there is one. */
  watch(window: BaseWindow): void {
    if (this.#watched.has(window) || window.isDestroyed()) return;
    this.#watched.add(window);
    window.once('close', () => this.#closing.add(window));
  }

  isClosing(window: BaseWindow): boolean {
    return this.#closing.has(window);
  }

  /** Asks on the newest open one of the windows that wait for a connection. They may change meanwhile. */
  async askOn(
    parents: readonly BaseWindow[],
    label: string,
    prompt: MarkedSshPrompt,
  ): Promise<SshPromptAnswer> {
    for (;;) {
      const window = this.#newestOpen(parents);
      if (!window) return { kind: 'cancel' };
      const turns = [window, ...(parents.some((each) => this.reopening.has(each)) ? [this] : [])];
      const earlier = Promise.all(turns.map((turn) => this.#chains.get(turn)));
      const answered = earlier.then(() =>
        // A newer window may wait by now, or this one have gone.
        this.#newestOpen(parents) === window ? askOnWindow(window, label, prompt) : undefined,
      );
      // Keeps no answer, which may be a password.
      const end = answered.then(
        () => {},
        () => {},
      );
      for (const turn of turns) this.#chains.set(turn, end);
      const answer = await answered;
      if (answer) return answer;
    }
  }

  #newestOpen(parents: readonly BaseWindow[]): BaseWindow | undefined {
    return parents.findLast((window) => !window.isDestroyed() && !this.#closing.has(window));
  }
}
