import assert from 'node:assert/strict';
import { test } from 'node:test';
import { signInUrl } from '../../../standins/remoteServer/signIn.ts';
import {
  classifyLoopbackSignInUrl,
  classifyOpenUrl,
  redirectsToLocalNetwork,
  withConsentPrompt,
  withState,
} from './hostSignInUrls.ts';
import { SIGN_IN_CLIENTS } from './signInClients.ts';

const PERSONAL = signInUrl(4321, 'its-state');
const PROVIDER = 'locations/global/workforcePools/acme-pool/providers/acme';
const organization = new URL(signInUrl(4321, 'its-state', [SIGN_IN_CLIENTS[2]!]));
organization.searchParams.delete('prompt');
organization.searchParams.set('provider_name', PROVIDER);
const ORGANIZATION = organization.href;

/** Changes or removes one parameter of a sign-in. */
function changed(url: string, name: string, value?: string): string {
  const copy = new URL(url);
  if (value === undefined) copy.searchParams.delete(name);
  else copy.searchParams.set(name, value);
  return copy.href;
}

test('the language server’s own sign-ins are recognised', () => {
  const signIn = { callbackPort: 4321, state: 'its-state' };
  assert.deepEqual(classifyOpenUrl(new URL(PERSONAL)), signIn);
  assert.deepEqual(classifyOpenUrl(new URL(ORGANIZATION)), { ...signIn, provider: PROVIDER });
  const scopes = new URL(PERSONAL).searchParams.get('scope')?.split(' ').reverse() ?? [];
  assert.ok(classifyOpenUrl(new URL(changed(PERSONAL, 'scope', scopes.join(' ')))));
});

test("a sign-in that differs from the server's in a single parameter is refused", () => {
  const scope = new URL(PERSONAL).searchParams.get('scope') ?? '';
  const port = (text: string) => changed(PERSONAL, 'redirect_uri', `http://${text}`);
  const refused = [
    changed(PERSONAL, 'login_hint', 'a'),
    changed(PERSONAL, 'Prompt', 'consent'),
    `${PERSONAL}&state=other`,
    changed(PERSONAL, 'client_id', 'other'),
    changed(PERSONAL, 'access_type', 'online'),
    changed(PERSONAL, 'response_type', 'token'),
    changed(PERSONAL, 'code_challenge', ''),
    changed(PERSONAL, 'code_challenge_method', 'plain'),
    changed(PERSONAL, 'state', ''),
    changed(PERSONAL, 'prompt'),
    changed(PERSONAL, 'prompt', 'none'),
    changed(PERSONAL, 'prompt', 'consent none'),
    changed(PERSONAL, 'provider_name', PROVIDER),
    changed(PERSONAL, 'scope', `${scope} email`),
    changed(PERSONAL, 'scope', scope.replace(/ \S+$/, '')),
    changed(PERSONAL, 'scope', scope.replace(' ', '  ')),
    changed(PERSONAL, 'scope', scope.replace(' ', '\t')),
    changed(PERSONAL, 'scope', scope.replace(/\S+$/, scope.split(' ')[0]!)),
    ...['[::1]:4321', 'LOCALHOST:4321', 'localhost:1023', 'localhost:0999', 'localhost:65536'].map(
      (host) => port(`${host}/auth/callback`),
    ),
    port('localhost:4321/auth/callback/'),
    port('localhost:4321/auth/callback?a'),
    port('127.1:4321/auth/callback'),
    PERSONAL.replace('https:', 'http:'),
    PERSONAL.replace('/auth?', '/other?'),
    PERSONAL.replace('//', '//user@'),
    `${PERSONAL}#a`,
    `${PERSONAL};`,
    changed(ORGANIZATION, 'prompt', 'consent'),
    changed(ORGANIZATION, 'provider_name'),
    changed(ORGANIZATION, 'provider_name', `${PROVIDER}/more`),
  ];
  for (const url of refused) assert.equal(classifyOpenUrl(new URL(url)), undefined, url);
});

const PLUGIN =
  'https://id.example/login?client_id=x&response_type=code&code_challenge=y&code_challenge_method=S256' +
  '&state=12345678&redirect_uri=http%3A%2F%2Flocalhost%3A4321%2Fcb';

test("other sign-ins are recognised if they can't go on without the user", () => {
  const signIn = { callbackPort: 4321, state: '12345678', origin: 'https://id.example' };
  const both = ['127.0.0.1', '::1'];
  assert.deepEqual(classifyLoopbackSignInUrl(new URL(PLUGIN)), {
    ...signIn,
    callbackPath: '/cb',
    listenHosts: both,
  });
  const bare = changed(`${PLUGIN}&Prompt=consent`, 'redirect_uri', 'http://127.0.0.1:4321');
  assert.deepEqual(classifyLoopbackSignInUrl(new URL(bare)), {
    ...signIn,
    callbackPath: '/',
    listenHosts: ['127.0.0.1'],
  });

  const refused = [
    ...['prompt=None', 'prompt=login+none', 'State=87654321', 'request_uri=a', 'Request=a'],
    ...['a=%26prompt=none', 'a=%00', '+prompt=none', '%20prompt=none', '=a', ''],
  ].map((part) => `${PLUGIN}&${part}`);
  refused.push(
    ...['1234567', 'x'.repeat(513), '1234 5678'].map((state) => changed(PLUGIN, 'state', state)),
    ...['//cb', '/a/./b', '/a/..', '/a?b', '/%61'].map((path) =>
      changed(PLUGIN, 'redirect_uri', `http://localhost:4321${path}`),
    ),
    changed(PLUGIN, 'code_challenge_method'),
    PLUGIN.replace('https:', 'http:'),
  );
  for (const url of refused) assert.equal(classifyLoopbackSignInUrl(new URL(url)), undefined, url);
});

test('`state` and `prompt` are replaced without a change to other parameters', () => {
  const url = (query: string) => new URL(`https://id.example/a?${query}`);
  assert.equal(withState(url('b=%7e+1&State=old&c'), 'n/w').search, '?b=%7e+1&state=n%2Fw&c');
  const prompts = [
    ['a=%7e', 'a=%7e&prompt=consent'],
    ['prompt=login&a', 'a&prompt=login%20consent'],
    ['prompt=login+consent&a', 'prompt=login+consent&a'],
    ['Prompt=consent&a', 'a&prompt=consent'],
  ];
  for (const [query = '', expected] of prompts) {
    assert.equal(withConsentPrompt(url(query)).search, `?${expected}`);
  }
});

test('redirects to this computer and its network are recognised', () => {
  const redirects = (name: string, target: string) =>
    redirectsToLocalNetwork(new URL(changed('https://id.example/', name, target)));
  assert.ok(redirects('redirect_uri', 'http://10.0.0.1/'));
  assert.ok(redirects('REDIRECT_URI', 'https://localhost/a'));
  for (const target of ['https://app.example/', 'editor:/back', 'nothing']) {
    assert.ok(!redirects('redirect_uri', target), target);
  }
});
