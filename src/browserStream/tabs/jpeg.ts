/** The size of a JPEG in pixels, read from its first frame header; undefined if the data is no valid JPEG. */
export function parseJpegDimensions(
  jpeg: Uint8Array,
): { widthPx: number; heightPx: number } | undefined {
  const data = new DataView(jpeg.buffer, jpeg.byteOffset, jpeg.byteLength);
  const end = jpeg.length;
  if (end < 2 || data.getUint16(0) !== 0xffd8) return undefined;
  for (let at = 2; at < end; ) {
    if (jpeg[at] !== 0xff) return undefined;
    while (jpeg[at] === 0xff) at++;
    const marker = jpeg[at++];
    if (marker === undefined || [0x00, 0xd9, 0xda].includes(marker)) return undefined;
    // These markers have no length.
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue;
    // The length includes its own two bytes.
    const length = at + 2 <= end ? data.getUint16(at) : 0;
    if (length < 2 || at + length > end) return undefined;
    const isFrameHeader = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (!isFrameHeader) {
      at += length;
      continue;
    }
    const components = length >= 8 ? data.getUint8(at + 7) : 0;
    if (components === 0 || length !== 8 + 3 * components) return undefined;
    const [heightPx, widthPx] = [data.getUint16(at + 3), data.getUint16(at + 5)];
    return widthPx && heightPx ? { widthPx, heightPx } : undefined;
  }
  return undefined;
}
