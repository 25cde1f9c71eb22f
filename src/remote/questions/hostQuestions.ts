import { once } from 'node:events';
import {
  type BaseWindow,
  dialog,
  type MessageBoxOptions,
  type MessageBoxReturnValue,
} from 'electron';
import { queueBox } from '../../windows/showBox.ts';

/** Time during which answers to a new question don't count. Longer than a double click and the delay of key repeat. */
const HOST_QUESTION_ARMING_MS = 500;
/** Time that a window has to get the focus back after a message box has closed. */
const FOCUS_LIMIT_MS = 300;

/**
 * Asks questions whose moment a host can choose, in turn with the window's other boxes. A host could so catch a click
 * that was meant for something else. So an answer in the first 500 ms doesn't count.
 */
export class HostQuestions {
  readonly #isClosing: (window: BaseWindow) => boolean;
  /** When a sheet last opened on a window, or the window itself reappeared, by `performance.now()`. */
  readonly #sheetStarts = new WeakMap<BaseWindow, number>();
  /** Number of questions that wait or show on each window. */
  readonly #asking = new WeakMap<BaseWindow, number>();
  readonly #beforeAsk = new Set<(window: BaseWindow) => void>();

  /** `isClosing` tells whether a window has begun to close. */
  constructor(isClosing: (window: BaseWindow) => boolean = () => false) {
    this.#isClosing = isClosing;
  }

  /** Whether a question waits or shows on a window. */
  isBusy(window: BaseWindow): boolean {
    return (this.#asking.get(window) ?? 0) > 0;
  }

  /** Adds a listener that is called with the window before each question. Returns a function that removes it. */
  onBeforeAsk(listener: (window: BaseWindow) => void): () => void {
    this.#beforeAsk.add(listener);
    return () => this.#beforeAsk.delete(listener);
  }

  /**
   * Shows a question whose moment the host can choose. Undefined if the window closes, the signal aborts or the answer
   * comes too early.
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
    // A destroyed window emits no "close".
    window.once('closed', end);
    signal?.addEventListener('abort', end);
    const show = async () => {
      if (isOver()) return undefined;
      const box = { ...options, signal: over.signal };
      const { answer, isEarly } = await this.show(window, () => dialog.showMessageBox(window, box));
      await regainFocus(window);
      return isOver() || isEarly ? undefined : answer;
    };
    try {
      return await Promise.race([ended.promise, queueBox(window, show)]);
    } finally {
      this.#count(window, -1);
      window.off('close', end);
      window.off('closed', end);
      signal?.removeEventListener('abort', end);
    }
  }

  /**
   * Shows a question right away, from within `queueBox`. `isEarly` tells that the answer may be a click that was meant
   * for something else.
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
    // On macOS, the box appears only once an earlier sheet has closed.
    const shown = Math.max(asked, this.#sheetStarts.get(window) ?? 0);
    return { answer, isEarly: performance.now() - shown < HOST_QUESTION_ARMING_MS };
  }

  #followSheets(window: BaseWindow): void {
    if (this.#sheetStarts.has(window)) return;
    this.#sheetStarts.set(window, 0);
    const begin = () => this.#sheetStarts.set(window, performance.now());
    window.on('sheet-begin', begin);
    // A box disappears and reappears with its window, which the host's page can minimise.
    window.on('restore', begin);
    window.on('show', begin);
  }

  #count(window: BaseWindow, change: 1 | -1): void {
    this.#asking.set(window, (this.#asking.get(window) ?? 0) + change);
  }
}

/**
 * Waits until a window has the focus back from its message box, which takes a moment except on macOS. Without the
 * focus, the page couldn't show a box or open a link.
 */
async function regainFocus(window: BaseWindow): Promise<void> {
  if (window.isDestroyed() || window.isFocused()) return;
  await once(window, 'focus', { signal: AbortSignal.timeout(FOCUS_LIMIT_MS) }).catch(() => {});
}
