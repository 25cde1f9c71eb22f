import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCOUNT_SIGN_IN_HOST, FAMILY_WEB_SITE_HOST } from '../siteLists.ts';
import { isExternalOnlyAuthUrl, isOAuthPopupUrl } from './signInUrls.ts';

const account = `https://${ACCOUNT_SIGN_IN_HOST}`;
const signIn = (redirect: string, path = '/o/oauth2/auth') =>
  `${account}${path}?redirect_uri=${encodeURIComponent(redirect)}`;

test('a sign-in needs the system browser if no page can receive its result', () => {
  const cases: [redirectUri: string, external: boolean][] = [
    ['http://127.0.0.1:8085/cb', true],
    ['https://localhost/cb', true],
    ['com.example.app:/cb', true],
    [' OOB ', true],
    ['urn:ietf:wg:oauth:2.0:oob:auto', true],
    [`https://${FAMILY_WEB_SITE_HOST}/oauth-callback/`, true],
    [`http://${FAMILY_WEB_SITE_HOST}/oauth-callback`, false],
    [`https://${FAMILY_WEB_SITE_HOST}/other`, false],
    ['https://site.test/cb', false],
    ['storagerelay://https/site.test', false],
    ['about:blank', false],
    ['http://', false],
    ['postmessage', false],
    ['', false],
  ];
  for (const [redirectUri, external] of cases) {
    assert.equal(isExternalOnlyAuthUrl(signIn(redirectUri)), external, redirectUri);
  }
});

test('of the account host’s pages only sign-ins need the system browser', () => {
  const loopback = 'http://127.0.0.1/';
  const through = (next: string) =>
    `${account}/signin/oauth/consent?continue=${encodeURIComponent(next)}`;
  const cases: [url: string, external: boolean][] = [
    [signIn(loopback, '/u/1/o/oauth2/auth'), true],
    [signIn(loopback, '/signin/oauth'), true],
    [signIn(loopback, '/o/oauth2x'), false],
    [signIn(loopback, '/O/oauth2'), false],
    [signIn(loopback).replace('accounts', 'other'), false],
    [signIn(loopback).replace('https', 'ftp'), false],
    [through(signIn(loopback)), true],
    [through(signIn(loopback).replace(account, '')), true],
    [through(signIn(loopback).replace(account, 'https://other.test')), false],
    [through(through(signIn(loopback))), false],
    [through('http://['), false],
    ['no url', false],
  ];
  for (const [url, external] of cases) assert.equal(isExternalOnlyAuthUrl(url), external, url);
});

test('sign-ins that need a popup are recognised by their host, path or query', () => {
  const popups = [
    `${account}/anything`,
    'https://github.com/Login/OAuth/authorize',
    'https://www.facebook.com/v19.0/dialog/oauth',
    'https://slack.com/oauth/v2/authorize',
    'https://discord.com/api/oauth2/authorize',
    'https://acme.okta.com/app/crm/sso/saml',
    'https://any.test/oauth/authorize',
    'https://any.test/x/oauth2/v2.0/authorisation/',
    'https://any.test/realms/a/protocol/openid-connect/auth',
    'https://any.test/auth?client_id=1&response_type=code',
    'https://any.test/connect/authorize',
  ];
  const others = [
    'https://github.com/login',
    'https://github.com/login/oauthx',
    'https://okta.com/login',
    'https://evilokta.com/login',
    'https://any.test/search?client_id=1&redirect_uri=x',
    'https://any.test/auth?client_id=1',
    'https://any.test/oauth/token',
    'https://any.test/author?client_id=1&redirect_uri=x',
    'ftp://any.test/oauth/authorize',
    'no url',
  ];
  for (const url of popups) assert.equal(isOAuthPopupUrl(url), true, url);
  for (const url of others) assert.equal(isOAuthPopupUrl(url), false, url);
});
