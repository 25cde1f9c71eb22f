import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface Certificate {
  cert: string;
  key: string;
}

interface Wanted {
  days?: number;
  address?: string;
  names?: string[];
  /** The certificate that signs this one. Without it, the certificate is self-signed. */
  issuer?: Certificate;
}

/** Creates a certificate, by default like that of the language server. With negative `days`, it has expired. */
export function makeCertificate({
  days = 2,
  address = '127.0.0.1',
  names = ['localhost'],
  issuer,
}: Wanted = {}): Certificate {
  const alternatives = [...names.map((name) => `DNS:${name}`), `IP:${address}`].join();
  const cwd = mkdtempSync(join(tmpdir(), 'certificate-'));
  const openssl = (args: string) =>
    execFileSync('openssl', args.split(' '), { cwd, stdio: ['ignore', 'ignore', 'pipe'] });
  const read = (name: string) => readFileSync(join(cwd, name), 'utf8');
  for (const [name, text] of Object.entries(issuer ?? {}))
    writeFileSync(join(cwd, `by-${name}`), text);
  const by = issuer ? ' -CA by-cert -CAkey by-key' : '';
  try {
    // This command adds key identifiers, which distinguish two authorities of the same name.
    openssl(
      `req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout key -out whole -subj /CN=${names[0]} -addext subjectAltName=${alternatives}${by}`,
    );
    if (issuer) return { cert: read('whole'), key: read('key') };
    openssl(`x509 -in whole -signkey key -days ${days} -out cert`);
    return { cert: read('cert'), key: read('key') };
  } finally {
    rmSync(cwd, { recursive: true });
  }
}
