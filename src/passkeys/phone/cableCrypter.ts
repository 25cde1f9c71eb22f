import { openAesGcm, sealAesGcm } from './aesGcm.ts';

/**
 * Messages are padded to a multiple of this many bytes, which hides their length. The last byte holds the
 * number of padding bytes before it.
 */
const CRYPTER_PADDING_GRANULARITY = 32;
const CRYPTER_MAX_SEQUENCE = 2 ** 24 - 1;

/** Encrypts and decrypts the messages after the handshake. Both sides number them, so their order matters. */
export class CableCrypter {
  readonly #readKey: Uint8Array;
  readonly #writeKey: Uint8Array;
  #readSeq = 0;
  #writeSeq = 0;

  constructor(readKey: Uint8Array, writeKey: Uint8Array) {
    if (readKey.length !== 32 || writeKey.length !== 32) {
      throw new Error('CableCrypter keys must be 32 bytes');
    }
    this.#readKey = readKey;
    this.#writeKey = writeKey;
  }

  encrypt(message: Uint8Array): Buffer {
    const padding = CRYPTER_PADDING_GRANULARITY - (message.length % CRYPTER_PADDING_GRANULARITY);
    const padded = Buffer.alloc(message.length + padding);
    padded.set(message);
    padded[padded.length - 1] = padding - 1;
    return sealAesGcm(this.#writeKey, buildNonce(this.#writeSeq++), padded);
  }

  decrypt(sealed: Uint8Array): Buffer | null {
    const padded = openAesGcm(this.#readKey, buildNonce(this.#readSeq), sealed);
    if (!padded) return null;
    // The other side has counted this message, even if its padding is wrong.
    this.#readSeq++;
    const length = padded.length - 1 - (padded.at(-1) ?? 0);
    return length < 0 ? null : padded.subarray(0, length);
  }
}

export function buildNonce(sequence: number): Buffer {
  if (sequence > CRYPTER_MAX_SEQUENCE) throw new Error('caBLEv2 sequence number overflow');
  const nonce = Buffer.alloc(12);
  nonce.writeUInt32BE(sequence, 8);
  return nonce;
}
