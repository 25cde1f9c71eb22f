import { clampContentToClip } from './contentSize.ts';
import type { WcvTabEntry } from './tab.ts';

/** A slide is over when the Hub page hasn't reported a step for this time. */
const SLOT_TRANSITION_RELEASE_TIMEOUT_MS = 1000;

/** Knows whether the Hub page is sliding the pane of a tab open or closed. */
export class PaneSlide {
  readonly #tab: WcvTabEntry;
  #timer: NodeJS.Timeout | undefined;

  constructor(tab: WcvTabEntry) {
    this.#tab = tab;
  }

  get isOn(): boolean {
    return this.#timer !== undefined;
  }

  /** To be called with each step of the slide. */
  set(isOn: boolean): void {
    clearTimeout(this.#timer);
    this.#timer = isOn
      ? setTimeout(() => this.#expire(), SLOT_TRANSITION_RELEASE_TIMEOUT_MS).unref()
      : undefined;
  }

  #expire(): void {
    this.#timer = undefined;
    const tab = this.#tab;
    if (!tab.isLive) return;
    const { contentSizeDip, boundsDip } = tab;
    if (contentSizeDip && boundsDip && tab.hasSlot) {
      tab.contentSizeDip = clampContentToClip(contentSizeDip, boundsDip);
    }
    if (tab.isShownInClip) tab.pane.refresh('slot-transition-timeout');
  }
}
