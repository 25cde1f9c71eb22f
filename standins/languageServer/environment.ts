import { join } from 'node:path';
import { ensureCertificate } from './certificate.ts';

const certificate = join(import.meta.dirname, '../../node_modules/.cache/language-server.pem');

/** Environment variables with which the application starts this stand-in and trusts its certificate. */
export function standinEnvironment(): Record<string, string> {
  ensureCertificate(certificate);
  return {
    PARLUNE_LANGUAGE_SERVER_BIN: join(import.meta.dirname, 'quorvane-ls'),
    VMR_LS_PINNED_CERT_PATH: certificate,
  };
}
