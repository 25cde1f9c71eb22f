import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { keyPathOf } from './script.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Makes a self-signed certificate, with its key beside it, unless a valid one is there already. */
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

/** Tests that start together share one pair: the first file wins, and nobody sees half of it. */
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
