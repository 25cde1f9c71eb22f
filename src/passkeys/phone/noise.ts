import { type ECDH, hash, hkdfSync } from 'node:crypto';
import { AES_GCM_TAG_SIZE, openAesGcm, sealAesGcm } from './aesGcm.ts';
import { p256KeyPair, pad32 } from './cableKeys.ts';

/** The handshake starts from this name, padded to 32 bytes. */
const NOISE_KN_PSK0_PROTOCOL_NAME = 'Noise_KNpsk0_P256_AESGCM_SHA256\0';
const P256_X962_UNCOMPRESSED_SIZE = 65;

const PROLOGUE = Buffer.of(1);
const EMPTY = Buffer.alloc(0);
/** Always zero in the handshake, as each message has a new key. */
const NONCE = Buffer.alloc(12);

interface TrafficKeys {
  readKey: Buffer;
  writeKey: Buffer;
}

/** Derives three keys of 32 bytes. Callers that need two take the first two. */
export function noiseHkdf(chainingKey: Uint8Array, material: Uint8Array): [Buffer, Buffer, Buffer] {
  const keys = Buffer.from(hkdfSync('sha256', material, chainingKey, EMPTY, 96));
  return [keys.subarray(0, 32), keys.subarray(32, 64), keys.subarray(64)];
}

/**
 * The client's half of a handshake with a phone. The phone knows the client's identity key from the QR code.
 * The pre-shared key proves that the phone has seen the code, and was near enough for its advert to be heard.
 */
export class NoiseKNpsk0Initiator {
  readonly #psk: Uint8Array;
  readonly #identity: ECDH;
  readonly #ephemeral: ECDH;
  #chainingKey: Buffer = Buffer.from(NOISE_KN_PSK0_PROTOCOL_NAME);
  #h: Buffer = this.#chainingKey;
  #symmetricKey: Buffer = EMPTY;

  constructor(psk: Uint8Array, identityPrivateKey: Uint8Array, ephemeralPrivateKey?: Uint8Array) {
    if (psk.length !== 32) throw new Error('Noise PSK must be 32 bytes');
    this.#psk = psk;
    this.#identity = p256KeyPair(identityPrivateKey);
    this.#ephemeral = p256KeyPair(ephemeralPrivateKey);
  }

  buildInitialMessage(): Buffer {
    this.#mixHash(PROLOGUE);
    this.#mixHash(this.#identity.getPublicKey());
    this.#mixKeyAndHash(this.#psk);
    const point = this.#ephemeral.getPublicKey();
    this.#mixHash(point);
    this.#mixKey(point);
    return Buffer.concat([point, this.#encryptAndHash(EMPTY)]);
  }

  processResponse(response: Uint8Array): TrafficKeys {
    const minLength = P256_X962_UNCOMPRESSED_SIZE + AES_GCM_TAG_SIZE;
    if (response.length < minLength || response[0] !== 0x04) {
      throw new Error('Invalid Noise handshake response length or point format');
    }
    const point = response.subarray(0, P256_X962_UNCOMPRESSED_SIZE);
    this.#mixHash(point);
    this.#mixKey(point);
    this.#mixKey(pad32(this.#ephemeral.computeSecret(point)));
    this.#mixKey(pad32(this.#identity.computeSecret(point)));
    const payload = this.#decryptAndHash(response.subarray(P256_X962_UNCOMPRESSED_SIZE));
    if (payload?.length !== 0) throw new Error('Noise handshake GCM authentication failed');
    const [writeKey, readKey] = noiseHkdf(this.#chainingKey, EMPTY);
    return { readKey, writeKey };
  }

  #mixHash(data: Uint8Array): void {
    this.#h = hash('sha256', Buffer.concat([this.#h, data]), 'buffer');
  }

  #mixKey(material: Uint8Array): void {
    [this.#chainingKey, this.#symmetricKey] = noiseHkdf(this.#chainingKey, material);
  }

  #mixKeyAndHash(material: Uint8Array): void {
    const [chainingKey, mixed, symmetricKey] = noiseHkdf(this.#chainingKey, material);
    this.#chainingKey = chainingKey;
    this.#symmetricKey = symmetricKey;
    this.#mixHash(mixed);
  }

  #encryptAndHash(payload: Uint8Array): Buffer {
    const sealed = sealAesGcm(this.#symmetricKey, NONCE, payload, this.#h);
    this.#mixHash(sealed);
    return sealed;
  }

  #decryptAndHash(sealed: Uint8Array): Buffer | null {
    const payload = openAesGcm(this.#symmetricKey, NONCE, sealed, this.#h);
    if (payload) this.#mixHash(sealed);
    return payload;
  }
}
