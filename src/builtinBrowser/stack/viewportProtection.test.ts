/*
 * Checks which addresses count as sign-in pages, both direct ones and ones nested in access proxy
 * redirects. `wrap` builds the nested ones from the inside out, and one table pairs each address
 * with the expected answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCESS_PROXY_REDIRECT_HOST, SIGN_IN_HOST } from '../../util/services.ts';
import { isProtectedViewportOverrideUrl } from './viewportProtection.ts';

const wrap = (url: string, times = 1): string =>
  times === 0
    ? url
    : wrap(
        `https://${ACCESS_PROXY_REDIRECT_HOST}/corvell/pen?url=${encodeURIComponent(url)}`,
        times - 1,
      );

test('sign-in pages are recognised, also as the target of a redirect', () => {
  const signIn = `https://${SIGN_IN_HOST}/`;
  // Seven nested redirects still lead to the sign-in page, while eight give false. A redirect
  // without a target counts as protected.
  const cases: [string, boolean][] = [
    [signIn, true],
    [`https://tenant.okta.com/login`, true],
    [`https://help.okta.com/`, false],
    ['https://site.test/', false],
    ['no address', false],
    [wrap(signIn), true],
    [wrap('https://site.test/'), false],
    [`https://${ACCESS_PROXY_REDIRECT_HOST}/corvell/pen`, true],
    [wrap(signIn, 7), true],
    [wrap(signIn, 8), false],
  ];
  for (const [url, isProtected] of cases) {
    // Each layer encodes the percent signs below it again, so the message is cut.
    assert.equal(isProtectedViewportOverrideUrl(url), isProtected, url.slice(0, 120));
  }
});
