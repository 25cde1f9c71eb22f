import { clampContentToClip } from './contentSize.ts';
import type { WcvTabEntry } from './tab.ts';

/** A slide whose last step never came ends then. */
const SLOT_TRANSITION_RELEASE_TIMEOUT_MS = 1000;

/** Whether the Hub page moves the pane of a tab right now. */
export class PaneSlide {
  readonly #tab: WcvTabEntry;
  #timer: NodeJS.Timeout | undefined;

  constructor(tab: WcvTabEntry) {
    this.#tab = tab;
  }

  get isOn(): boolean {
    return this.#timer !== undefined;
  }

  /** To be told at each step. */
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
