/** Makes data URLs of icons, which the Hub page can show at once. */
import { nativeImage } from 'electron';

/** Bytes of the largest icon that goes into a data URL as it is. Others are scaled down first. */
const MAX_INLINE_FAVICON_BYTES = 8 * 1024;
/** Length of a data URL: base64 writes three bytes in four characters, and the rest is for the MIME type. */
const MAX_FAVICON_DATA_URL_LENGTH = Math.ceil((MAX_INLINE_FAVICON_BYTES * 4) / 3) + 64;
/** Pixels of the largest icon that is decoded: a few bytes can declare a picture that would fill the memory. */
const MAX_UNPACKED_PIXELS = 4096 * 4096;
const SHOWN_SIZE = { width: 32, height: 32 };

const SVG = 'image/svg+xml';
const IMAGE_MAGIC_MIME: readonly [start: string, mime: string][] = [
  ['\0\0\u0001\0', 'image/x-icon'],
  ['\0\0\u0002\0', 'image/x-icon'],
  ['\u0089PNG', 'image/png'],
  ['GIF8', 'image/gif'],
  ['\u00ff\u00d8\u00ff', 'image/jpeg'],
];

export const isInlineIcon = (url: string): boolean =>
  url.startsWith('data:image/') && url.length <= MAX_FAVICON_DATA_URL_LENGTH;

/** The icon's MIME type: the server's, if that is an image type, else one guessed from the first bytes. */
export function sniffImageMimeType(contentType: string | null, bytes: Buffer): string | undefined {
  const declared = contentType?.split(';')[0]?.trim().toLowerCase();
  if (declared && /^image\/[\w.+-]+$/.test(declared)) return declared;
  const start = bytes.toString('latin1', 0, 12);
  const known = IMAGE_MAGIC_MIME.find(([magic]) => start.startsWith(magic));
  if (known) return known[1];
  if (/^RIFF.{4}WEBP/s.test(start)) return 'image/webp';
  return /^\s*<svg/i.test(bytes.toString('utf8', 0, 256)) ? SVG : undefined;
}

/** The icon as a data URL, or undefined if it is too large or can't be decoded. */
export function encodeFaviconBufferToDataUrl(bytes: Buffer, mime: string): string | undefined {
  if (bytes.length === 0) return undefined;
  const dataUrl =
    bytes.length <= MAX_INLINE_FAVICON_BYTES
      ? `data:${mime};base64,${bytes.toString('base64')}`
      : scaledDown(bytes, mime);
  return dataUrl !== undefined && isInlineIcon(dataUrl) ? dataUrl : undefined;
}

function scaledDown(bytes: Buffer, mime: string): string | undefined {
  if (mime === SVG || !(declaredPixels(bytes) <= MAX_UNPACKED_PIXELS)) return undefined;
  const image = nativeImage.createFromBuffer(bytes);
  return image.isEmpty() ? undefined : image.resize(SHOWN_SIZE).toDataURL();
}

/** Pixels that the icon says it has, for the formats that Electron decodes: PNG and JPEG. */
function declaredPixels(bytes: Buffer): number {
  if (bytes.toString('latin1', 1, 4) === 'PNG') {
    return bytes.readUInt32BE(16) * bytes.readUInt32BE(20);
  }
  // A JPEG is a list of segments, each with its length. Those of a few kinds hold the picture's size.
  for (let at = 2; at + 9 <= bytes.length; at += 2 + bytes.readUInt16BE(at + 2)) {
    const kind = bytes.readUInt16BE(at);
    const isFrame = kind >= 0xffc0 && kind <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(kind);
    if (isFrame) return bytes.readUInt16BE(at + 5) * bytes.readUInt16BE(at + 7);
  }
  return Number.NaN;
}
