import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Session } from 'electron';
import { ensureCertificate } from '../../standins/languageServer/certificate.ts';
import { PINNED_LS_CERTS_PEM } from '../util/lsTrust.ts';
import { setupLocalCertTrust } from './certificateCheck.ts';

const dir = mkdtempSync(join(tmpdir(), 'certificate-check-'));
after(() => rmSync(dir, { recursive: true }));

test("only the language server's certificates are accepted on the loopback address", () => {
  const foreign = join(dir, 'foreign.pem');
  ensureCertificate(foreign);
  let check: Parameters<Session['setCertificateVerifyProc']>[0] = null;
  setupLocalCertTrust({ setCertificateVerifyProc: (proc) => (check = proc) });
  const verdict = (hostname: string, data: string) => {
    let result: number | undefined;
    check?.({ hostname, certificate: { data } } as Parameters<typeof check>[0], (code) => {
      result = code;
    });
    return result;
  };
  const [pinned = ''] = PINNED_LS_CERTS_PEM;
  assert.equal(verdict('127.0.0.1', pinned), 0);
  assert.equal(verdict('localhost', readFileSync(foreign, 'utf8')), -2);
  // Chromium accepts certificates that Node can't parse.
  const odd = '-----BEGIN CERTIFICATE-----\nMAA=\n-----END CERTIFICATE-----\n';
  assert.equal(verdict('127.0.0.1', odd), -2);
  assert.equal(verdict('elsewhere.example', pinned), -3);
});
