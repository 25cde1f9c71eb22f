/*
 * Checks which handshakes `decideTlsTrust` accepts and which certificates `resolvePinnedCerts`
 * takes from a file. The first test needs no connection, as it passes handshake results as plain
 * values. The second rewrites one temporary file and compares fingerprints.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeCertificate } from '../../test/certificates.ts';
import {
  certFingerprint256,
  decideTlsTrust,
  type Handshake,
  PINNED_LS_CERTS_PEM,
  resolvePinnedCerts,
  type TlsTrust,
} from './lsTrust.ts';

const refused = (reason: string): TlsTrust => ({
  accepted: false,
  reason: `TLS verification failed: ${reason}`,
});
/**
 * Only the two errors about dates get this ending, since for others the fingerprint isn't
 * compared.
 */
const foreign = 'and the certificate is not the pinned LS certificate';

test('a pinned certificate is trusted even if it has expired, and no other faulty one is', () => {
  // The rows also cover the forms of an error: a text, an object with a code, an `Error` with only
  // a message, and none. `ab:cd` matches because the peer's fingerprint is put in upper case
  // first.
  for (const [handshake, expected] of [
    [{ authorized: true }, { accepted: true, viaPinFallback: false }],
    [
      { authorizationError: 'CERT_HAS_EXPIRED', peerFingerprint256: 'ab:cd' },
      { accepted: true, viaPinFallback: true },
    ],
    [
      { authorizationError: { code: 'CERT_NOT_YET_VALID' }, peerFingerprint256: 'AB:CE' },
      refused(`CERT_NOT_YET_VALID ${foreign}`),
    ],
    [{ authorizationError: 'CERT_HAS_EXPIRED' }, refused(`CERT_HAS_EXPIRED ${foreign}`)],
    [
      { authorizationError: 'SELF_SIGNED_CERT_IN_CHAIN', peerFingerprint256: 'AB:CD' },
      refused('SELF_SIGNED_CERT_IN_CHAIN'),
    ],
    [{ authorizationError: new Error('odd') }, refused('odd')],
    [{}, refused('UNKNOWN')],
  ] satisfies [Partial<Handshake>, TlsTrust][]) {
    assert.deepEqual(decideTlsTrust({ authorized: false, ...handshake }, ['AB:CD']), expected);
  }
});

test('the file of further certificates is trusted only if it is valid', (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ls-trust-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const path = join(dir, 'extra.pem');
  const [certificate = ''] = PINNED_LS_CERTS_PEM;
  const extra = (text: string) => {
    writeFileSync(path, text);
    // With no pinned certificates passed in, all results come from the file.
    return resolvePinnedCerts([], { VMR_LS_PINNED_CERT_PATH: path }).map(certFingerprint256);
  };
  assert.deepEqual(extra(certificate), [certFingerprint256(certificate)]);
  // The cut text has no END line, so no block is found.
  assert.deepEqual(extra(certificate.slice(0, 200)), []);
  const { cert } = makeCertificate();
  // Indentation and text between the blocks must not matter, and the order of the file is kept.
  const both = `${cert}\nnot a certificate\n${certificate.replace(/^/gm, '  ')}`;
  assert.deepEqual(extra(both), [cert, certificate].map(certFingerprint256));
});
