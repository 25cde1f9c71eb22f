import type { CatcherPoint } from './catcherPoints.ts';
import type { TabDocument } from './tabDocument.ts';

interface HoverMove extends CatcherPoint {
  /** The pointer has left the tab. */
  isOutside: boolean;
}

/**
 * Sends a tab the moves of a pointer that only the catcher sees. One is under way at a time; of those that
 * come meanwhile only the newest is sent.
 */
export class HoverMoves {
  readonly #document: TabDocument;
  #running: Promise<void> | undefined;
  #next: HoverMove | undefined;

  constructor(document: TabDocument) {
    this.#document = document;
  }

  /** Resolves when the page has taken the move, or can't. Never rejects. */
  move({ x, y, modifiers }: CatcherPoint, isOutside = false): Promise<void> {
    const move = { x, y, modifiers, isOutside };
    if (!this.#canTake(move)) return Promise.resolve();
    if (this.#running) this.#next = move;
    else this.#running = this.#moveWhileAsked(move);
    return this.#running;
  }

  /** Drops the move that waits. */
  cancel(): void {
    this.#next = undefined;
  }

  #canTake({ isOutside }: HoverMove): boolean {
    return this.#document.isLive && (isOutside || this.#document.tab.entry.visible);
  }

  async #moveWhileAsked(first: HoverMove): Promise<void> {
    const { input } = this.#document.tab;
    for (let move: HoverMove | undefined = first; move && this.#canTake(move); ) {
      const { x, y, modifiers, isOutside } = move;
      const event = { type: 'mouseMoved', x, y, modifiers } as const;
      await input.mouse(event, { allowOutOfBounds: isOutside }).catch(() => {});
      move = this.#next;
      this.#next = undefined;
    }
    // Reset here, not in a `then`: a move that came before that ran would be left waiting.
    this.#running = undefined;
  }
}
