import type { CableAssertionRequest, CableAssertionResult } from '../assertionTypes.ts';
import { relyingPartyOf } from '../rpId.ts';
import { buildCollectedClientDataJson, canonicalizeWebAuthnChallenge } from './clientData.ts';
import {
  decodeCtapGetAssertionResponse,
  encodeCtapGetAssertionRequest,
  verifyAuthenticatorData,
} from './ctapAssertion.ts';

const MIN_WEBAUTHN_CHALLENGE_BYTES = 16;
const MAX_CREDENTIALS = 1024;
/** Base64url length of 1023 bytes, the maximum in the standard. */
const MAX_CREDENTIAL_ID_CHARS = 1364;

interface PreparedAssertion {
  /** The relying party's id as the page spells it. */
  rpId: string;
  command: Buffer;
  readAnswer(body: Uint8Array): CableAssertionResult;
}

/** Validates a page's request and turns it into a CTAP2 command. */
export function prepareAssertion(
  request: CableAssertionRequest,
  origin: string,
): PreparedAssertion {
  if (typeof request.requestId !== 'string' || !request.requestId) {
    throw new Error('[TypeError] Missing WebAuthn requestId');
  }
  const rpId = relyingPartyOf(request.rpId, origin);
  const { canonicalBase64Url } = canonicalizeWebAuthnChallenge(
    request.challengeBase64Url,
    MIN_WEBAUTHN_CHALLENGE_BYTES,
  );
  const { clientDataJSON, clientDataHash } = buildCollectedClientDataJson(
    canonicalBase64Url,
    origin,
  );
  const allowCredentials = request.allowCredentials ?? [];
  if (allowCredentials.length > MAX_CREDENTIALS) {
    throw new Error('[TypeError] Too many allowed credentials');
  }
  const allowCredentialIds = allowCredentials.map(({ idBase64Url }) => {
    // `Buffer.from` would turn any other value with a length into that many bytes.
    if (typeof idBase64Url === 'string' && idBase64Url.length <= MAX_CREDENTIAL_ID_CHARS) {
      return Buffer.from(idBase64Url, 'base64url');
    }
    throw new Error('[TypeError] Invalid credential ID');
  });
  const command = encodeCtapGetAssertionRequest({
    // The phone hashes the id as given, and relying parties expect the hash of the lower-case id.
    rpId: rpId.toLowerCase(),
    clientDataHash,
    allowCredentialIds,
    userVerificationRequired: request.userVerification !== 'discouraged',
  });

  const readAnswer = (body: Uint8Array): CableAssertionResult => {
    const response = decodeCtapGetAssertionResponse(body);
    // User verification is also requested for "preferred", but only required for "required".
    verifyAuthenticatorData(
      response.authenticatorData,
      rpId,
      request.userVerification === 'required',
    );
    // An authenticator may omit the id when only one credential was allowed.
    const onlyId = allowCredentialIds.length === 1 ? allowCredentialIds[0] : undefined;
    const credentialId = response.credentialId ?? onlyId;
    if (!credentialId) throw new Error('CTAP2 assertion response omitted credential ID');
    const id = toBase64Url(credentialId);
    return {
      id,
      rawIdBase64Url: id,
      clientDataJSONBase64Url: toBase64Url(clientDataJSON),
      authenticatorDataBase64Url: toBase64Url(response.authenticatorData),
      signatureBase64Url: toBase64Url(response.signature),
      userHandleBase64Url: response.userHandle && toBase64Url(response.userHandle),
    };
  };
  return { rpId, command, readAnswer };
}

function toBase64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64url');
}
