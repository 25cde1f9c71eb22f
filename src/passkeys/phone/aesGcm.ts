import { createCipheriv, createDecipheriv } from 'node:crypto';

export const AES_GCM_TAG_SIZE = 16;

/** Encrypts the text. The result is the ciphertext followed by its authentication tag. */
export function sealAesGcm(
  key: Uint8Array,
  nonce: Uint8Array,
  plaintext: Uint8Array,
  context?: Uint8Array,
): Buffer {
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  if (context) cipher.setAAD(context);
  return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()]);
}

/** Decrypts the result of `sealAesGcm`. Null for a wrong key, nonce or context, or a changed message. */
export function openAesGcm(
  key: Uint8Array,
  nonce: Uint8Array,
  sealed: Uint8Array,
  context?: Uint8Array,
): Buffer | null {
  if (sealed.length < AES_GCM_TAG_SIZE) return null;
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: AES_GCM_TAG_SIZE });
  if (context) decipher.setAAD(context);
  decipher.setAuthTag(sealed.subarray(-AES_GCM_TAG_SIZE));
  const plaintext = decipher.update(sealed.subarray(0, -AES_GCM_TAG_SIZE));
  try {
    decipher.final();
    return plaintext;
  } catch {
    return null;
  }
}
