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
import type { Forwarder } from '../engine/forwarder.ts';
import { preventable } from '../offered.ts';
import { netErrorCode } from '../page/netErrors.ts';
import type { Page } from '../page/page.ts';
import { runningEngine } from '../state.ts';
import type { Way } from './client.ts';

export type VerifyProc = Parameters<Electron.Session['setCertificateVerifyProc']>[0];

/** What became of a certificate: "engine" leaves it to whatever would have happened anyway. */
export type Verdict = 'accept' | 'refuse' | 'engine';

const VERDICTS: Record<number, Verdict> = { 0: 'accept', [-3]: 'engine' };
const HANDSHAKE_MS = 5_000;
const UNKNOWN_AUTHORITY = 'net::ERR_CERT_AUTHORITY_INVALID';

/** Node's reasons, in Chromium's words. Any other means an authority that nobody knows. */
const ERRORS: Record<string, string> = {
  CERT_HAS_EXPIRED: 'net::ERR_CERT_DATE_INVALID',
  CERT_NOT_YET_VALID: 'net::ERR_CERT_DATE_INVALID',
  ERR_TLS_CERT_ALTNAME_INVALID: 'net::ERR_CERT_COMMON_NAME_INVALID',
  CERT_REVOKED: 'net::ERR_CERT_REVOKED',
};

/** Authorities that tests have made, as PEM texts: servers that they vouch for are good ones. */
export const testAuthorities: string[] = [];

/** All authorities that Chromium knows. To read them takes a tenth of a second, and few need them. */
let everyAuthority: SecureContext | undefined;

/** A secure connection on the session's way, whoever answers there, and what is wrong with it. */
export async function shakeHands(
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
    return shakeHands(forwarder, host, port, everyAuthority);
  }
  return { socket, error, certificate: describe(shown) };
}

function errorOf({ authorizationError: reason }: TLSSocket): string {
  const code = reason && String((reason as { code?: string }).code ?? reason);
  return code ? (ERRORS[code] ?? UNKNOWN_AUTHORITY) : 'net::OK';
}

/** Chromium has a switch for single keys that it is to let pass. */
function isAllowedKey({ publicKey }: X509Certificate): boolean {
  const allowed = runningEngine().switches.get('ignore-certificate-errors-spki-list');
  if (!allowed) return false;
  const key = publicKey.export({ type: 'spki', format: 'der' });
  return allowed.split(',').includes(createHash('sha256').update(key).digest('base64'));
}

/** What the session's own check says, which is asked about good certificates too. */
export async function judge(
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
    resolve,
  );
  return VERDICTS[await promise] ?? 'refuse';
}

/** Whether a page may use a server whose certificate Chromium has refused. */
export async function mayTrust(
  way: Way,
  page: Page,
  url: string,
  refusal: string,
): Promise<boolean> {
  const { hostname, port } = new URL(url);
  const { forwarder } = await way.context();
  // Chromium doesn't show a certificate before it was accepted, so a handshake of our own reads it.
  const shaken = await shakeHands(forwarder, hostname, Number(port) || 443).catch(() => undefined);
  if (!shaken) return false;
  const { certificate } = shaken;
  shaken.socket.destroy();
  // Only the shell knows the authorities of tests.
  const error = testAuthorities.length > 0 ? shaken.error : `net::${refusal}`;
  const verdict = await judge(way.verifyProc(), certificate, hostname, error);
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
  contents.emit('certificate-error', event, url, error, certificate, resolve, isMainFrame);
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
