import { isBlankUrl, isErrorPage } from './addresses.ts';
import { leaveFullscreen } from './htmlFullscreen.ts';
import type { WcvTabEntry } from './tab.ts';

/** A tab that still loads after this time is shown as it is. */
const DEFAULT_LOAD_SETTLED_REVEAL_TIMEOUT_MS = 500;

/**
 * Keeps a tab of a three-layer window hidden until its page has loaded, or has taken too long. Other
 * windows show their tabs at once.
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

  /** Whether the user sees the tab. */
  get isRevealed(): boolean {
    const { htmlFullscreen, hasSlot } = this.#tab;
    return (htmlFullscreen || hasSlot) && this.isReady && this.#tab.isShownInClip;
  }

  /** Whether the tab has had a document other than a blank or an error page. */
  get hasDocument(): boolean {
    const { guest, hasCommittedNonBlankNav } = this.#tab;
    const url = guest.getURL();
    return hasCommittedNonBlankNav || (!isBlankUrl(url) && !isErrorPage(url));
  }

  /** A navigation has begun. A tab that is hidden stays so until the new document has loaded. */
  awaitDocument(): void {
    if (!this.isRevealed) this.#isReady = false;
    this.startTimeout(true);
  }

  /** Starts the timeout after which the tab is shown though it still loads. */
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

  /** Lets the tab be shown. */
  settle(reason = 'load-settled'): void {
    this.stopTimeout();
    if (!this.#tab.isHealthy) return;
    const wasReady = this.#isReady;
    this.#isReady = true;
    if (!wasReady && this.#tab.isShownInClip) this.#tab.pane.refresh(reason);
  }

  /** Lets the tab be shown if its load is over and has brought a document. */
  settleIfLoaded(): void {
    if (!this.#tab.guest.isLoading() && this.hasDocument) this.settle();
  }

  /** Hides a tab whose load has failed or whose renderer process has gone. */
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
