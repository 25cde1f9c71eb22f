import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { keyPathOf } from './script.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Makes a self-signed certificate for the loopback address, unless a valid one is there already. */
export function ensureCertificate(path: string): void {
  if (existsSync(path) && existsSync(keyPathOf(path))) {
    const { validToDate } = new X509Certificate(readFileSync(path));
    if (validToDate.getTime() > Date.now() + DAY_MS) return;
  }
  mkdirSync(dirname(path), { recursive: true });
  execFileSync(
    'openssl',
    [
      ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'],
      ...['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost,IP:127.0.0.1'],
      ...['-days', '30', '-out', path, '-keyout', keyPathOf(path)],
    ],
    { stdio: ['ignore', 'ignore', 'pipe'] },
  );
}
