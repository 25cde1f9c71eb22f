/*
 * Answers a handshake's first message in a single call, without keeping state between calls. A
 * running hash covers all that both sides have seen, while a chaining key collects the secrets.
 * Both sides must mix the same values in the same order, or their tags and final keys differ. A
 * failed tag is only reported in the result, and the response is still built.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  createPublicKey,
  type DecipherGCM,
  diffieHellman,
  type KeyObject,
} from 'node:crypto';

/** Phones use P-256. The published test vectors of the Noise framework use Curve25519. */
export type Curve = '25519' | 'P256';

const POINT_SIZE: Record<Curve, number> = { '25519': 32, P256: 65 };
const EMPTY = Buffer.alloc(0);
const NONCE = Buffer.alloc(12);

export interface Handshake {
  curve: Curve;
  prologue: Buffer;
  psk: Buffer;
  /** The initiator's static public key, which the responder knows beforehand. */
  initiator: Buffer;
  /** A new private key for this handshake. */
  ephemeral: KeyObject;
}

/** The responder's half of the Noise pattern KNpsk0, with empty payloads. */
export function respondToHandshake(handshake: Handshake, message: Buffer) {
  const { curve, prologue, psk, initiator, ephemeral } = handshake;
  const name = Buffer.alloc(32);
  // The P256 name has 31 characters, so a zero byte fills it up to 32. The 25519 name has exactly
  // 32 and needs no hashing either.
  name.write(`Noise_KNpsk0_${curve}_AESGCM_SHA256`);
  let chainingKey: Buffer = name;
  let hash: Buffer = name;
  let key: Buffer = EMPTY;
  const mixHash = (data: Buffer) => {
    hash = createHash('sha256').update(hash).update(data).digest();
  };
  const mixKey = (material: Buffer) => {
    [chainingKey, key] = hkdf(chainingKey, material, 2) as [Buffer, Buffer];
  };

  const point = message.subarray(0, POINT_SIZE[curve]);
  mixHash(prologue);
  mixHash(initiator);
  // The third output would be a cipher key, but `mixKey(point)` replaces the key before anything
  // is encrypted, so it is dropped.
  const [next, mixed] = hkdf(chainingKey, psk, 3) as [Buffer, Buffer];
  chainingKey = next;
  mixHash(mixed);
  mixHash(point);
  mixKey(point);
  const tag = message.subarray(point.length);
  // With an empty payload, the tag is all that follows the point. It is checked against the hash
  // as it was before the tag itself is mixed in.
  const authentic = verifyTag(createDecipheriv('aes-256-gcm', key, NONCE).setAAD(hash), tag);
  mixHash(tag);

  const ownPoint = encodePoint(curve, createPublicKey(ephemeral));
  mixHash(ownPoint);
  mixKey(ownPoint);
  // The order counts: first the initiator's ephemeral key, then its static one.
  for (const theirs of [point, initiator]) {
    const publicKey = decodePoint(curve, theirs);
    mixKey(diffieHellman({ privateKey: ephemeral, publicKey }));
  }
  const cipher = createCipheriv('aes-256-gcm', key, NONCE).setAAD(hash);
  cipher.final();
  const [receiveKey, sendKey] = hkdf(chainingKey, EMPTY, 2) as [Buffer, Buffer];
  const response = Buffer.concat([ownPoint, cipher.getAuthTag()]);
  return { authentic, response, receiveKey, sendKey };
}

function verifyTag(decipher: DecipherGCM, tag: Buffer): boolean {
  try {
    decipher.setAuthTag(tag).final();
    return true;
  } catch {
    return false;
  }
}

function hkdf(chainingKey: Buffer, material: Buffer, count: number): Buffer[] {
  const secret = createHmac('sha256', chainingKey).update(material).digest();
  const outputs: Buffer[] = [];
  for (let i = 1; i <= count; i++) {
    // Each output feeds the next, and the counter byte starts at 1.
    const previous = outputs.at(-1) ?? EMPTY;
    outputs.push(createHmac('sha256', secret).update(previous).update(Buffer.of(i)).digest());
  }
  return outputs;
}

export function encodePoint(curve: Curve, key: KeyObject): Buffer {
  // A Curve25519 key has no `y`, so the result is just the 32 bytes of `x`. For P-256 it is 1 + 32
  // + 32 = 65 bytes.
  const { x = '', y = '' } = key.export({ format: 'jwk' });
  const coordinates = Buffer.concat([Buffer.from(x, 'base64url'), Buffer.from(y, 'base64url')]);
  return curve === 'P256' ? Buffer.concat([Buffer.of(4), coordinates]) : coordinates;
}

function decodePoint(curve: Curve, point: Buffer): KeyObject {
  const text = (from: number, to: number) => point.subarray(from, to).toString('base64url');
  const key =
    curve === 'P256'
      ? { kty: 'EC', crv: 'P-256', x: text(1, 33), y: text(33, 65) }
      : { kty: 'OKP', crv: 'X25519', x: text(0, 32) };
  return createPublicKey({ key, format: 'jwk' });
}
