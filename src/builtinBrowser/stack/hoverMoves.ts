import type { CatcherPoint } from './catcherPoints.ts';
import type { TabDocument } from './tabDocument.ts';

interface HoverMove extends CatcherPoint {
  /** The pointer has left the tab. */
  isOutside: boolean;
}

/** The pointer's moves over a tab that can't feel them itself. Of many, the newest counts. */
export class HoverMoves {
  readonly #document: TabDocument;
  #running: Promise<void> | undefined;
  #next: HoverMove | undefined;

  constructor(document: TabDocument) {
    this.#document = document;
  }

  /** Done once the page has the pointer there, or can't; never fails. */
  move({ x, y, modifiers }: CatcherPoint, isOutside = false): Promise<void> {
    const move = { x, y, modifiers, isOutside };
    if (!this.#canTake(move)) return Promise.resolve();
    if (this.#running) this.#next = move;
    else this.#running = this.#moveWhileAsked(move);
    return this.#running;
  }

  /** A move that hasn't begun never will. */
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
    // At once, or a move that comes right now would wait for the one after it.
    this.#running = undefined;
  }
}
