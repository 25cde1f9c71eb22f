/*
 * Checks which addresses count as protected sign-in pages, by host and through nested links of the
 * access proxy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCESS_PROXY_REDIRECT_HOST, SIGN_IN_HOST } from '../../util/services.ts';
import { isProtectedIdentityProviderUrl } from './promptProtection.ts';

test('protected sign-in pages are recognised, also behind redirects', () => {
  const signIn = `https://${SIGN_IN_HOST}/`;
  // Wraps the address in that many proxy links, each holding the next one encoded in its `url`
  // parameter.
  const behind = (url: string, redirects: number): string =>
    redirects === 0
      ? url
      : behind(
          `https://${ACCESS_PROXY_REDIRECT_HOST}/corvell/pen?url=${encodeURIComponent(url)}`,
          redirects - 1,
        );
  const cases: [url: string, isProtected: boolean][] = [
    [signIn, true],
    [`https://www.${SIGN_IN_HOST.toUpperCase()}./`, true],
    [`blob:https://${SIGN_IN_HOST}/1`, true],
    ['https://team.okta.com/', true],
    ['https://help.okta.com/', false],
    ['https://www.okta.com/', false],
    ['https://okta.com.example/', false],
    [behind(signIn, 7), true],
    [behind(signIn, 8), false],
    [behind('https://a.test/', 1), false],
    ['about:blank', false],
    ['null', false],
  ];
  for (const [url, isProtected] of cases) {
    assert.equal(isProtectedIdentityProviderUrl(url), isProtected, url);
  }
});
