import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCESS_PROXY_REDIRECT_HOST, SIGN_IN_HOST } from '../../util/services.ts';
import {
  isCrossOriginSensitiveBrackwellUrl,
  isProtectedNetworkUrl,
  sanitizeNetworkUrl,
} from './networkUrls.ts';

const SIGN_IN = `https://${SIGN_IN_HOST}/`;
const via = (param: string, url: string) => `https://a.test/?${param}=${encodeURIComponent(url)}`;
const nested = (depth: number, url: string): string =>
  depth === 0 ? url : via('url', nested(depth - 1, url));

test('requests for sign-ins, tokens and metadata are protected, also inside other addresses', () => {
  const cases: [url: string, isProtected: boolean][] = [
    ['https://a.test/oauth2/token', false],
    ...['', '/a', 'about:blank', 'data:,x', 'ftp://a.test/'].map((url): [string, boolean] => [
      url,
      true,
    ]),
    [`https://x.${SIGN_IN_HOST}./`, true],
    [`https://not${SIGN_IN_HOST}/`, false],
    ['https://www.github.com/LOGIN/oauth/access_token', true],
    ['https://github.com/login', false],
    ['https://api.github.com/login/oauth/', false],
    ['https://me.okta.com/', true],
    ['https://okta.com/', false],
    ['https://developer.okta.com/', false],
    ['http://169.254.169.254/latest', true],
    ['http://[::ffff:169.254.1.1]/', true],
    ['http://[fe80::1]/', true],
    [`https://a.test/?${'a'.repeat(20_000)}`, false],
    [`https://a.test/?${'a'.repeat(20_000)}&continue=${encodeURIComponent(SIGN_IN)}`, true],
    [`https://${'a'.repeat(20_000)}@b.test/`, true],
    [via('continue', SIGN_IN), true],
    [via('continue', 'https://b.test/'), false],
    [`${via('continue', SIGN_IN)}&url=`, false],
    [nested(6, SIGN_IN), true],
    [nested(7, 'https://b.test/'), false],
    [nested(8, 'https://b.test/'), true],
  ];
  for (const [url, isProtected] of cases)
    assert.equal(isProtectedNetworkUrl(url), isProtected, url);
});

test('requests to the maker’s private hosts are logged for their own pages only', () => {
  const url = 'https://mail.quorvane.example/inbox';
  assert.equal(isCrossOriginSensitiveBrackwellUrl(url, 'https://mail.quorvane.example'), false);
  assert.equal(isCrossOriginSensitiveBrackwellUrl(url, 'https://a.test'), true);
  assert.equal(isCrossOriginSensitiveBrackwellUrl(url, undefined), true);
  assert.equal(isCrossOriginSensitiveBrackwellUrl('https://quorvane.example/', undefined), false);
  assert.equal(
    isCrossOriginSensitiveBrackwellUrl(`https://${ACCESS_PROXY_REDIRECT_HOST}/`, ''),
    true,
  );
});

test('a logged address has no secrets', () => {
  const cases: [url: string, shown: string][] = [
    [
      'https://me:pass@a.test/?x=%20&access_token=1&y_sig=2&design=3&access_token=4',
      'https://a.test/?x=+&access_token=%5BREDACTED%5D&y_sig=%5BREDACTED%5D&design=3',
    ],
    ['https://a.test/?x=%20&design=3', 'https://a.test/?x=%20&design=3'],
    ['https://a.test/#id_token=1', 'https://a.test/#id_token=[REDACTED]'],
    ['/relative', ''],
    [`https://a.test/${'x'.repeat(2_000)}`, `https://a.test/${'x'.repeat(1_009)}`],
  ];
  for (const [url, shown] of cases) assert.equal(sanitizeNetworkUrl(url), shown, url);
});

test('long addresses don’t block the application', () => {
  const began = process.threadCpuUsage();
  const long = (part: string) => part.repeat(500_000);
  const urls = [`http://${long('.')}a/`, `http://a.test${long('/')}?${long('sig=1&')}`];
  // As many as a page can request within a few seconds.
  urls.push(...Array(400).fill(`http://a.test/?${'a&'.repeat(30_000)}`));
  for (const url of urls) {
    isProtectedNetworkUrl(url);
    sanitizeNetworkUrl(url);
  }
  // Processor time, as a busy machine may stand still meanwhile.
  assert.ok(process.threadCpuUsage(began).user < 2_000_000);
});
