/** Sizes and pictures of a page in an invisible browser. */
import { parseJpegDimensions } from '../browserStream/tabs/jpeg.ts';

export interface Viewport {
  width: number;
  height: number;
  deviceScaleFactor: number;
}

/** How far a frame may be off: the browser rounds. */
const DEVICE_TOLERANCE = 2;
const PIXEL_TOLERANCE = 6;

/** Whether a frame was taken before the page had its present size. Without a size it counts as new. */
export function isScreencastFrameStale(
  { width, height, deviceScaleFactor }: Viewport,
  jpeg: string,
  { deviceWidth = 0, deviceHeight = 0 }: { deviceWidth?: number; deviceHeight?: number },
): boolean {
  const isOff = (seen: number, wanted: number, tolerance: number) =>
    seen > 0 && Math.abs(seen - wanted) > tolerance;
  if (isOff(deviceWidth, width, DEVICE_TOLERANCE)) return true;
  if (isOff(deviceHeight, height, DEVICE_TOLERANCE)) return true;
  const { widthPx = 0, heightPx = 0 } = parseJpegDimensions(Buffer.from(jpeg, 'base64')) ?? {};
  const pixels = (length: number) => Math.round(length * deviceScaleFactor);
  return (
    isOff(widthPx, pixels(width), PIXEL_TOLERANCE) ||
    isOff(heightPx, pixels(height), PIXEL_TOLERANCE)
  );
}

/** The smallest window with room for the viewport and the browser's own parts. */
export const windowBoundsFor = ({ width, height }: Pick<Viewport, 'width' | 'height'>) => ({
  width: Math.max(500, width + 64),
  height: Math.max(500, height + 200),
});

/** Empty for what is no web address. */
export function httpOrigin(url: string): string {
  const { protocol, origin } = URL.parse(url) ?? {};
  return origin && /^https?:$/.test(protocol ?? '') ? origin : '';
}

export const clampInt = (value: unknown, min: number, max: number, fallback: number): number =>
  Number.isFinite(value) ? clamp(Math.round(value as number), min, max) : fallback;

/** Pixels for each DIP. */
export const clampDpr = (value: unknown, fallback: number): number =>
  Number.isFinite(value) && (value as number) > 0 ? clamp(value as number, 1, 3) : fallback;

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
