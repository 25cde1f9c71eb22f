import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface Certificate {
  cert: string;
  key: string;
}

/** A self-signed certificate as the language server's; negative days make one that has expired. */
export function makeCertificate({ days = 2, address = '127.0.0.1' } = {}): Certificate {
  const cwd = mkdtempSync(join(tmpdir(), 'certificate-'));
  const openssl = (args: string) =>
    execFileSync('openssl', args.split(' '), { cwd, stdio: ['ignore', 'ignore', 'pipe'] });
  const read = (name: string) => readFileSync(join(cwd, name), 'utf8');
  try {
    writeFileSync(join(cwd, 'names'), `subjectAltName=DNS:localhost,IP:${address}`);
    openssl('ecparam -name prime256v1 -genkey -noout -out key');
    openssl('req -new -key key -subj /CN=localhost -out request');
    openssl(`x509 -req -in request -signkey key -days ${days} -extfile names -out cert`);
    return { cert: read('cert'), key: read('key') };
  } finally {
    rmSync(cwd, { recursive: true });
  }
}
