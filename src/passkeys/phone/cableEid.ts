import { createCipheriv, createDecipheriv, createHmac, timingSafeEqual } from 'node:crypto';
import { isUnassignedTunnelDomain } from './tunnelUrl.ts';

const EID_AES_BLOCK_SIZE = 16;
const EID_HMAC_SIZE = 4;
const EID_TOTAL_SIZE = EID_AES_BLOCK_SIZE + EID_HMAC_SIZE;
export const EID_KEY_SIZE = 64;

/**
 * The decrypted content of a phone's Bluetooth advert: the tunnel server at which the phone waits, and its
 * routing id there.
 */
export interface CableEid {
  decryptedEid: Buffer;
  nonce: Buffer;
  routingId: Buffer;
  domainId: number;
}

/** Encrypts the service data of an advert, as a phone does. */
export function encryptCableEid(eid: Uint8Array, eidKey: Uint8Array): Buffer {
  if (eid.length !== EID_AES_BLOCK_SIZE || eid[0] !== 0) {
    throw new Error('EID plaintext must be 16 bytes starting with 0x00');
  }
  if (eidKey.length !== EID_KEY_SIZE) throw new Error('EID key must be 64 bytes');
  const cipher = createCipheriv('aes-256-ecb', eidKey.subarray(0, 32), null);
  const block = cipher.setAutoPadding(false).update(eid);
  return Buffer.concat([block, tagOf(block, eidKey)]);
}

/**
 * Decrypts the service data of an advert. Null if it was made with another key, like those of other phones
 * nearby.
 */
export function decryptCableEid(serviceData: Uint8Array, eidKey: Uint8Array): CableEid | null {
  if (serviceData.length < EID_TOTAL_SIZE || eidKey.length !== EID_KEY_SIZE) return null;
  const block = serviceData.subarray(0, EID_AES_BLOCK_SIZE);
  const tag = serviceData.subarray(EID_AES_BLOCK_SIZE, EID_TOTAL_SIZE);
  if (!timingSafeEqual(tag, tagOf(block, eidKey))) return null;
  const decipher = createDecipheriv('aes-256-ecb', eidKey.subarray(0, 32), null);
  const decryptedEid = decipher.setAutoPadding(false).update(block);
  const domainId = decryptedEid.readUInt16LE(14);
  if (decryptedEid[0] !== 0 || isUnassignedTunnelDomain(domainId)) return null;
  return {
    decryptedEid,
    nonce: decryptedEid.subarray(1, 11),
    routingId: decryptedEid.subarray(11, 14),
    domainId,
  };
}

function tagOf(block: Uint8Array, eidKey: Uint8Array): Buffer {
  return createHmac('sha256', eidKey.subarray(32))
    .update(block)
    .digest()
    .subarray(0, EID_HMAC_SIZE);
}
