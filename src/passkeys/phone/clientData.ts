import { hash } from 'node:crypto';

/** Maximum size of a challenge. Real pages send over 12 KB. The phone only gets a hash. */
const MAX_WEBAUTHN_CHALLENGE_BYTES = 64 * 1024;

interface WebAuthnChallenge {
  challengeBytes: Buffer;
  canonicalBase64Url: string;
}

interface ClientData {
  clientDataJSON: Buffer;
  clientDataHash: Buffer;
}

export function canonicalizeWebAuthnChallenge(challenge: string, minBytes = 1): WebAuthnChallenge {
  if (typeof challenge !== 'string' || !/^[A-Za-z0-9_-]+$/.test(challenge)) {
    throw new Error('[TypeError] Invalid Base64URL WebAuthn challenge');
  }
  const challengeBytes = Buffer.from(challenge, 'base64url');
  const { length } = challengeBytes;
  if (length < minBytes || length > MAX_WEBAUTHN_CHALLENGE_BYTES) {
    throw new Error(
      `[TypeError] WebAuthn challenge length (${length} bytes) must be in ${minBytes}..${MAX_WEBAUTHN_CHALLENGE_BYTES}`,
    );
  }
  return { challengeBytes, canonicalBase64Url: challengeBytes.toString('base64url') };
}

/**
 * Builds the client data that the phone signs. The order of its members is part of the format, as relying
 * parties may compare the text itself.
 */
export function buildCollectedClientDataJson(
  challenge: string,
  origin: string,
  crossOrigin = false,
): ClientData {
  const { canonicalBase64Url } = canonicalizeWebAuthnChallenge(challenge);
  const clientDataJSON = Buffer.from(
    JSON.stringify({
      type: 'webauthn.get',
      challenge: canonicalBase64Url,
      origin,
      crossOrigin,
    }),
  );
  return { clientDataJSON, clientDataHash: hash('sha256', clientDataJSON, 'buffer') };
}
