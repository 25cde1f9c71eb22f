import { setTimeout as pause } from 'node:timers/promises';
import type { Size } from 'electron';
import { DEFAULT_HIDDEN_WCV_BOUNDS, hasArea } from '../tabs/contentSize.ts';
import type { StackedTab } from './stackedTab.ts';
import { MAX_VIEWPORT_DIMENSION, MIN_VIEWPORT_DIMENSION } from './viewportSizes.ts';

/** Until then a page that was told to repaint may still show its old size. */
const VIEWPORT_INVALIDATE_SETTLE_MS = 34;

const keyOf = ({ width, height }: Size): string => `${width}x${height}`;

/**
 * A page may lay out at another size than its view's: one that a caller asked for, or in a
 * three-layer window the size of its place before it was ever shown there.
 */
export class ViewportOverride {
  readonly #tab: StackedTab;
  #callers: Size | undefined;
  /** "800x600" while that is in effect. */
  #applied: string | undefined;
  /** A size was sent, and whether it is in effect isn't known. */
  #isUnsure = false;
  /** The view's own size when one was last sent. */
  #viewSize: string | undefined;
  /** The last of the steps, which run one after the other. */
  #steps: Promise<void> | undefined;
  #lastClear: symbol | undefined;

  constructor(tab: StackedTab) {
    this.#tab = tab;
  }

  /** The size that a caller asked for. */
  get callers(): Size | undefined {
    return this.#callers;
  }

  /** Whether the size was applied or cleared. */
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

  /** Takes back a caller's size. */
  reset(): void {
    this.#callers = undefined;
    this.sync().catch(() => {});
  }

  /** At once, whatever other steps do: a sign-in page is about to come. */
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

  /** What was sent is no longer in effect; or `mayRemain`, for the next document. */
  forget(mayRemain = false): void {
    this.#isUnsure = mayRemain && (this.#isUnsure || this.#applied !== undefined);
    this.#applied = undefined;
  }

  /** Brings the page in line with what is wanted by then. */
  async sync(): Promise<void> {
    const { crashed, guest } = this.#tab.entry;
    // A page that has crashed gets its size when it is back.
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

  /** A page in a three-layer window that was never shown there can't paint without a size. */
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
    // The first document asks again.
    if (!session.hasDocument) return;
    await session.attach();
    if (entry.crashed || guest.isDestroyed() || this.#isSettled) return;
    const wanted = this.#wanted;
    if (wanted) {
      const clear = this.#lastClear;
      // In the end the engine gives the page the size back that it had before the first override. If
      // the view has another one by now, all begins afresh.
      const viewSize = keyOf(view.getBounds());
      if (viewSize !== this.#viewSize) this.#clear().catch(() => {});
      this.#viewSize = viewSize;
      this.#isUnsure = true;
      const metrics = { ...wanted, deviceScaleFactor: 0, mobile: false };
      await session.sendNow('Emulation.setDeviceMetricsOverride', metrics);
      // A clear that was sent later holds.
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
