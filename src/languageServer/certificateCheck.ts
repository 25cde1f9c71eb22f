import type { Session } from 'electron';
import { certFingerprint256, resolvePinnedCerts } from '../util/lsTrust.ts';

/** Results of a certificate check, as Electron defines them. */
const ACCEPT = 0;
const REFUSE = -2;
const USE_CHROMIUMS_RESULT = -3;

/**
 * Lets the session's pages reach the language server, whose certificate is self-signed, and no
 * other server on the loopback address. Replaces any earlier check of the session.
 */
export function setupLocalCertTrust(session: Pick<Session, 'setCertificateVerifyProc'>): void {
  const pinned = resolvePinnedCerts().map(certFingerprint256);
  session.setCertificateVerifyProc(({ hostname, certificate }, callback) => {
    if (hostname !== '127.0.0.1' && hostname !== 'localhost') return callback(USE_CHROMIUMS_RESULT);
    callback(pinned.includes(certFingerprint256(certificate.data)) ? ACCEPT : REFUSE);
  });
}
