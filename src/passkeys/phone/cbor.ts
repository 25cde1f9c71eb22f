export type CborKey = number | bigint | string;
export type CborValue =
  | null
  | boolean
  | number
  | bigint
  | string
  | Uint8Array
  | readonly CborValue[]
  | ReadonlyMap<CborKey, CborValue>;

const MAX_CBOR_DEPTH = 16;
const MAX_CBOR_COLLECTION_ITEMS = 1024;

/**
 * Encodes a value in the canonical form of CTAP2: shortest heads, definite lengths, maps sorted by their
 * encoded keys.
 */
export function encodeCbor(value: CborValue): Buffer {
  if (value === null) return Buffer.of(0xf6);
  switch (typeof value) {
    case 'boolean':
      return Buffer.of(value ? 0xf5 : 0xf4);
    case 'number':
      if (!Number.isInteger(value)) {
        throw new Error('Floating-point CBOR values are not supported');
      }
      return encodeInteger(BigInt(value));
    case 'bigint':
      return encodeInteger(value);
    case 'string': {
      const text = Buffer.from(value);
      return Buffer.concat([encodeCborHeader(3, text.length), text]);
    }
    default:
      // Bytes, arrays and maps follow.
      break;
  }
  if (value instanceof Uint8Array) return Buffer.concat([encodeCborHeader(2, value.length), value]);
  if (value instanceof Map) return encodeMap(value);
  if (Array.isArray(value)) {
    return Buffer.concat([encodeCborHeader(4, value.length), ...value.map(encodeCbor)]);
  }
  throw new Error(`Unsupported CBOR value type: ${typeof value}`);
}

function encodeInteger(value: bigint): Buffer {
  return value < 0n ? encodeCborHeader(1, -1n - value) : encodeCborHeader(0, value);
}

function encodeMap(map: ReadonlyMap<CborKey, CborValue>): Buffer {
  const pairs = Array.from(map, ([key, value]) => [encodeCbor(key), encodeCbor(value)] as const);
  // Shorter keys come first, whatever their bytes.
  pairs.sort(([a], [b]) => a.length - b.length || Buffer.compare(a, b));
  return Buffer.concat([encodeCborHeader(5, map.size), ...pairs.flat()]);
}

function encodeCborHeader(majorType: number, argument: number | bigint): Buffer {
  const head = majorType << 5;
  if (argument < 24) return Buffer.of(head | Number(argument));
  if (argument <= 0xff) return Buffer.of(head | 24, Number(argument));
  const header = Buffer.alloc(9);
  if (argument <= 0xffff) {
    header[0] = head | 25;
    return header.subarray(0, header.writeUInt16BE(Number(argument), 1));
  }
  if (argument <= 0xffff_ffff) {
    header[0] = head | 26;
    return header.subarray(0, header.writeUInt32BE(Number(argument), 1));
  }
  header[0] = head | 27;
  return header.subarray(0, header.writeBigUInt64BE(BigInt(argument), 1));
}

/** Decodes the single item that fills the bytes from `offset` to their end. */
export function decodeCbor(bytes: Uint8Array, offset = 0): CborValue {
  const reader = new CborReader(bytes.subarray(offset));
  const value = reader.readItem(0);
  if (!reader.atEnd) throw new Error('Trailing bytes after top-level CBOR value');
  return value;
}

/** Reads the subset of CBOR that CTAP2 messages use. The sender isn't trusted, so every length is checked first. */
class CborReader {
  readonly #bytes: Buffer;
  #offset = 0;

  constructor(bytes: Uint8Array) {
    this.#bytes = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  }

  get atEnd(): boolean {
    return this.#offset === this.#bytes.length;
  }

  readItem(depth: number): CborValue {
    if (depth > MAX_CBOR_DEPTH) {
      throw new Error(`CBOR nesting depth exceeds maximum (${MAX_CBOR_DEPTH})`);
    }
    if (this.atEnd) throw new Error('Unexpected end of CBOR buffer');
    const head = this.#bytes[this.#offset++]!;
    const majorType = head >> 5;
    const info = head & 0x1f;
    const argument = this.#readArgument(info);
    switch (majorType) {
      case 0:
        return argument;
      case 1:
        return -1 - argument;
      case 2:
        return Buffer.from(this.#take(argument, 'byte string'));
      case 3:
        return this.#take(argument, 'text string').toString();
      case 4:
        return this.#readArray(argument, depth);
      case 5:
        return this.#readMap(argument, depth);
      case 7:
        return simpleValue(info);
      default:
        throw new Error(`Unsupported CBOR major type: ${majorType}`);
    }
  }

  #readArgument(info: number): number {
    if (info < 24) return info;
    if (info > 27) throw new Error(`Unsupported CBOR additional info: ${info}`);
    const size = 2 ** (info - 24);
    const bytes = this.#take(size, `uint${size * 8}`);
    if (size < 8) return bytes.readUIntBE(0, size);
    const argument = bytes.readBigUInt64BE();
    if (argument > Number.MAX_SAFE_INTEGER) throw new Error('CBOR uint64 exceeds MAX_SAFE_INTEGER');
    return Number(argument);
  }

  #readArray(length: number, depth: number): CborValue[] {
    limitCollection('array', length);
    return Array.from({ length }, () => this.readItem(depth + 1));
  }

  #readMap(length: number, depth: number): Map<CborKey, CborValue> {
    limitCollection('map', length);
    const map = new Map<CborKey, CborValue>();
    for (let pair = 0; pair < length; pair++) {
      const key = this.readItem(depth + 1);
      const value = this.readItem(depth + 1);
      if (typeof key !== 'number' && typeof key !== 'string') {
        throw new Error('Unsupported CBOR map key type');
      }
      if (map.has(key)) throw new Error(`Duplicate CBOR map key: ${key}`);
      map.set(key, value);
    }
    return map;
  }

  #take(length: number, what: string): Buffer {
    const end = this.#offset + length;
    if (end > this.#bytes.length) throw new Error(`Truncated CBOR ${what}`);
    const bytes = this.#bytes.subarray(this.#offset, end);
    this.#offset = end;
    return bytes;
  }
}

function limitCollection(kind: 'array' | 'map', length: number): void {
  if (length <= MAX_CBOR_COLLECTION_ITEMS) return;
  throw new Error(`CBOR ${kind} length exceeds maximum (${MAX_CBOR_COLLECTION_ITEMS})`);
}

function simpleValue(info: number): boolean | null {
  if (info === 20) return false;
  if (info === 21) return true;
  if (info === 22) return null;
  throw new Error(`Unsupported CBOR simple value: ${info}`);
}
