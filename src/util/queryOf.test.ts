import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCOUNT_SIGN_IN_HOST } from '../guest/siteLists.ts';
import { followAccessProxy } from '../guest/urls/accessProxy.ts';
import { isExternalOnlyAuthUrl, isOAuthPopupUrl } from '../guest/urls/signInUrls.ts';
import { redactUrlTokens } from '../languageServer/redaction.ts';
import { queryOf } from './queryOf.ts';
import { ACCESS_PROXY_REDIRECT_HOST } from './services.ts';

test('a query with a million names takes linear time', () => {
  const readers: [string, (url: string) => unknown][] = [
    [`https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/a`, isExternalOnlyAuthUrl],
    ['https://site.test/authorize', isOAuthPopupUrl],
    [`https://${ACCESS_PROXY_REDIRECT_HOST}/corvell/pen`, followAccessProxy],
    ['https://site.test/', redactUrlTokens],
  ];
  const query = 'ab&'.repeat(1_000_000);
  for (const [address, read] of readers) {
    // Unlike the clock, this doesn't count what other processes of a busy machine take.
    const begun = process.cpuUsage();
    read(`${address}?${query}`);
    const { user, system } = process.cpuUsage(begun);
    const took = (user + system) / 1000;
    assert.ok(took < 4000, `${address}: ${took} ms`);
  }
});

test('a query is read as `searchParams` reads it', () => {
  for (const query of ['', '?a&b=1&&c=&=d&&', '??a&%61+b&a=b=c', '?&?a', '?=']) {
    const url = new URL(`https://site.test/${query}`);
    assert.deepEqual([...queryOf(url)], [...url.searchParams], query);
  }
});
