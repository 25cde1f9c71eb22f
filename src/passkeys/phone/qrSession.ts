import { randomBytes } from 'node:crypto';
import { EID_KEY_SIZE } from './cableEid.ts';
import { CableKeyPurpose, deriveCableKey, p256KeyPair, pad32 } from './cableKeys.ts';
import { type CborValue, encodeCbor } from './cbor.ts';
import { digitEncode } from './digits.ts';
import { ASSIGNED_TUNNEL_DOMAINS } from './tunnelUrl.ts';

const QR_CODE_PREFIX = 'FIDO:/';
const TUNNEL_ID_SIZE = 16;
const NO_SALT = Buffer.alloc(0);

/** The content of a QR code, and the keys that both sides derive from it. */
interface CableQrSession {
  qrUri: string;
  qrSecret: Buffer;
  identityPublicKeyCompressed: Buffer;
  identityPrivateKey: Buffer;
  eidKey: Buffer;
  tunnelId: Buffer;
}

interface CableQrSessionOptions {
  identityPrivateKey?: Uint8Array;
  qrSecret?: Uint8Array;
  nowSeconds?: number;
  /** The kind of request: "ga" stands for getAssertion, a sign-in. */
  hint?: string;
}

export function generateCableQrSession(options: CableQrSessionOptions = {}): CableQrSession {
  const { nowSeconds = Math.floor(Date.now() / 1000), hint = 'ga' } = options;
  const identity = p256KeyPair(options.identityPrivateKey);
  const identityPublicKeyCompressed = identity.getPublicKey(null, 'compressed');
  const qrSecret = Buffer.from(options.qrSecret ?? randomBytes(16));
  if (qrSecret.length !== 16) throw new Error('qrSecret must be exactly 16 bytes');
  const payload = new Map<number, CborValue>([
    [0, identityPublicKeyCompressed],
    [1, qrSecret],
    [2, ASSIGNED_TUNNEL_DOMAINS.length],
    [3, nowSeconds],
    // Linking isn't supported: the phone has to scan a code each time.
    [4, false],
    [5, hint],
  ]);
  return {
    qrUri: QR_CODE_PREFIX + digitEncode(encodeCbor(payload)),
    qrSecret,
    identityPublicKeyCompressed,
    identityPrivateKey: pad32(identity.getPrivateKey()),
    eidKey: deriveCableKey(qrSecret, NO_SALT, CableKeyPurpose.EID_KEY, EID_KEY_SIZE),
    tunnelId: deriveCableKey(qrSecret, NO_SALT, CableKeyPurpose.TUNNEL_ID, TUNNEL_ID_SIZE),
  };
}
