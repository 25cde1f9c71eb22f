import { errorCorrectionCodewords, generatorPolynomial } from './reedSolomon.ts';

export type QrErrorCorrectionLevel = 'L' | 'M' | 'Q' | 'H';

export const MAX_QR_VERSION = 40;

// The standard's block table: one entry for each version.
// biome-ignore format: a table
const EC_CODEWORDS_PER_BLOCK: Record<QrErrorCorrectionLevel, readonly number[]> = {
  L: [7, 10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28, 28, 28, 30, 30, 26, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30],
  M: [10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26, 26, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28],
  Q: [13, 22, 18, 26, 18, 24, 18, 22, 20, 24, 28, 26, 24, 20, 30, 24, 28, 28, 26, 30, 28, 30, 30, 30, 30, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30],
  H: [17, 28, 22, 16, 22, 28, 26, 26, 24, 28, 24, 28, 22, 24, 24, 30, 28, 28, 26, 28, 30, 24, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30],
};
// biome-ignore format: a table
const BLOCKS: Record<QrErrorCorrectionLevel, readonly number[]> = {
  L: [1, 1, 1, 1, 1, 2, 2, 2, 2, 4, 4, 4, 4, 4, 6, 6, 6, 6, 7, 8, 8, 9, 9, 10, 12, 12, 12, 13, 14, 15, 16, 17, 18, 19, 19, 20, 21, 22, 24, 25],
  M: [1, 1, 1, 2, 2, 4, 4, 4, 5, 5, 5, 8, 9, 9, 10, 10, 11, 13, 14, 16, 17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33, 35, 37, 38, 40, 43, 45, 47, 49],
  Q: [1, 1, 2, 2, 4, 4, 6, 6, 8, 8, 8, 10, 12, 16, 12, 17, 16, 18, 21, 20, 23, 23, 25, 27, 29, 34, 34, 35, 38, 40, 43, 45, 48, 51, 53, 56, 59, 62, 65, 68],
  H: [1, 1, 2, 4, 4, 4, 5, 6, 8, 8, 11, 11, 16, 16, 18, 16, 19, 21, 25, 25, 25, 34, 30, 32, 35, 37, 40, 42, 45, 48, 51, 54, 57, 60, 63, 66, 70, 74, 77, 81],
};

const PADDING = [0xec, 0x11];

/** A part of the text in one encoding mode. Its payload is a list of [value, width in bits]. */
interface Segment {
  mode: number;
  count: number;
  /** Width in bits of the count field in versions 1 to 9, 10 to 26 and 27 to 40. */
  countWidths: readonly [number, number, number];
  payload: [number, number][];
}

interface QrCodewords {
  version: number;
  /** Data and error correction codewords, in the order in which they are drawn. */
  codewords: Uint8Array;
}

/** Encodes the text for the smallest version that holds it. */
export function encodeQrCodewords(
  text: string,
  level: QrErrorCorrectionLevel,
  minVersion: number,
): QrCodewords {
  const segments = segmentText(text);
  for (let version = minVersion; version <= MAX_QR_VERSION; version++) {
    const capacity = blocksOf(version, level).dataCodewords;
    if (bitLength(segments, version) > 8 * capacity) continue;
    const data = writeSegments(segments, version, capacity);
    return { version, codewords: withErrorCorrection(data, version, level) };
  }
  throw new Error('Data too long for QR code');
}

/** Splits the text so that digits at its end become a numeric segment, which takes less than half the space. */
function segmentText(text: string): Segment[] {
  if (/^[0-9]+$/.test(text)) return [numericSegment(text)];
  const [, words, digits] = /^([^0-9]+)([0-9]{12,})$/.exec(text) ?? [];
  return words && digits ? [byteSegment(words), numericSegment(digits)] : [byteSegment(text)];
}

function byteSegment(text: string): Segment {
  const bytes = Buffer.from(text);
  return {
    mode: 0b0100,
    count: bytes.length,
    countWidths: [8, 16, 16],
    payload: Array.from(bytes, (byte) => [byte, 8]),
  };
}

function numericSegment(digits: string): Segment {
  return {
    mode: 0b0001,
    count: digits.length,
    countWidths: [10, 12, 14],
    payload: Array.from(digits.match(/.{1,3}/g)!, (group) => [Number(group), 3 * group.length + 1]),
  };
}

function countWidth(segment: Segment, version: number): number {
  return segment.countWidths[version < 10 ? 0 : version < 27 ? 1 : 2];
}

function bitLength(segments: Segment[], version: number): number {
  let bits = 0;
  for (const segment of segments) {
    bits += 4 + countWidth(segment, version);
    for (const [, width] of segment.payload) bits += width;
  }
  return bits;
}

function writeSegments(segments: Segment[], version: number, capacity: number): Uint8Array {
  const data = new Uint8Array(capacity);
  let length = 0;
  const write = (value: number, width: number) => {
    for (let bit = width - 1; bit >= 0; bit--, length++) {
      if ((value >> bit) & 1) data[length >> 3]! |= 0x80 >> (length & 7);
    }
  };
  for (const segment of segments) {
    write(segment.mode, 4);
    write(segment.count, countWidth(segment, version));
    for (const [value, width] of segment.payload) write(value, width);
  }
  // The data ends with up to four zero bits, and more zeros up to the next whole byte.
  const used = Math.min(capacity, Math.ceil((length + 4) / 8));
  for (let at = used; at < capacity; at++) data[at] = PADDING[(at - used) % 2]!;
  return data;
}

function withErrorCorrection(
  data: Uint8Array,
  version: number,
  level: QrErrorCorrectionLevel,
): Uint8Array {
  const { total, blocks, ecPerBlock } = blocksOf(version, level);
  const generator = generatorPolynomial(ecPerBlock);
  const shortBlocks = blocks - (total % blocks);
  const shortLength = Math.floor(total / blocks) - ecPerBlock;
  const codewords = new Uint8Array(total);
  let read = 0;
  for (let block = 0; block < blocks; block++) {
    const length = shortLength + (block < shortBlocks ? 0 : 1);
    const blockData = data.subarray(read, read + length);
    read += length;
    for (let i = 0; i < length; i++) {
      // Short blocks have no codeword in the last round.
      const skipped = i === shortLength ? shortBlocks : 0;
      codewords[i * blocks + block - skipped] = blockData[i]!;
    }
    const correction = errorCorrectionCodewords(blockData, generator);
    for (let i = 0; i < ecPerBlock; i++) {
      codewords[data.length + i * blocks + block] = correction[i]!;
    }
  }
  return codewords;
}

function blocksOf(version: number, level: QrErrorCorrectionLevel) {
  const total = Math.floor(dataModules(version) / 8);
  const blocks = BLOCKS[level][version - 1]!;
  const ecPerBlock = EC_CODEWORDS_PER_BLOCK[level][version - 1]!;
  return { total, blocks, ecPerBlock, dataCodewords: total - blocks * ecPerBlock };
}

/** Number of modules that are left for data beside the fixed patterns and the format and version information. */
function dataModules(version: number): number {
  const modules = (16 * version + 128) * version + 64;
  if (version === 1) return modules;
  const alignments = Math.floor(version / 7) + 2;
  const withoutAlignments = modules - (25 * alignments - 10) * alignments + 55;
  return version < 7 ? withoutAlignments : withoutAlignments - 36;
}
