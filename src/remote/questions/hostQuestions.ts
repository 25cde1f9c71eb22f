import {
  type BaseWindow,
  dialog,
  type MessageBoxOptions,
  type MessageBoxReturnValue,
} from 'electron';

/** Outlasts a double click, and the delay before a held key repeats. */
const HOST_QUESTION_ARMING_MS = 500;

/**
 * Shows the message boxes of each window one after another. Where a host chooses the moment, a click
 * that was meant for something else must not answer: such a question is deaf at first.
 */
export class HostQuestions {
  readonly #isClosing: (window: BaseWindow) => boolean;
  /** The end of the last box that is queued, by its window or by what else boxes take turns for. */
  readonly #chains = new WeakMap<object, Promise<void>>();
  /** When the window's latest sheet began. Only macOS tells. */
  readonly #sheetStarts = new WeakMap<BaseWindow, number>();
  /** How many questions wait or show. */
  readonly #asking = new WeakMap<BaseWindow, number>();
  readonly #beforeAsk = new Set<(window: BaseWindow) => void>();

  /** `isClosing` tells of windows that have begun to close. */
  constructor(isClosing: (window: BaseWindow) => boolean = () => false) {
    this.#isClosing = isClosing;
  }

  isBusy(window: BaseWindow): boolean {
    return (this.#asking.get(window) ?? 0) > 0;
  }

  /** Told of the window right before a question shows there. Returns the listener's removal. */
  onBeforeAsk(listener: (window: BaseWindow) => void): () => void {
    this.#beforeAsk.add(listener);
    return () => this.#beforeAsk.delete(listener);
  }

  /** Shows a box once the earlier ones have closed that were queued for the same, mostly a window. */
  queue<T>(turn: object, show: () => Promise<T>): Promise<T> {
    const shown = showAfter(this.#chains.get(turn), show);
    // Keeps no answer, which may be a password.
    const end = () => {};
    const chain = shown.then(end, end);
    this.#chains.set(turn, chain);
    void chain.then(() => {
      if (this.#chains.get(turn) === chain) this.#chains.delete(turn);
    });
    return shown;
  }

  /**
   * Asks at a moment that the host has chosen. There is no answer when the window closes, the signal
   * aborts or the click came too early.
   */
  async ask(
    window: BaseWindow,
    { signal, ...options }: MessageBoxOptions,
  ): Promise<MessageBoxReturnValue | undefined> {
    const over = new AbortController();
    const isOver = () =>
      over.signal.aborted || window.isDestroyed() || this.#isClosing(window) || signal?.aborted;
    if (isOver()) return undefined;
    const ended = Promise.withResolvers<undefined>();
    const end = () => {
      over.abort();
      ended.resolve(undefined);
    };
    this.#count(window, 1);
    window.once('close', end);
    // A destroyed window doesn't say that it closes.
    window.once('closed', end);
    signal?.addEventListener('abort', end);
    const show = async () => {
      if (isOver()) return undefined;
      const box = { ...options, signal: over.signal };
      const { answer, isEarly } = await this.show(window, () => dialog.showMessageBox(window, box));
      return isOver() || isEarly ? undefined : answer;
    };
    try {
      return await Promise.race([ended.promise, this.queue(window, show)]);
    } finally {
      this.#count(window, -1);
      window.off('close', end);
      window.off('closed', end);
      signal?.removeEventListener('abort', end);
    }
  }

  /**
   * Shows a question of a host that has the window's turn. An early answer may be a click that was meant for
   * something else.
   */
  async show<T>(
    window: BaseWindow,
    showBox: () => Promise<T>,
  ): Promise<{ answer: T; isEarly: boolean }> {
    this.#followSheets(window);
    for (const listener of this.#beforeAsk) {
      try {
        listener(window);
      } catch (error) {
        console.warn('[SSH] A listener failed before a question:', error);
      }
    }
    const asked = performance.now();
    const answer = await showBox();
    // Another sheet may have been up, which held this one back.
    const shown = Math.max(asked, this.#sheetStarts.get(window) ?? 0);
    return { answer, isEarly: performance.now() - shown < HOST_QUESTION_ARMING_MS };
  }

  #followSheets(window: BaseWindow): void {
    if (this.#sheetStarts.has(window)) return;
    this.#sheetStarts.set(window, 0);
    const begin = () => this.#sheetStarts.set(window, performance.now());
    window.on('sheet-begin', begin);
    // A box goes and comes with its window, which the host's page can minimise.
    window.on('restore', begin);
    window.on('show', begin);
  }

  #count(window: BaseWindow, change: 1 | -1): void {
    this.#asking.set(window, (this.#asking.get(window) ?? 0) + change);
  }
}

async function showAfter<T>(
  earlier: Promise<unknown> | undefined,
  show: () => Promise<T>,
): Promise<T> {
  if (earlier) await earlier;
  return show();
}
