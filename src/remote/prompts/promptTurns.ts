import type { BaseWindow } from 'electron';
import type { SshPromptAnswer } from '../askpass/prompts.ts';
import type { HostQuestions } from '../questions/hostQuestions.ts';
import { askOnWindow, type MarkedSshPrompt } from './askOnWindow.ts';

/** Decides on which window one of ssh's prompts shows. There it takes turns with all other questions. */
export class PromptTurns {
  /**
   * Windows reopened at start-up, until their first connect is over. They take turns with each other: a
   * second prompt would take the focus, and the rest of a password, from the first.
   */
  readonly reopening = new WeakSet<BaseWindow>();
  readonly #closing = new WeakSet<BaseWindow>();
  readonly #watched = new WeakSet<BaseWindow>();
  readonly #questions: HostQuestions;

  constructor(questions: HostQuestions) {
    this.#questions = questions;
  }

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
    const questions = this.#questions;
    for (;;) {
      const window = this.#newestOpen(parents);
      if (!window) return { kind: 'cancel' };
      const show = async () =>
        // A newer window may wait by now, or this one have gone.
        this.#newestOpen(parents) === window
          ? askOnWindow(window, label, prompt, questions)
          : undefined;
      const isReopened = parents.some((each) => this.reopening.has(each));
      const answer = await questions.queue(window, () =>
        isReopened ? questions.queue(this.reopening, show) : show(),
      );
      if (answer) return answer;
    }
  }

  #newestOpen(parents: readonly BaseWindow[]): BaseWindow | undefined {
    return parents.findLast((window) => !window.isDestroyed() && !this.#closing.has(window));
  }
}
