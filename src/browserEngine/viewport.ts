/** Viewport sizes and screencast frames of pages in a headless browser. */
import { parseJpegDimensions } from '../browserStream/tabs/jpeg.ts';

export interface Viewport {
  width: number;
  height: number;
  deviceScaleFactor: number;
}

/** DIP by which a frame's reported size may differ from the viewport's, as the browser rounds. */
const DEVICE_TOLERANCE = 2;
/** Pixels by which a frame's real size may differ. */
const PIXEL_TOLERANCE = 6;

/** Whether a frame was taken before the page had its present size. A frame without a size counts as new. */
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

/** The smallest window that has room for the viewport and the browser's toolbars. */
export const windowBoundsFor = ({ width, height }: Pick<Viewport, 'width' | 'height'>) => ({
  width: Math.max(500, width + 64),
  height: Math.max(500, height + 200),
});

/** The origin of an http or https address, else ''. */
export function httpOrigin(url: string): string {
  const { protocol, origin } = URL.parse(url) ?? {};
  return origin && /^https?:$/.test(protocol ?? '') ? origin : '';
}

export const clampInt = (value: unknown, min: number, max: number, fallback: number): number =>
  Number.isFinite(value) ? clamp(Math.round(value as number), min, max) : fallback;

/** Limits a device pixel ratio to 1 to 3. */
export const clampDpr = (value: unknown, fallback: number): number =>
  Number.isFinite(value) && (value as number) > 0 ? clamp(value as number, 1, 3) : fallback;

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
