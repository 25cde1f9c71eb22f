/** Encodes screenshots of a tab for viewers without a live stream. */
import type { NativeImage, Size } from 'electron';
import type { BlobInit } from '../../actuator/contract.ts';
import { MAX_BLOB_BYTES } from '../wire/wireLimits.ts';
import { parseJpegDimensions } from './jpeg.ts';

const JPEG_QUALITY = 80;
/** Quality for a second attempt, when the JPEG has too many bytes. */
const FALLBACK_JPEG_QUALITY = 50;

/**
 * The image as a JPEG of at most these sides in pixels; undefined if that isn't possible. Only the JPEG
 * tells how many pixels the platform makes of an image, so a guess comes first: nearly always one encoding
 * does.
 */
export function encodeBoundedJpeg(captured: NativeImage, caps: Size): BlobInit | undefined {
  const factor = Math.max(1, ...captured.getScaleFactors());
  const expected = scale(captured.getSize(), factor, Math.round);
  let image = fits(expected, caps) ? captured : resize(captured, fitFloor(expected, caps));
  let frame = encode(image, JPEG_QUALITY);
  if (frame && !fits(frame.size, caps) && image === captured) {
    image = resize(captured, fitFloor(frame.size, caps));
    frame = encode(image, JPEG_QUALITY);
  }
  if (frame && !fits(frame.size, caps)) {
    // On a high-resolution display the resized image, too, has several pixels for each DIP.
    const perPixel = image.getSize().width / frame.size.width;
    image = resize(captured, scale(fitFloor(frame.size, caps), perPixel, Math.floor));
    frame = encode(image, JPEG_QUALITY);
  }
  if (frame && frame.data.length > MAX_BLOB_BYTES) frame = encode(image, FALLBACK_JPEG_QUALITY);
  if (!frame || !fits(frame.size, caps) || frame.data.length > MAX_BLOB_BYTES) return undefined;
  const { data, size } = frame;
  const [widthPx, heightPx] = [size.width, size.height];
  return { name: 'frame.jpg', mimeType: 'image/jpeg', data, widthPx, heightPx };
}

function encode(image: NativeImage, quality: number): { data: Buffer; size: Size } | undefined {
  const data = image.toJPEG(quality);
  const pixels = parseJpegDimensions(data);
  return pixels && { data, size: { width: pixels.widthPx, height: pixels.heightPx } };
}

const fits = (size: Size, caps: Size): boolean =>
  size.width <= caps.width && size.height <= caps.height;

const resize = (image: NativeImage, size: Size): NativeImage =>
  image.resize({ ...size, quality: 'good' });

const scale = ({ width, height }: Size, factor: number, round: (side: number) => number): Size => ({
  width: Math.max(1, round(width * factor)),
  height: Math.max(1, round(height * factor)),
});

/** The largest whole size of the same proportions within the caps. */
function fitFloor({ width, height }: Size, caps: Size): Size {
  const isWide = caps.width * height <= caps.height * width;
  const [cap, side] = isWide ? [caps.width, width] : [caps.height, height];
  // Multiplied first, as that is exact: the limited side must come out as its cap.
  const fit = (length: number) => Math.max(1, Math.floor((length * cap) / side));
  return { width: fit(width), height: fit(height) };
}
