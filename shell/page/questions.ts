import type { Protocol } from 'devtools-protocol';
import type { FrameTree, WebFrameMain } from './frames.ts';
import { NOWHERE } from './nowhere.ts';
import { SECRET } from './pageScripts.ts';
import type { PageSessions } from './sessions.ts';

type Opening = Protocol.Page.JavascriptDialogOpeningEvent;
type Answer = (question: never, frame: WebFrameMain) => unknown;

/**
 * Answers questions of the shell's scripts in pages. They ask by a dialog (`ask.page.ts`), as nothing else works in
 * every frame, under every policy and during a navigation.
 */
export class Questions {
  #sessions: PageSessions;
  #frames: FrameTree;
  #answers = new Map<string, Answer>();
  #open: Opening | undefined;
  /** The parts of long questions, by question. */
  #parts = new Map<number, string[]>();

  constructor(sessions: PageSessions, frames: FrameTree) {
    this.#sessions = sessions;
    this.#frames = frames;
    sessions.prepare((session, isPage) => {
      if (!isPage) return;
      session.on('Page.javascriptDialogOpening', (event) => void this.#opened(event));
      session.on('Page.javascriptDialogClosed', ({ frameId }) => {
        if (this.#open && this.#open.frameId !== frameId) this.#closeReplacement();
        this.#open = undefined;
      });
    });
  }

  /** Sets the function that answers one kind of question. The page gets the answer as JSON. */
  answer(kind: string, answer: Answer): void {
    this.#answers.set(kind, answer);
  }

  /**
   * Closes a dialog of another process that has replaced the open one, and can't be answered any more. Only a
   * navigation closes it.
   */
  #closeReplacement(): void {
    this.#sessions.page?.post('Page.navigate', { url: NOWHERE });
  }

  async #opened(opening: Opening): Promise<void> {
    const { message, frameId, type } = opening;
    this.#open = opening;
    if (type === 'beforeunload') {
      const accept = this.#answers.get('leave')?.({} as never, this.#frames.main) === true;
      this.#sessions.page?.post('Page.handleJavaScriptDialog', { accept });
      return;
    }
    if (!message.startsWith(SECRET)) return;
    const { nonce, ...asked } = JSON.parse(message.slice(SECRET.length));
    const { ask, ...question } = this.#wholeOf(asked);
    const frame = this.#frames.get(frameId) ?? this.#frames.main;
    const answer = await this.#answers.get(ask)?.(question as never, frame);
    // Another process may have replaced the dialog meanwhile.
    if (this.#open !== opening) return;
    const promptText = JSON.stringify({ nonce, value: answer ?? null });
    this.#sessions.page?.post('Page.handleJavaScriptDialog', { accept: true, promptText });
  }

  #wholeOf(question: { ask: string; of?: number; index?: number; text?: string }) {
    const { ask, of = 0, index = 0, text = '' } = question;
    const parts = this.#parts.get(of) ?? [];
    if (ask === 'part') {
      parts[index] = text;
      this.#parts.set(of, parts);
    }
    if (ask !== 'whole') return question;
    this.#parts.delete(of);
    return JSON.parse(parts.join(''));
  }
}
