/**
 * Checks which device has made an offer. The language server relays offers and could change them, so the device
 * signs the fingerprint of its own end of the encrypted connection.
 */
import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto';
import type { ComputerViewerDevice } from '../../actuator/proto/gen/computer_viewer_pb.js';
import { sanitizeLabel } from './deviceLabel.ts';

/** Keeps a proof apart from all else that a device may sign. */
const PROOF_CONTEXT = 'vmr-computer-view-v1';
/** Characters of the public key and of the signature, in Base64. */
const MAX_SPKI_B64 = 1024;
const MAX_SIG_B64 = 1024;
const NONCE = /^[\w-]{16,64}$/;
const FINGERPRINT_LINE = 'a=fingerprint:';
const FINGERPRINT = /^sha-256 ([\da-fA-F]{2}:){31}[\da-fA-F]{2}$/;

type DeviceProofResult =
  { ok: true; deviceId: string; label: string } | { ok: false; error: string };

/**
 * The fingerprint of a session description, as it is written there. Nothing if there are several, or if another
 * parser might find a different one.
 */
export function sdpFingerprint(sdp: string): string | undefined {
  const lines = sdp.split(/\r?\n/).filter((line) => /a=fingerprint/i.test(line));
  const [value, ...others] = new Set(
    lines.map((line) =>
      line.startsWith(FINGERPRINT_LINE) ? line.slice(FINGERPRINT_LINE.length).trim() : '',
    ),
  );
  return others.length === 0 && value && FINGERPRINT.test(value) ? value : undefined;
}

const proofMessage = (nonce: string, rootConversationId: string, fingerprint: string) =>
  Buffer.from([PROOF_CONTEXT, nonce, rootConversationId, fingerprint].join('\n'));

/** A hash of the device's key. The key is encoded anew first, as it can be written in several ways. */
function deviceId(key: KeyObject): string {
  const plainKey = createPublicKey({ key: key.export({ format: 'jwk' }), format: 'jwk' });
  const spki = plainKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(spki).digest('hex');
}

export function verifyDeviceProof(
  proof: ComputerViewerDevice | undefined,
  rootConversationId: string,
  fingerprint: string,
): DeviceProofResult {
  if (!proof) return refused('no device proof');
  const { publicKeySpki, nonce, signature, label } = proof;
  if (!isSized(publicKeySpki, MAX_SPKI_B64) || !isSized(signature, MAX_SIG_B64)) {
    return refused('bad device key or signature size');
  }
  if (!NONCE.test(nonce)) return refused('bad nonce');
  const key = publicKeyOf(Buffer.from(publicKeySpki, 'base64'));
  if (!key) return refused('bad device key');
  if (key.asymmetricKeyDetails?.namedCurve !== 'prime256v1') {
    return refused('the device key must be ECDSA P-256');
  }
  const message = proofMessage(nonce, rootConversationId, fingerprint);
  if (!verify('sha256', message, key, Buffer.from(signature, 'base64'))) {
    return refused('the device proof does not verify');
  }
  return { ok: true, deviceId: deviceId(key), label: sanitizeLabel(label) };
}

const refused = (error: string): DeviceProofResult => ({ ok: false, error });

const isSized = ({ length }: string, max: number) => length > 0 && length <= max;

function publicKeyOf(spki: Buffer): KeyObject | undefined {
  try {
    return createPublicKey({ key: spki, format: 'der', type: 'spki' });
  } catch {
    return undefined;
  }
}
