export const CABLE_AVAILABLE_CHANNEL = 'webauthn:cable-available';
export const CABLE_GET_ASSERTION_CHANNEL = 'webauthn:cable-get-assertion';
export const CABLE_CANCEL_ASSERTION_CHANNEL = 'webauthn:cable-cancel-assertion';

/** Maximum length of a request's JSON text. No request that passes all checks is longer. */
export const MAX_ASSERTION_REQUEST_CHARS = 2 * 1024 * 1024;

/** A page's passkey request as it comes through IPC, not validated yet. */
export interface CableAssertionRequest {
  requestId: string;
  rpId?: string;
  challengeBase64Url: string;
  allowCredentials?: { idBase64Url: string; transports?: string[] }[];
  userVerification?: string;
  timeoutMs?: number;
}

/** The phone's answer as the page gets it. Bytes are written as unpadded base64url. */
export interface CableAssertionResult {
  id: string;
  rawIdBase64Url: string;
  clientDataJSONBase64Url: string;
  authenticatorDataBase64Url: string;
  signatureBase64Url: string;
  userHandleBase64Url: string | null;
}
