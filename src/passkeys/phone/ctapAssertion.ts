import { hash, timingSafeEqual } from 'node:crypto';
import { type CborValue, decodeCbor, encodeCbor } from './cbor.ts';

const CTAP_CMD_GET_ASSERTION = 0x02;
const CTAP_STATUS_OK = 0x00;

/** Size of the hash of the relying party's id (32), the flags (1) and the signature counter (4). */
const MIN_AUTHENTICATOR_DATA_BYTES = 37;
const AUTH_DATA_FLAG_UP = 0x01;
const AUTH_DATA_FLAG_UV = 0x04;

interface CtapAssertionParameters {
  rpId: string;
  clientDataHash: Uint8Array;
  allowCredentialIds?: readonly Uint8Array[];
  userVerificationRequired?: boolean;
}

interface CtapAssertion {
  credentialId: Uint8Array | null;
  authenticatorData: Uint8Array;
  signature: Uint8Array;
  userHandle: Uint8Array | null;
}

export function encodeCtapGetAssertionRequest(parameters: CtapAssertionParameters): Buffer {
  const { rpId, clientDataHash, allowCredentialIds = [], userVerificationRequired } = parameters;
  if (clientDataHash.length !== 32) throw new Error('clientDataHash must be 32 bytes');
  const command = new Map<number, CborValue>([
    [1, rpId],
    [2, clientDataHash],
  ]);
  if (allowCredentialIds.length > 0) command.set(3, allowCredentialIds.map(credentialDescriptor));
  if (userVerificationRequired) command.set(5, new Map([['uv', true]]));
  return Buffer.concat([Buffer.of(CTAP_CMD_GET_ASSERTION), encodeCbor(command)]);
}

function credentialDescriptor(id: Uint8Array): CborValue {
  return new Map<string, CborValue>([
    ['id', id],
    ['type', 'public-key'],
  ]);
}

export function decodeCtapGetAssertionResponse(payload: Uint8Array): CtapAssertion {
  const status = payload[0];
  if (status === undefined) throw new Error('Empty CTAP2 assertion response');
  if (status !== CTAP_STATUS_OK) {
    const code = status.toString(16).padStart(2, '0');
    throw new Error(`CTAP2 authenticatorGetAssertion failed with status 0x${code}`);
  }
  const response = decodeCbor(payload, 1);
  if (!(response instanceof Map)) throw new Error('CTAP2 assertion response is not a CBOR map');
  const authenticatorData = response.get(2);
  const signature = response.get(3);
  if (!(authenticatorData instanceof Uint8Array && signature instanceof Uint8Array)) {
    throw new Error('CTAP2 assertion response missing authenticatorData or signature');
  }
  return {
    credentialId: idOf(response.get(1)),
    authenticatorData,
    signature,
    userHandle: idOf(response.get(4)),
  };
}

function idOf(entity: CborValue | undefined): Uint8Array | null {
  const id = entity instanceof Map ? entity.get('id') : null;
  return id instanceof Uint8Array ? id : null;
}

/** Checks the answer as a WebAuthn client must. The signature is checked by the relying party. */
export function verifyAuthenticatorData(
  authenticatorData: Uint8Array,
  rpId: string,
  userVerificationRequired: boolean,
): void {
  if (authenticatorData.length < MIN_AUTHENTICATOR_DATA_BYTES) {
    throw new Error(
      `[SecurityError] Authenticator data is shorter than ${MIN_AUTHENTICATOR_DATA_BYTES} bytes`,
    );
  }
  const rpIdHash = hash('sha256', rpId.toLowerCase(), 'buffer');
  if (!timingSafeEqual(authenticatorData.subarray(0, 32), rpIdHash)) {
    throw new Error('[SecurityError] Authenticator rpIdHash does not match requested rpId');
  }
  const flags = authenticatorData[32]!;
  if (!(flags & AUTH_DATA_FLAG_UP)) {
    throw new Error('[NotAllowedError] Authenticator did not assert User Presence (UP)');
  }
  if (userVerificationRequired && !(flags & AUTH_DATA_FLAG_UV)) {
    throw new Error('[NotAllowedError] Authenticator did not assert User Verification (UV)');
  }
}
