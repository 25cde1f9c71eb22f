import { EventEmitter } from 'node:events';
import { Script } from 'node:vm';

/**
 * Code that preload scripts have run in pages' own worlds before the first script of the page. Later
 * documents bring it along: to put it in, a page would have to stand still, and a page that does
 * loses all messages from frames of other processes.
 */
class ReadyCode extends EventEmitter<{ changed: [] }> {
  /** More would be code that is made anew for each document. */
  static readonly #most = 20;
  readonly all: string[] = [];

  constructor() {
    super();
    // As many as there are pages.
    this.setMaxListeners(0);
  }

  /** Keeps an expression for the documents to come; `given` holds its last texts. */
  learn(code: string): void {
    if (this.all.length >= ReadyCode.#most || this.all.includes(code) || !isExpression(code))
      return;
    this.all.push(code);
    this.emit('changed');
  }
}

export const readyCode = new ReadyCode();

function isExpression(code: string): boolean {
  try {
    return Boolean(new Script(`(given) => (${code}\n)`));
  } catch {
    return false;
  }
}
