import { createHash, type X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { isIP } from 'node:net';
import {
  createSecureContext,
  getCACertificates,
  rootCertificates,
  type SecureContext,
  type TLSSocket,
  connect as wrap,
} from 'node:tls';
import { oneTime, preventable } from '../electronObject.ts';
import type { Forwarder } from '../engine/forwarder.ts';
import { netErrorCode } from '../page/netErrors.ts';
import type { Page } from '../page/page.ts';
import { runningEngine } from '../state.ts';
import type { SessionNetwork } from './client.ts';

export type VerifyProc = Parameters<Electron.Session['setCertificateVerifyProc']>[0];

/** The decision about a certificate. "engine" leaves it to Chromium. */
type Verdict = 'accept' | 'refuse' | 'engine';

const VERDICTS: Record<number, Verdict> = { 0: 'accept', [-3]: 'engine' };
const HANDSHAKE_MS = 5_000;
const UNKNOWN_AUTHORITY = 'net::ERR_CERT_AUTHORITY_INVALID';

/** Chromium's errors for Node's codes. Any other code counts as an unknown authority. */
const ERRORS: Record<string, string> = {
  CERT_HAS_EXPIRED: 'net::ERR_CERT_DATE_INVALID',
  CERT_NOT_YET_VALID: 'net::ERR_CERT_DATE_INVALID',
  ERR_TLS_CERT_ALTNAME_INVALID: 'net::ERR_CERT_COMMON_NAME_INVALID',
  CERT_REVOKED: 'net::ERR_CERT_REVOKED',
};

/** Certificates of authorities that tests have created, as PEM. Certificates that these have signed are valid. */
export const testAuthorities: string[] = [];

/** All authorities that Chromium trusts. Loaded only when needed, as this takes a tenth of a second. */
let everyAuthority: SecureContext | undefined;

/**
 * Opens a TLS connection through the session's proxy, also to a server with an invalid certificate. Returns the
 * certificate and its error.
 */
export async function connectTls(
  forwarder: Forwarder,
  host: string,
  port: number,
  secureContext?: SecureContext,
) {
  const raw = await forwarder.connect({ host: host.replace(/^\[|\]$/g, ''), port });
  const socket = wrap({
    socket: raw,
    servername: isIP(host) || host.startsWith('[') ? '' : host,
    rejectUnauthorized: false,
    ca: testAuthorities.length > 0 ? [...rootCertificates, ...testAuthorities] : undefined,
    ...(secureContext && { secureContext }),
  });
  const limit = setTimeout(() => socket.destroy(new Error('net::ERR_TIMED_OUT')), HANDSHAKE_MS);
  await once(socket, 'secureConnect').finally(() => clearTimeout(limit));
  const shown = socket.getPeerX509Certificate();
  if (!shown) throw new Error('The server showed no certificate');
  const error = isAllowedKey(shown) ? 'net::OK' : errorOf(socket);
  if (error === UNKNOWN_AUTHORITY && !secureContext && shown.issuer !== shown.subject) {
    socket.destroy();
    everyAuthority ??= createSecureContext({
      ca: [...rootCertificates, ...getCACertificates('system')],
    });
    return connectTls(forwarder, host, port, everyAuthority);
  }
  return { socket, error, certificate: describe(shown) };
}

function errorOf({ authorizationError: reason }: TLSSocket): string {
  const code = reason && String((reason as { code?: string }).code ?? reason);
  return code ? (ERRORS[code] ?? UNKNOWN_AUTHORITY) : 'net::OK';
}

/** Whether Chromium's switch for single public keys allows this certificate. */
function isAllowedKey({ publicKey }: X509Certificate): boolean {
  const allowed = runningEngine().switches.get('ignore-certificate-errors-spki-list');
  if (!allowed) return false;
  const key = publicKey.export({ type: 'spki', format: 'der' });
  return allowed.split(',').includes(createHash('sha256').update(key).digest('base64'));
}

/** Asks the session's `setCertificateVerifyProc`, which Electron calls for valid certificates, too. */
export async function verifyCertificate(
  proc: VerifyProc,
  certificate: Electron.Certificate,
  hostname: string,
  error: string,
): Promise<Verdict> {
  if (!proc) return 'engine';
  const { promise, resolve } = Promise.withResolvers<number>();
  proc(
    {
      hostname,
      certificate,
      validatedCertificate: certificate,
      isIssuedByKnownRoot: false,
      verificationResult: error,
      errorCode: error === 'net::OK' ? 0 : netErrorCode(error.replace(/^net::/, '')),
    },
    oneTime(resolve),
  );
  return VERDICTS[await promise] ?? 'refuse';
}

/** Whether a page may use a server whose certificate Chromium has refused. */
export async function mayTrust(
  network: SessionNetwork,
  page: Page,
  url: string,
  refusal: string,
): Promise<boolean> {
  const { hostname, port } = new URL(url);
  const { forwarder } = await network.context();
  // Chromium doesn't pass on a certificate before it is accepted, so the shell reads it over a connection of its own.
  const shaken = await connectTls(forwarder, hostname, Number(port) || 443).catch(() => undefined);
  if (!shaken) return false;
  const { certificate } = shaken;
  shaken.socket.destroy();
  // Chromium doesn't know the tests' authorities.
  const error = testAuthorities.length > 0 ? shaken.error : `net::${refusal}`;
  const verdict = await verifyCertificate(network.verifyProc(), certificate, hostname, error);
  if (verdict !== 'engine') return verdict === 'accept';
  return error === 'net::OK' || askApplication(page, url, error, certificate);
}

function askApplication(
  { contents, navigations }: Page,
  url: string,
  error: string,
  certificate: Electron.Certificate,
): Promise<boolean> | boolean {
  const event = preventable();
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const isMainFrame = navigations.isNavigatingTo(url);
  contents.emit('certificate-error', event, url, error, certificate, oneTime(resolve), isMainFrame);
  return event.defaultPrevented && promise;
}

function describe(certificate: X509Certificate): Electron.Certificate {
  const { subject, issuer, serialNumber, fingerprint256, validFromDate, validToDate } = certificate;
  const hash = Buffer.from(fingerprint256.replaceAll(':', ''), 'hex').toString('base64');
  return {
    data: certificate.toString(),
    fingerprint: `sha256/${hash}`,
    serialNumber,
    subjectName: commonName(subject),
    issuerName: commonName(issuer),
    subject: principal(subject),
    issuer: principal(issuer),
    issuerCert: undefined as unknown as Electron.Certificate,
    validStart: validFromDate.getTime() / 1000,
    validExpiry: validToDate.getTime() / 1000,
  };
}

const commonName = (name: string) => /^CN=(.*)$/m.exec(name)?.[1] ?? '';

function principal(name: string): Electron.CertificatePrincipal {
  return {
    commonName: commonName(name),
    organizations: [],
    organizationUnits: [],
    country: '',
    state: '',
    locality: '',
  };
}
