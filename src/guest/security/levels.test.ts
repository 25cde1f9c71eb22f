/*
 * Checks the functions that judge a connection, mostly by tables of inputs and expected results.
 * The strict deepEqual also fails on a surplus key, even one whose value is undefined, so the
 * cases prove that unknown details are left out. The tests share two fixtures, which they spread
 * into new objects and don't change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Protocol } from 'devtools-protocol';
import {
  applyBypassedHostOverride,
  applyMixedContent,
  fallbackSecurityDetailsForNavigation,
  normalizeTlsNetError,
  type SecurityLevel,
  securityDetailsFromCdpResponse,
  type WebviewSecurityDetails,
} from './levels.ts';

/**
 * In milliseconds, whereas the engine reports seconds: its validFrom of 1 must become 1000.
 */
const certificate = {
  subjectName: 'a.test',
  issuer: 'An authority',
  validFromMs: 1000,
  validToMs: 2000,
};
const SECURE: WebviewSecurityDetails = { level: 'secure', certificate };

test('a response has the engine’s security level, but is secure only with a certificate', () => {
  const securityDetails = {
    subjectName: 'a.test',
    issuer: 'An authority',
    validFrom: 1,
    validTo: 2,
    protocol: 'TLS 1.3',
  };
  const levelOf = (url: string, securityState?: string, details?: object) =>
    securityDetailsFromCdpResponse({
      url,
      securityState,
      securityDetails: details,
    } as Protocol.Network.Response);
  // For http the address decides and the engine's state is ignored: loopback hosts are neutral,
  // others insecure. For https the state is translated, and an unknown one is neutral. These cases
  // pass no certificate, so even "secure" comes out as neutral.
  const cases: [url: string, state: string | undefined, SecurityLevel][] = [
    ['http://a.test/', 'secure', 'insecure'],
    ['http://0.0.0.0/', 'secure', 'insecure'],
    ['http://localhost:80/', 'insecure', 'neutral'],
    ['http://x.localhost/', 'insecure', 'neutral'],
    ['http://127.1.2.3/', 'insecure', 'neutral'],
    ['http://[::1]/', 'insecure', 'neutral'],
    ['https://a.test/', 'secure', 'neutral'],
    ['https://a.test/', 'insecure', 'insecure'],
    ['https://a.test/', 'insecure-broken', 'dangerous'],
    ['https://a.test/', 'info', 'neutral'],
    ['https://a.test/', undefined, 'neutral'],
  ];
  for (const [url, state, level] of cases) {
    assert.deepEqual(levelOf(url, state), { level }, `${url} ${state}`);
  }
  assert.deepEqual(levelOf('https://a.test/', 'secure', securityDetails), {
    level: 'secure',
    certificate: { ...certificate, protocol: 'TLS 1.3' },
  });
});

test('a document without a response is secure only if a secure page of its origin has made it', () => {
  // The address serves to compare origins and must not show up in the result.
  const from = (url: string, details = SECURE) => ({ ...details, url });
  const maker = from('https://a.test/page');
  // A blob takes over the previous document's details if both have the same origin, port included,
  // and that document is secure without a certificate error. A blob without a web origin is
  // insecure, like a data address. The https address stays neutral although its origin matches,
  // because only blobs inherit.
  const cases: [url: string, previous: typeof maker, expected: WebviewSecurityDetails][] = [
    ['blob:https://a.test/1', maker, SECURE],
    ['blob:https://a.test/1', from('blob:https://a.test/2'), SECURE],
    ['blob:https://a.test:8443/1', maker, { level: 'neutral' }],
    ['blob:https://a.test/1', from(maker.url, { level: 'neutral' }), { level: 'neutral' }],
    [
      'blob:https://a.test/1',
      from(maker.url, { ...SECURE, certificateError: 'net::ERR' }),
      { level: 'neutral' },
    ],
    ['blob:http://a.test/1', maker, { level: 'insecure' }],
    ['blob:http://localhost/1', maker, { level: 'neutral' }],
    ['blob:null/1', maker, { level: 'insecure' }],
    ['DATA:text/html,x', maker, { level: 'insecure' }],
    ['http://a.test/', maker, { level: 'insecure' }],
    ['https://a.test/', maker, { level: 'neutral' }],
    ['about:blank', maker, { level: 'neutral' }],
  ];
  for (const [url, previous, expected] of cases) {
    assert.deepEqual(fallbackSecurityDetailsForNavigation(url, previous), expected, url);
  }
});

test('a page whose certificate the user let pass stays dangerous until its host shows another certificate', () => {
  const error = 'net::ERR_CERT_DATE_INVALID';
  const bypassed: WebviewSecurityDetails = {
    level: 'dangerous',
    certificateError: error,
    certificate,
  };
  const withProtocol = { ...certificate, protocol: 'TLS 1.3' };
  // Differs in the end of its validity alone, 3000 instead of 2000, which is enough to make it
  // another certificate.
  const other = { ...SECURE, certificate: { ...certificate, validToMs: 3000 } };
  // The protocol isn't compared, so this still counts as the bypassed certificate. The result
  // keeps the newer copy, with its protocol.
  assert.deepEqual(
    applyBypassedHostOverride({ level: 'secure', certificate: withProtocol }, bypassed),
    { ...bypassed, certificate: withProtocol },
  );
  // With no certificate to compare, the bypassed one is assumed and the page stays dangerous.
  assert.deepEqual(applyBypassedHostOverride({ level: 'neutral' }, bypassed), bypassed);
  assert.equal(applyBypassedHostOverride(other, bypassed), other);
  assert.equal(applyBypassedHostOverride(SECURE, undefined), SECURE);
});

test('mixed content lowers the level of a page, and never raises it', () => {
  const cases: [level: SecurityLevel, kind: 'passive' | 'active', result: SecurityLevel][] = [
    ['secure', 'passive', 'insecure'],
    ['dangerous', 'passive', 'dangerous'],
    ['secure', 'active', 'dangerous'],
  ];
  for (const [level, mixedContent, result] of cases) {
    assert.deepEqual(applyMixedContent({ level }, mixedContent), { level: result, mixedContent });
  }
  // Without a kind the old mark is dropped, and the level stays as given.
  assert.deepEqual(applyMixedContent({ ...SECURE, mixedContent: 'active' }, undefined), SECURE);
});

test('TLS and certificate errors are told from other load errors', () => {
  // ERR_CERTAINLY is no match because an underscore must follow "CERT". Spaces around a name are
  // trimmed, and "net::" is added only where it is missing.
  const cases: [description: string, error: string | undefined][] = [
    ['ERR_CERT_REVOKED', 'net::ERR_CERT_REVOKED'],
    [' net::ERR_SSL_PROTOCOL_ERROR ', 'net::ERR_SSL_PROTOCOL_ERROR'],
    ['ERR_BAD_SSL_CLIENT_AUTH_CERT', 'net::ERR_BAD_SSL_CLIENT_AUTH_CERT'],
    ['ERR_CERTAINLY', undefined],
    ['ERR_CONNECTION_REFUSED', undefined],
    ['', undefined],
  ];
  for (const [description, error] of cases) {
    assert.equal(normalizeTlsNetError(description), error, description);
  }
});
