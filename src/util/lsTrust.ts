import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { isIP } from 'node:net';
import { connect, type TLSSocket } from 'node:tls';

/**
 * The language server's own self-signed certificate. Public: its key never leaves the server's build.
 * After a rotation the one before stays listed while its servers are still in use.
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

/** The only verification faults that an exact fingerprint match may override: clocks differ. */
const PIN_FALLBACK_ERRORS: readonly string[] = ['CERT_HAS_EXPIRED', 'CERT_NOT_YET_VALID'];

export interface Handshake {
  authorized: boolean;
  authorizationError?: unknown;
  peerFingerprint256?: string;
}

export type TlsTrust =
  { accepted: true; viaPinFallback: boolean } | { accepted: false; reason: string };

const PEM_CERTIFICATE = /-----BEGIN CERTIFICATE-----.+?-----END CERTIFICATE-----/gs;

/** The pinned certificates plus those in the file that `VMR_LS_PINNED_CERT_PATH` names, read afresh each time. */
export function resolvePinnedCerts(pinned = PINNED_LS_CERTS_PEM, env = process.env): string[] {
  const path = env.VMR_LS_PINNED_CERT_PATH;
  if (!path) return [...pinned];
  try {
    // Indented, as a settings file may hold it, no parser would take it.
    const blocks =
      readFileSync(path, 'utf8')
        .replace(/^[ \t]+/gm, '')
        .match(PEM_CERTIFICATE) ?? [];
    return [...pinned, ...blocks.map((pem) => new X509Certificate(pem).toString())];
  } catch {
    // Without a sound certificate nothing further is trusted.
    return [...pinned];
  }
}

export function certFingerprint256(pem: string): string {
  return new X509Certificate(pem).fingerprint256;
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
  // A foreign certificate that has expired reports the same error: only the fingerprint decides.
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

export interface TrustedTlsOptions {
  host: string;
  port: number;
  pinnedCertsPem?: readonly string[];
  ALPNProtocols?: string[];
  /** Told when only the fingerprint made the certificate acceptable. */
  onPinFallback?: (verificationError: string) => void;
  onRefused?: (reason: string) => void;
}

/**
 * Starts a TLS connection to the language server. `secureConnect` comes only once the certificate
 * is found trustworthy. A refused peer has got nothing but the handshake, and the socket fails with
 * the verdict's reason.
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
    // The verdict below decides; without it an expired pinned certificate could never pass.
    rejectUnauthorized: false,
  });
  // Whoever hears of the connection writes at once, the HTTP/2 layer first: nobody may hear too soon.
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

/** Waits for a trusted connection; the signal ends only the wait. */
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
