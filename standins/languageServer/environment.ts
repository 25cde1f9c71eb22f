import { join } from 'node:path';
import { ensureCertificate } from './certificate.ts';

const certificate = join(import.meta.dirname, '../../node_modules/.cache/language-server.pem');

/** Lets the application start this stand-in, and trust the certificate made for it here. */
export function standinEnvironment(): Record<string, string> {
  ensureCertificate(certificate);
  return {
    PARLUNE_LANGUAGE_SERVER_BIN: join(import.meta.dirname, 'quorvane-ls'),
    VMR_LS_PINNED_CERT_PATH: certificate,
  };
}
