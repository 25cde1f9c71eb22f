import { setTimeout as pause } from 'node:timers/promises';
import type { Size } from 'electron';
import { DEFAULT_HIDDEN_WCV_BOUNDS, hasArea } from '../tabs/contentSize.ts';
import type { StackedTab } from './stackedTab.ts';
import { MAX_VIEWPORT_DIMENSION, MIN_VIEWPORT_DIMENSION } from './viewportSizes.ts';

/** Pause after a change, until the page has painted in its new size. */
const VIEWPORT_INVALIDATE_SETTLE_MS = 34;

const keyOf = ({ width, height }: Size): string => `${width}x${height}`;

/**
 * Lets a page lay out at another size than its view's: one that a caller has set, or in a three-layer
 * window the size of its slot until it is first shown there.
 */
export class ViewportOverride {
  readonly #tab: StackedTab;
  #callers: Size | undefined;
  /** The size in effect, such as "800x600". */
  #applied: string | undefined;
  /** A size was sent, but it isn't known whether it is in effect. */
  #isUnsure = false;
  /** The view's own size when one was last sent. */
  #viewSize: string | undefined;
  /** The last of the pending updates, which run one after the other. */
  #steps: Promise<void> | undefined;
  #lastClear: symbol | undefined;

  constructor(tab: StackedTab) {
    this.#tab = tab;
  }

  /** The size that a caller has set. */
  get callers(): Size | undefined {
    return this.#callers;
  }

  /** Sets a caller's size, or clears it with null. False if the page can't have it. */
  async set(size: Size | null): Promise<boolean> {
    const isRefused = size !== null && this.#tab.isOnSignIn;
    if (size && !isRefused) {
      const [width, height] = [Math.round(size.width), Math.round(size.height)];
      const isSide = (length: number) =>
        Number.isFinite(length) && length >= MIN_VIEWPORT_DIMENSION;
      if (!isSide(width) || !isSide(height)) return false;
      this.#callers = {
        width: Math.min(width, MAX_VIEWPORT_DIMENSION),
        height: Math.min(height, MAX_VIEWPORT_DIMENSION),
      };
    } else {
      this.#callers = undefined;
    }
    await this.#tab.session.inTime(this.sync());
    return !isRefused;
  }

  /** Clears the caller's size. */
  reset(): void {
    this.#callers = undefined;
    this.sync().catch(() => {});
  }

  /** Clears the override without waiting for other updates: a sign-in page is about to load. */
  clear(): void {
    const { guest, crashed } = this.#tab.entry;
    const isInEffect = this.#applied !== undefined || this.#isUnsure;
    if (isInEffect && !crashed && guest.debugger.isAttached()) {
      this.#lastClear = Symbol();
      this.forget();
      this.#clear()
        .then(() => guest.invalidate())
        .catch(() => {});
    }
    this.reset();
  }

  /**
   * The page has lost the override. `mayRemain`: or it may have handed it on to the next renderer process.
   */
  forget(mayRemain = false): void {
    this.#isUnsure = mayRemain && (this.#isUnsure || this.#applied !== undefined);
    this.#applied = undefined;
  }

  /** Gives the page the size that is wanted when the update has its turn. */
  async sync(): Promise<void> {
    const { crashed, guest } = this.#tab.entry;
    // A crashed page gets its size with its next document.
    if (crashed || guest.isDestroyed() || (!this.#steps && this.#isSettled)) return;
    const earlier = this.#steps ?? Promise.resolve();
    const step = earlier.catch(() => {}).then(() => this.#settle());
    this.#steps = step;
    try {
      await step;
    } finally {
      if (this.#steps === step) this.#steps = undefined;
    }
  }

  get #wanted(): Size | undefined {
    return this.#callers ?? this.#fallback;
  }

  /** In a three-layer window a page that was never shown can't paint without an override. */
  get #fallback(): Size | undefined {
    const { entry, stack } = this.#tab;
    const { shownInVisibleClip, appliedBoundsDip, boundsDip, lastNonZeroSize } = entry;
    if (!stack.hasClip || shownInVisibleClip || this.#tab.isOnSignIn) return undefined;
    const slot = [appliedBoundsDip, boundsDip].find(hasArea);
    const { width, height } = slot ?? lastNonZeroSize ?? DEFAULT_HIDDEN_WCV_BOUNDS;
    return { width, height };
  }

  get #isSettled(): boolean {
    const wanted = this.#wanted;
    return wanted ? keyOf(wanted) === this.#applied : !this.#applied && !this.#isUnsure;
  }

  async #settle(): Promise<void> {
    const { entry, session } = this.#tab;
    const { view, guest } = entry;
    // This runs again when the page has its first document.
    if (!session.hasDocument) return;
    await session.attach();
    if (entry.crashed || guest.isDestroyed() || this.#isSettled) return;
    const wanted = this.#wanted;
    if (wanted) {
      const clear = this.#lastClear;
      // When the override is cleared, the engine restores the size from before the first one. If the view
      // has another size by now, the override must begin afresh.
      const viewSize = keyOf(view.getBounds());
      if (viewSize !== this.#viewSize) this.#clear().catch(() => {});
      this.#viewSize = viewSize;
      this.#isUnsure = true;
      const metrics = { ...wanted, deviceScaleFactor: 0, mobile: false };
      await session.sendNow('Emulation.setDeviceMetricsOverride', metrics);
      // `clear` was called meanwhile.
      if (this.#lastClear !== clear) return;
      this.#applied = keyOf(wanted);
      this.#isUnsure = false;
    }
    if (!this.#wanted) {
      await this.#clear();
      this.forget();
    }
    if (guest.isDestroyed()) return;
    guest.invalidate();
    await pause(VIEWPORT_INVALIDATE_SETTLE_MS);
  }

  #clear(): Promise<unknown> {
    return this.#tab.session.sendNow('Emulation.clearDeviceMetricsOverride');
  }
}
