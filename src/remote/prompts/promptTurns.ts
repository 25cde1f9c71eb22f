import type { BaseWindow } from 'electron';
import { queueBox } from '../../windows/showBox.ts';
import type { SshPromptAnswer } from '../askpass/prompts.ts';
import type { HostQuestions } from '../questions/hostQuestions.ts';
import { askOnWindow, type MarkedSshPrompt } from './askOnWindow.ts';

/** Shows ssh's prompts one after another, each on a window that waits for the connection. */
export class PromptTurns {
  /**
   * Windows that were reopened at start-up and still connect for the first time. Only one of them shows a prompt at a
   * time: a second prompt would take the focus, and get the rest of a password, while the user types in the first.
   */
  readonly reopening = new WeakSet<BaseWindow>();
  readonly #closing = new WeakSet<BaseWindow>();
  readonly #watched = new WeakSet<BaseWindow>();
  readonly #questions: HostQuestions;

  constructor(questions: HostQuestions) {
    this.#questions = questions;
  }

  /** Watches for the window's close. To be called for each window on which prompts may show. */
  watch(window: BaseWindow): void {
    if (this.#watched.has(window) || window.isDestroyed()) return;
    this.#watched.add(window);
    window.once('close', () => this.#closing.add(window));
  }

  /** Whether a window has begun to close. */
  isClosing(window: BaseWindow): boolean {
    return this.#closing.has(window);
  }

  /** Shows a prompt on the newest open window of `parents`. Callers can add windows to that array meanwhile. */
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
        // When its turn comes, the window may have closed, or a newer one may wait.
        this.#newestOpen(parents) === window
          ? askOnWindow(window, label, prompt, questions)
          : undefined;
      const isReopened = parents.some((each) => this.reopening.has(each));
      const showInTurn = () => queueBox(window, show);
      // While a prompt waits for those of other windows, its own window can still show other questions.
      const answer = await (isReopened ? queueBox(this.reopening, showInTurn) : showInTurn());
      if (answer) return answer;
    }
  }

  #newestOpen(parents: readonly BaseWindow[]): BaseWindow | undefined {
    return parents.findLast((window) => !window.isDestroyed() && !this.#closing.has(window));
  }
}
