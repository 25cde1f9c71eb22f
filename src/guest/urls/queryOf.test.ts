import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isProtectedNetworkUrl, sanitizeNetworkUrl } from '../network/networkUrls.ts';
import { ACCOUNT_SIGN_IN_HOST } from '../siteLists.ts';
import { queryOf } from './queryOf.ts';
import { isExternalOnlyAuthUrl, isOAuthPopupUrl } from './signInUrls.ts';

test('a query of countless names stops nobody for long', () => {
  const names = 'ab&'.repeat(500_000);
  const begun = performance.now();
  assert.equal(isExternalOnlyAuthUrl(`https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/a?${names}`), false);
  assert.equal(isOAuthPopupUrl(`https://site.test/auth?${names}`), false);
  assert.equal(isProtectedNetworkUrl(`https://site.test/?${names}`), true);
  assert.equal(sanitizeNetworkUrl(`https://site.test/?${names}`), 'https://site.test/');
  const took = performance.now() - begun;
  assert.ok(took < 1000, `${took} ms`);
});

test('a query is read as it always is', () => {
  for (const query of ['', '?a&b=1&&c=&=d&&', '??a&%61+b&a=b=c', '?&?a', '?=']) {
    const url = new URL(`https://site.test/${query}`);
    assert.deepEqual([...queryOf(url)], [...url.searchParams], query);
  }
});
