import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { keyPathOf } from './script.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Creates a self-signed certificate and its key, unless the file has a valid one. */
export function ensureCertificate(path: string): void {
  if (existsSync(path)) {
    const { validToDate } = new X509Certificate(readFileSync(path));
    if (validToDate.getTime() > Date.now() + DAY_MS) return;
    rmSync(path);
  }
  mkdirSync(dirname(path), { recursive: true });
  const key = keyPathOf(path);
  createOnce(key, ['ecparam', '-name', 'prime256v1', '-genkey', '-noout']);
  const names = 'subjectAltName=DNS:localhost,IP:127.0.0.1';
  createOnce(path, [
    ...['req', '-x509', '-days', '30', '-subj', '/CN=localhost', '-addext', names],
    ...['-key', key],
  ]);
}

/** Creates a file atomically. If several tests do that at the same time, all use the first one. */
function createOnce(path: string, args: string[]): void {
  const draft = `${path}.${process.pid}`;
  execFileSync('openssl', [...args, '-out', draft], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  try {
    linkSync(draft, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    rmSync(draft);
  }
}
