/*
 * Feeds plain state objects to the two text builders and compares the strings they return, so no
 * window or menu is opened. The first test varies the level and the two addresses behind the title
 * warning, the second the certificate and the address behind the info box.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatConnectionInfo, formatPopupSecurityLabel } from './connectionInfo.ts';

const PAGE = 'https://a.test/page';

test('a popup’s title warns only of the site that it names', () => {
  // Each row holds the level, the address that the state is about, the address in the title and
  // the expected label. Two blank addresses are equal but have no origin, so they give no warning.
  const cases = [
    ['dangerous', PAGE, 'https://a.test/other', '⚠ Not secure'],
    ['insecure', PAGE, PAGE, 'Not secure'],
    ['secure', PAGE, PAGE, ''],
    ['dangerous', PAGE, 'https://b.test/', ''],
    ['dangerous', 'about:blank', 'about:blank', ''],
  ] as const;
  for (const [level, url, shown, label] of cases) {
    assert.equal(formatPopupSecurityLabel({ level, url }, shown), label);
  }
});

test('the connection info of a popup names the certificate and its error', () => {
  // A start of 0 is printed as unknown, since only times above zero count as dates.
  const certificate = { subjectName: 'a.test', issuer: 'CA', validFromMs: 0, validToMs: 1e12 };
  const date = new Date(1e12).toLocaleString();
  const broken = formatConnectionInfo({
    url: PAGE,
    level: 'dangerous',
    certificateError: 'net::ERR_CERT_DATE_INVALID',
    certificate: { ...certificate, protocol: 'TLS 1.3' },
  });
  assert.equal(broken.message, 'https://a.test');
  // The slice drops the two summary lines and begins at the blank line before the certificate.
  assert.deepEqual(broken.detail.split('\n').slice(2), [
    ...['', 'Certificate details', 'Error: net::ERR_CERT_DATE_INVALID', 'Issued to: a.test'],
    ...['Issued by: CA', 'Valid from: unknown', `Valid until: ${date}`, 'Protocol: TLS 1.3'],
  ]);
  const sound = formatConnectionInfo({ url: 'data:,a', level: 'secure', certificate });
  assert.equal(sound.message, 'data:,a');
  assert.match(sound.detail, /\n\nCertificate is valid\nIssued to/);
  assert.deepEqual(formatConnectionInfo({ url: '', level: 'neutral' }), {
    message: 'This page',
    detail: 'Connection security information is not available for this page',
  });
});
