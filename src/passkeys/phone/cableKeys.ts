import { createECDH, type ECDH, hkdfSync } from 'node:crypto';

/** The purpose of a derived key. It is part of the derivation, so that no two purposes share a key. */
export const CableKeyPurpose = { EID_KEY: 1, TUNNEL_ID: 2, PSK: 3 } as const;
export type CableKeyPurpose = (typeof CableKeyPurpose)[keyof typeof CableKeyPurpose];

export function deriveCableKey(
  secret: Uint8Array,
  salt: Uint8Array,
  purpose: CableKeyPurpose,
  size: number,
): Buffer {
  const info = Buffer.alloc(4);
  info.writeUInt32LE(purpose);
  return Buffer.from(hkdfSync('sha256', secret, salt, info, size));
}

export function p256KeyPair(privateKey?: Uint8Array): ECDH {
  const pair = createECDH('prime256v1');
  if (privateKey) pair.setPrivateKey(privateKey);
  else pair.generateKeys();
  return pair;
}

/** Restores the leading zeros that some cryptography libraries strip from big numbers. */
export function pad32(bytes: Uint8Array): Buffer {
  const padded = Buffer.alloc(32);
  padded.set(bytes.subarray(-32), Math.max(0, 32 - bytes.length));
  return padded;
}
