/**
 * Converts the Hub page's CSS pixels into the DIP of its window: one pixel is as many DIP as the page's
 * zoom factor says.
 */
import type { Rectangle, WebContents } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import type { WcvCdpMouseParams } from '../stack/protocolInput.ts';
import { MAX_VIEWPORT_DIMENSION } from '../stack/viewportSizes.ts';
import type { WcvBoundsOptions } from '../tabs/tab.ts';

const isNumber = (value: unknown): value is number => Number.isFinite(value);

export function hubZoomFactor(page: WebContents): number {
  const factor = page.isDestroyed() ? 1 : page.getZoomFactor();
  return isNumber(factor) && factor > 0 ? factor : 1;
}

/** Rounds the edges instead of the sizes, so that the right and bottom ones stay where the page has them. */
export function hubCssToDip(slot: unknown, factor: number): Rectangle {
  if (!isRecord(slot)) throw new Error('Invalid WCV bounds');
  const bounds = slot as unknown as Rectangle;
  if (factor === 1) return bounds;
  const x = Math.round(bounds.x * factor);
  const y = Math.round(bounds.y * factor);
  const right = Math.round((bounds.x + bounds.width) * factor);
  const bottom = Math.round((bounds.y + bounds.height) * factor);
  return { x, y, width: right - x, height: bottom - y };
}

export function hubCssBoundsOptionsToDip(
  options: unknown,
  factor: number,
): WcvBoundsOptions | undefined {
  if (!isRecord(options)) return undefined;
  const length = (value: unknown) =>
    isNumber(value) && value > 0 ? Math.min(MAX_VIEWPORT_DIMENSION, Math.round(value * factor)) : 0;
  const contentWidth = length(options.contentWidth);
  const contentHeight = length(options.contentHeight);
  const { isTransitioning } = options;
  const converted: WcvBoundsOptions = {
    ...(contentWidth && { contentWidth }),
    ...(contentHeight && { contentHeight }),
    ...(typeof isTransitioning === 'boolean' && { isTransitioning }),
  };
  return Object.keys(converted).length > 0 ? converted : undefined;
}

/** Converts the pointer's position and the wheel's deltas. Negative positions are left to be clamped. */
export function hubCssMouseToDip(params: WcvCdpMouseParams, factor: number): WcvCdpMouseParams {
  if (factor === 1) return params;
  const converted = { ...params };
  for (const axis of ['x', 'y', 'deltaX', 'deltaY'] as const) {
    const value = params[axis];
    const isDistance = axis.startsWith('delta');
    if (isNumber(value) && (isDistance || value >= 0)) converted[axis] = Math.round(value * factor);
  }
  return converted;
}
