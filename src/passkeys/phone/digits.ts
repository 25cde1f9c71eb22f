/**
 * Bytes that are written as one number. The hybrid transport encodes bytes as decimal digits, since a QR code
 * packs three digits in ten bits.
 */
const CHUNK_SIZE = 7;
const CHUNK_DIGITS = 17;
/** Number of digits of a last chunk of 0 to 6 bytes. */
const PARTIAL_CHUNK_DIGITS = [0, 3, 5, 8, 10, 13, 15];

export function digitEncode(bytes: Uint8Array): string {
  let digits = '';
  for (let at = 0; at < bytes.length; at += CHUNK_SIZE) {
    const chunk = bytes.subarray(at, at + CHUNK_SIZE);
    const width = PARTIAL_CHUNK_DIGITS[chunk.length] ?? CHUNK_DIGITS;
    digits += littleEndian(chunk).toString().padStart(width, '0');
  }
  return digits;
}

export function digitDecode(digits: string): Buffer {
  if (!/^[0-9]*$/.test(digits)) {
    throw new Error('Digit-encoded input contains non-digit characters');
  }
  const lastSize = PARTIAL_CHUNK_DIGITS.indexOf(digits.length % CHUNK_DIGITS);
  if (lastSize < 0) throw new Error(`Invalid digit-encoded length: ${digits.length}`);
  const chunks: Buffer[] = [];
  for (let at = 0; at < digits.length; at += CHUNK_DIGITS) {
    const chunk = digits.slice(at, at + CHUNK_DIGITS);
    const full = chunk.length === CHUNK_DIGITS;
    const value = BigInt(chunk);
    const size = full ? CHUNK_SIZE : lastSize;
    if (value >> BigInt(8 * size)) {
      throw new Error(
        full
          ? 'Decoded digit chunk overflows 7 bytes'
          : 'Decoded partial digit chunk overflows remaining bytes',
      );
    }
    const bytes = Buffer.alloc(8);
    bytes.writeBigUInt64LE(value);
    chunks.push(bytes.subarray(0, size));
  }
  return Buffer.concat(chunks);
}

function littleEndian(chunk: Uint8Array): bigint {
  const bytes = Buffer.alloc(8);
  bytes.set(chunk);
  return bytes.readBigUInt64LE();
}
