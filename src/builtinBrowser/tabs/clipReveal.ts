import { isBlankUrl, isErrorPage } from './addresses.ts';
import { leaveFullscreen } from './htmlFullscreen.ts';
import type { WcvTabEntry } from './tab.ts';

const DEFAULT_LOAD_SETTLED_REVEAL_TIMEOUT_MS = 500;

/**
 * A three-layer window shows a tab only once its document is fit to be seen: its load has settled, or
 * has taken long enough. In other windows tabs are shown as they are.
 */
export class ClipReveal {
  readonly #tab: WcvTabEntry;
  #isReady = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(tab: WcvTabEntry) {
    this.#tab = tab;
  }

  get isReady(): boolean {
    return this.#isReady && this.#tab.isHealthy;
  }

  /** The user sees the tab. */
  get isRevealed(): boolean {
    const { htmlFullscreen, hasSlot } = this.#tab;
    return (htmlFullscreen || hasSlot) && this.isReady && this.#tab.isShownInClip;
  }

  /** Whether the tab's document, or one before it, is worth showing. */
  get hasDocument(): boolean {
    const { guest, hasCommittedNonBlankNav } = this.#tab;
    const url = guest.getURL();
    return hasCommittedNonBlankNav || (!isBlankUrl(url) && !isErrorPage(url));
  }

  /** Another document is on its way. One that is seen stays until then. */
  awaitDocument(): void {
    if (!this.isRevealed) this.#isReady = false;
    this.startTimeout(true);
  }

  /** A shown tab doesn't wait for its load for ever. */
  startTimeout(restart = false): void {
    const isWaiting = () => this.#tab.isHealthy && !this.#isReady && this.#tab.isShownInClip;
    if (restart || !isWaiting()) this.stopTimeout();
    if (this.#timer || !isWaiting()) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      if (this.#tab.isLive && isWaiting()) this.settle('load-settled-timeout');
    }, DEFAULT_LOAD_SETTLED_REVEAL_TIMEOUT_MS).unref();
  }

  stopTimeout(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** The document may be shown. */
  settle(reason = 'load-settled'): void {
    this.stopTimeout();
    if (!this.#tab.isHealthy) return;
    const wasReady = this.#isReady;
    this.#isReady = true;
    if (!wasReady && this.#tab.isShownInClip) this.#tab.pane.refresh(reason);
  }

  /** The load has ended, and perhaps brought something. */
  settleIfLoaded(): void {
    if (!this.#tab.guest.isLoading() && this.hasDocument) this.settle();
  }

  /** Hides a tab whose load failed or whose renderer went away. */
  fail(reason: string, wasSeen = false): void {
    const { pane, view, guest, htmlFullscreen, visible, remoteStreamActive } = this.#tab;
    this.reset();
    if (!pane.clip) return;
    if (htmlFullscreen) leaveFullscreen(this.#tab, false);
    if (!guest.isDestroyed()) view.setVisible(false);
    if (visible || wasSeen || remoteStreamActive) pane.refresh(reason);
  }

  reset(): void {
    this.#isReady = false;
    this.stopTimeout();
  }
}
