/** Pinch gestures on a tab: one at a time, and those that come meanwhile become one. */
import type { Protocol } from 'devtools-protocol';
import type { Point } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import { within } from '../../util/within.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { PinchGesture, WcvZOrderTabRecord } from './zOrderState.ts';

const MIN_PINCH_SCALE_FACTOR = 0.25;
const MAX_PINCH_SCALE_FACTOR = 4;
const PINCH_RELATIVE_SPEED_PX_PER_S = 5000;
/** Two gestures can cancel each other out but for a rounding error. */
const SAME_SCALE = 1e-12;
const UNZOOMED_SCALE = 1.001;

const clampScale = (factor: number): number =>
  Math.min(MAX_PINCH_SCALE_FACTOR, Math.max(MIN_PINCH_SCALE_FACTOR, factor));

/** Done when the pinch that it joined or began is over; never fails. */
export async function synthesizePinchGesture(
  controller: WcvZOrderController,
  tabKey: string,
  params: PinchGesture,
): Promise<void> {
  if (controller.disposed || !isRecord(params)) return;
  if (!Number.isFinite(params.scaleFactor) || params.scaleFactor <= 0) return;
  const scaleFactor = clampScale(params.scaleFactor);
  const entry = controller.registry.getEntry(tabKey);
  if (scaleFactor === 1 || !entry || !canPinch(entry)) return;

  const rec = controller.ensureRecord(entry);
  const { x, y } = params;
  if (rec.pinchInFlight) {
    const queued = rec.queuedPinch?.scaleFactor ?? 1;
    rec.queuedPinch = { x, y, scaleFactor: clampScale(queued * scaleFactor) };
    return rec.pinchInFlight;
  }
  const pinchWhileAsked = async () => {
    for (let pinch: PinchGesture | undefined = { x, y, scaleFactor }; pinch; ) {
      const isInTime = await pinchOnce(controller, entry, rec, pinch);
      if (rec.pinchInFlight !== work) return;
      pinch = isInTime && canPinch(entry) ? rec.queuedPinch : undefined;
      rec.queuedPinch = undefined;
      if (pinch && Math.abs(pinch.scaleFactor - 1) < SAME_SCALE) pinch = undefined;
    }
    rec.pinchInFlight = undefined;
  };
  const work = pinchWhileAsked();
  rec.pinchInFlight = work;
  return work;
}

const canPinch = ({ crashed, guest }: WcvTabEntry): boolean =>
  !crashed && !guest.isDestroyed() && !guest.isCrashed() && guest.getURL().trim() !== '';

/** Whether the gesture came to its end in time. */
async function pinchOnce(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  pinch: PinchGesture,
): Promise<boolean> {
  const { tabKey } = entry;
  const { visualZoomGen } = rec;
  let isOver = false;
  const isLive = () =>
    !isOver &&
    !controller.disposed &&
    rec.visualZoomGen === visualZoomGen &&
    controller.tabStates.get(tabKey) === rec &&
    controller.registry.getEntry(tabKey) === entry &&
    canPinch(entry);
  const gesture = new Gesture(controller, entry, rec, pinch, isLive);
  const done = gesture.run().catch(() => {});
  const isInTime = await within(
    controller.pinchTimeoutMs,
    done.then(() => true),
  );
  isOver = true;
  return isInTime ?? false;
}

/** One pinch. Whatever it learns after a wait counts only while it is live. */
class Gesture {
  #controller: WcvZOrderController;
  #entry: WcvTabEntry;
  #rec: WcvZOrderTabRecord;
  #pinch: PinchGesture;
  #isLive: () => boolean;

  constructor(
    controller: WcvZOrderController,
    entry: WcvTabEntry,
    rec: WcvZOrderTabRecord,
    pinch: PinchGesture,
    isLive: () => boolean,
  ) {
    this.#controller = controller;
    this.#entry = entry;
    this.#rec = rec;
    this.#pinch = pinch;
    this.#isLive = isLive;
  }

  async run(): Promise<void> {
    const rec = this.#rec;
    if (!rec.visualZoomUnlocked) {
      const isUnlocked = await this.#entry.guest
        .setVisualZoomLevelLimits(1, MAX_PINCH_SCALE_FACTOR)
        .then(() => true)
        .catch(() => false);
      if (!this.#isLive()) return;
      rec.visualZoomUnlocked = isUnlocked;
    }
    const { x, y, scaleFactor } = this.#pinch;
    const point = this.#controller.clampMousePointToViewport(this.#entry, x, y);
    if (rec.pinchZoomed) return this.#pinchZoomedPage(point);
    try {
      await this.#send(point);
      if (this.#isLive() && scaleFactor > 1) rec.pinchZoomed = true;
    } catch (error) {
      if (!/position out of bounds/i.test(String(error)) || !this.#isLive()) return;
      await this.#pinchZoomedPage(point);
    }
  }

  /** In a zoomed page the engine wants the point in the page's own, larger pixels. */
  async #pinchZoomedPage(point: Point): Promise<void> {
    const rec = this.#rec;
    const { tabKey } = this.#entry;
    const metrics = (await this.#controller
      .sendCdp(tabKey, 'Page.getLayoutMetrics')
      .catch(() => undefined)) as Partial<Protocol.Page.GetLayoutMetricsResponse> | undefined;
    if (!this.#isLive()) return;
    const viewport = metrics?.cssVisualViewport ?? metrics?.visualViewport;
    const given = viewport?.scale ?? 1;
    const scale = Number.isFinite(given) && given > 1 ? given : 1;
    const anchor = (value: number, length = 0) => {
      const scaled = Math.max(0, Math.floor(value / scale));
      return Number.isFinite(length) && length >= 1
        ? Math.min(scaled, Math.floor(length) - 1)
        : scaled;
    };
    const scaled = {
      x: anchor(point.x, viewport?.clientWidth),
      y: anchor(point.y, viewport?.clientHeight),
    };
    await this.#send(scale > 1 ? scaled : point).catch(() => {});
    if (!this.#isLive()) return;
    rec.pinchZoomed = scale > UNZOOMED_SCALE || this.#pinch.scaleFactor > 1;
  }

  #send(point: Point): Promise<unknown> {
    return this.#controller.sendCdp(this.#entry.tabKey, 'Input.synthesizePinchGesture', {
      ...point,
      scaleFactor: this.#pinch.scaleFactor,
      relativeSpeed: PINCH_RELATIVE_SPEED_PX_PER_S,
    });
  }
}
