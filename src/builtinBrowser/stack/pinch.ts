/** Sends a tab pinch gestures, one at a time. Those that come meanwhile are merged into one. */
import type { Protocol } from 'devtools-protocol';
import type { Point } from 'electron';
import { within } from '../../util/within.ts';
import type { TabDocument } from './tabDocument.ts';

const MIN_PINCH_SCALE_FACTOR = 0.25;
const MAX_PINCH_SCALE_FACTOR = 4;
const PINCH_RELATIVE_SPEED_PX_PER_S = 5000;
/** Two merged gestures that differ from a factor of 1 by less than this cancel each other out. */
const SAME_SCALE = 1e-12;
/** Up to this scale a page counts as not zoomed. */
const UNZOOMED_SCALE = 1.001;

export interface PinchGesture extends Point {
  scaleFactor: number;
}

const clampScale = (factor: number): number =>
  Math.min(MAX_PINCH_SCALE_FACTOR, Math.max(MIN_PINCH_SCALE_FACTOR, factor));

export class Pinches {
  readonly #document: TabDocument;
  /** The engine has been told to let the document be zoomed. */
  #isUnlocked = false;
  #isZoomed = false;
  #running: Promise<void> | undefined;
  #next: PinchGesture | undefined;
  /** The gesture under way. One that has timed out may no longer change the state. */
  #latest: symbol | undefined;

  constructor(document: TabDocument) {
    this.#document = document;
  }

  /** Resolves when the gesture is over, together with those merged into it. Never rejects. */
  async pinch({ x, y, scaleFactor }: PinchGesture): Promise<void> {
    if (!Number.isFinite(scaleFactor) || scaleFactor <= 0) return;
    const factor = clampScale(scaleFactor);
    if (factor === 1 || !this.#canPinch) return;
    if (this.#running) {
      const waiting = this.#next?.scaleFactor ?? 1;
      this.#next = { x, y, scaleFactor: clampScale(waiting * factor) };
    } else {
      const pinch = { x, y, scaleFactor: factor };
      this.#running = this.#pinchWhileAsked(pinch);
    }
    return this.#running;
  }

  get #canPinch(): boolean {
    const { isLive, tab } = this.#document;
    return isLive && !tab.entry.guest.isCrashed() && tab.session.hasDocument;
  }

  async #pinchWhileAsked(first: PinchGesture): Promise<void> {
    for (let pinch: PinchGesture | undefined = first; pinch; ) {
      const isInTime = await this.#pinchInTime(pinch);
      pinch = isInTime && this.#canPinch ? this.#next : undefined;
      this.#next = undefined;
      if (pinch && Math.abs(pinch.scaleFactor - 1) < SAME_SCALE) pinch = undefined;
    }
    this.#running = undefined;
  }

  async #pinchInTime(pinch: PinchGesture): Promise<boolean> {
    const gesture = Symbol();
    this.#latest = gesture;
    const isLive = () => this.#latest === gesture && this.#canPinch;
    const done = this.#gesture(pinch, isLive).then(
      () => true,
      () => true,
    );
    const isInTime = await within(this.#document.tab.controller.pinchTimeoutMs, done);
    this.#latest = undefined;
    return isInTime ?? false;
  }

  async #gesture({ x, y, scaleFactor }: PinchGesture, isLive: () => boolean): Promise<void> {
    const { entry, input, session } = this.#document.tab;
    if (!this.#isUnlocked) {
      const unlocked = entry.guest.setVisualZoomLevelLimits(1, MAX_PINCH_SCALE_FACTOR);
      const isUnlocked = await unlocked.then(
        () => true,
        () => false,
      );
      if (!isLive()) return;
      this.#isUnlocked = isUnlocked;
    }
    const point = input.clamp(x, y);
    const send = (anchor: Point) =>
      session.send('Input.synthesizePinchGesture', {
        ...anchor,
        scaleFactor,
        relativeSpeed: PINCH_RELATIVE_SPEED_PX_PER_S,
      });
    if (!this.#isZoomed) {
      try {
        await send(point);
        if (isLive()) this.#isZoomed = scaleFactor > 1;
        return;
      } catch (error) {
        if (!/position out of bounds/i.test(String(error)) || !isLive()) return;
      }
    }
    const viewport = await this.#readViewport();
    if (!isLive()) return;
    const { scale } = viewport;
    await send(scale > 1 ? anchorIn(viewport, point) : point).catch(() => {});
    if (isLive()) this.#isZoomed = scale > UNZOOMED_SCALE || scaleFactor > 1;
  }

  async #readViewport(): Promise<Viewport> {
    const { session } = this.#document.tab;
    const metrics = (await session.send('Page.getLayoutMetrics').catch(() => undefined)) as
      | Partial<Protocol.Page.GetLayoutMetricsResponse>
      | undefined;
    const viewport = metrics?.cssVisualViewport ?? metrics?.visualViewport;
    const { scale = 1, clientWidth = 0, clientHeight = 0 } = viewport ?? {};
    const isZoomed = Number.isFinite(scale) && scale > 1;
    return { scale: isZoomed ? scale : 1, clientWidth, clientHeight };
  }
}

type Viewport = Pick<Protocol.Page.VisualViewport, 'clientWidth' | 'clientHeight'> & {
  scale: number;
};

/** Converts a point for the engine, which counts in the larger pixels of a zoomed page. */
function anchorIn({ scale, clientWidth, clientHeight }: Viewport, { x, y }: Point): Point {
  const anchor = (value: number, length: number) => {
    const scaled = Math.max(0, Math.floor(value / scale));
    return length >= 1 ? Math.min(scaled, Math.floor(length) - 1) : scaled;
  };
  return { x: anchor(x, clientWidth), y: anchor(y, clientHeight) };
}
