import { createHash, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { isIP } from 'node:net';
import { connect, type TLSSocket } from 'node:tls';

/**
 * The self-signed certificates of the language server. They are public: the keys never leave the server's build.
 * After a rotation the old certificate stays listed while servers that use it are still around.
 */
export const PINNED_LS_CERTS_PEM: readonly string[] = [
  `-----BEGIN CERTIFICATE-----
MIIBmTCCAT+gAwIBAgIUVxOJ5TIP4xRTyBMfaylOIq9EM0swCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbG9jYWxob3N0MB4XDTI3MDEwMTA0NDIxMVoXDTM2MTIyOTA0
NDIxMVowFDESMBAGA1UEAwwJbG9jYWxob3N0MFkwEwYHKoZIzj0CAQYIKoZIzj0D
AQcDQgAEsSRIy3mcS2zZX+nvcDyHaoZS68Jo8bos8IWfsVvl/yAIzSR5p5dFwX7H
sXoRRhKlY/kRUPM8Gn+uycadOqa1MKNvMG0wHQYDVR0OBBYEFMLl/m/iX7Xm27iW
AwXF6ilvqNioMB8GA1UdIwQYMBaAFMLl/m/iX7Xm27iWAwXF6ilvqNioMA8GA1Ud
EwEB/wQFMAMBAf8wGgYDVR0RBBMwEYIJbG9jYWxob3N0hwR/AAABMAoGCCqGSM49
BAMCA0gAMEUCIQDefC2IYoS5lnYkuTlWvZN6vvpCJbqL/MoO+rdq7073yQIgP+WY
rC8UJnxL56WQf7nJ5Xhln1jlpfAxAkYo0LMlFY0=
-----END CERTIFICATE-----`,
];

/** Errors of a TLS verification that a matching fingerprint overrides, as the computer's clock may be wrong. */
const PIN_FALLBACK_ERRORS: readonly string[] = ['CERT_HAS_EXPIRED', 'CERT_NOT_YET_VALID'];

/** Result of a TLS handshake with the language server, as Node's `TLSSocket` tells it. */
export interface Handshake {
  authorized: boolean;
  authorizationError?: unknown;
  peerFingerprint256?: string;
}

/** Whether the server is trusted, and whether only its fingerprint made it so. */
export type TlsTrust =
  { accepted: true; viaPinFallback: boolean } | { accepted: false; reason: string };

const PEM_CERTIFICATE = /-----BEGIN CERTIFICATE-----.+?-----END CERTIFICATE-----/gs;

/** The pinned certificates plus those in the file that `VMR_LS_PINNED_CERT_PATH` names, read afresh each time. */
export function resolvePinnedCerts(pinned = PINNED_LS_CERTS_PEM, env = process.env): string[] {
  const path = env.VMR_LS_PINNED_CERT_PATH;
  if (!path) return [...pinned];
  try {
    // OpenSSL refuses certificates with indented lines, as they are copied from settings files.
    const blocks =
      readFileSync(path, 'utf8')
        .replace(/^[ \t]+/gm, '')
        .match(PEM_CERTIFICATE) ?? [];
    return [...pinned, ...blocks.map((pem) => new X509Certificate(pem).toString())];
  } catch {
    // A file that can't be read or parsed adds no trust.
    return [...pinned];
  }
}

/**
 * The fingerprint of a PEM certificate, in Node's format. `X509Certificate` would throw for some certificates that
 * Chromium accepts, and strange servers choose theirs.
 */
export function certFingerprint256(pem: string): string {
  const der = Buffer.from(pem.replace(/-----.+?-----/g, ''), 'base64');
  const hash = createHash('sha256').update(der).digest('hex').toUpperCase();
  return hash.replace(/..(?=.)/g, '$&:');
}

export function decideTlsTrust(
  handshake: Handshake,
  pinnedFingerprints: readonly string[],
): TlsTrust {
  if (handshake.authorized) return { accepted: true, viaPinFallback: false };
  const code = errorCode(handshake.authorizationError);
  if (!PIN_FALLBACK_ERRORS.includes(code)) {
    return { accepted: false, reason: `TLS verification failed: ${code}` };
  }
  // An expired certificate of another server gives the same error, so only the fingerprint can decide.
  const peer = handshake.peerFingerprint256?.toUpperCase();
  if (peer && pinnedFingerprints.includes(peer)) return { accepted: true, viaPinFallback: true };
  return {
    accepted: false,
    reason: `TLS verification failed: ${code} and the certificate is not the pinned LS certificate`,
  };
}

function errorCode(error: unknown): string {
  if (typeof error === 'string') return error;
  const { code, message } = (error ?? {}) as { code?: string; message?: string };
  return code || message || 'UNKNOWN';
}

interface TrustedTlsOptions {
  host: string;
  port: number;
  pinnedCertsPem?: readonly string[];
  ALPNProtocols?: string[];
  /** Called when only its fingerprint made the certificate acceptable. */
  onPinFallback?: (verificationError: string) => void;
  onRefused?: (reason: string) => void;
}

/**
 * Opens a TLS connection to the language server. The socket emits `secureConnect` only if the certificate is
 * trusted. Otherwise it is destroyed with the reason as its error, and the server has got nothing but the handshake.
 */
export function openTrustedTls(options: TrustedTlsOptions): TLSSocket {
  const { host, port, ALPNProtocols } = options;
  const anchors = resolvePinnedCerts(options.pinnedCertsPem);
  const fingerprints = anchors.map(certFingerprint256);
  const socket = connect({
    host,
    port,
    ALPNProtocols,
    servername: isIP(host) ? '' : host,
    ca: anchors,
    // Left to Node, an expired pinned certificate would always be refused. `decideTlsTrust` judges instead.
    rejectUnauthorized: false,
  });
  // Listeners such as the HTTP/2 layer write at once, so none may get the event before the certificate is judged.
  const emit = socket.emit as (event: string, ...args: unknown[]) => boolean;
  socket.emit = (event: string, ...args: unknown[]) => {
    if (event !== 'secureConnect') return emit.call(socket, event, ...args);
    socket.emit = emit;
    const { authorized, authorizationError } = socket;
    const peerFingerprint256 = socket.getPeerCertificate().fingerprint256;
    const trust = decideTlsTrust(
      { authorized, authorizationError, peerFingerprint256 },
      fingerprints,
    );
    if (!trust.accepted) {
      options.onRefused?.(trust.reason);
      socket.destroy(new Error(trust.reason));
      return false;
    }
    if (trust.viaPinFallback) options.onPinFallback?.(errorCode(authorizationError));
    return socket.emit(event);
  };
  return socket;
}

/** Waits for a trusted connection. The signal ends only this wait, not the connection that it gave. */
export async function connectTrustedTls(
  options: TrustedTlsOptions & { signal?: AbortSignal },
): Promise<TLSSocket> {
  const { signal } = options;
  signal?.throwIfAborted();
  const socket = openTrustedTls(options);
  const abort = () => socket.destroy(signal?.reason);
  signal?.addEventListener('abort', abort, { once: true });
  try {
    await once(socket, 'secureConnect');
    return socket;
  } finally {
    signal?.removeEventListener('abort', abort);
  }
}
