/*
 * Judges each URL of a table twice with `shouldBlockRemoteRequest`, once with the host's page at
 * `OWN` and once with no origin, as while the host isn't connected. Both answers are compared in
 * one assertion.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shouldBlockRemoteRequest } from './requestFilter.ts';

/**
 * The port counts too: the cases on 8444 and on the default port must be blocked although the
 * address is the same.
 */
const OWN = 'https://127.0.0.1:8443';

test("an SSH window reaches only its host's page and public servers", () => {
  // The two booleans tell whether the request is allowed, the reverse of what the filter returns.
  const cases: [url: string, connected: boolean, disconnected: boolean][] = [
    ['https://127.0.0.1:8443/a?b#c', true, false],
    ['wss://127.0.0.1:8443/socket', true, false],
    ['https://docs.example/a', true, true],
    ['wss://docs.example', true, true],
    ['data:text/html,a', true, true],
    ['blob:https://127.0.0.1:8443/id', true, true],
    ['plugin://tool-1/', true, true],
    // Other services on this computer, on the host and in their networks.
    ['https://127.0.0.1/', false, false],
    ['https://127.0.0.1:8444/', false, false],
    ['https://localhost:8443/', false, false],
    ['https://a.localhost:8443/', false, false],
    ['https://[::1]:8443/', false, false],
    ['https://[::ffff:127.0.0.1]:8443/', false, false],
    ['https://169.254.169.254/latest', false, false],
    ['https://192.168.1.1/', false, false],
    // Unencrypted requests, also to public names.
    ['http://127.0.0.1:8443/', false, false],
    ['http://docs.example/', false, false],
    ['ws://docs.example/', false, false],
    ['file:///etc/passwd', false, false],
    ['hub://link', false, false],
    // URLs that parsers may read in different ways.
    ['https://docs.example@127.0.0.1/', false, false],
    ['https://127.0.0.1\\@docs.example/', false, false],
    ['https:127.0.0.1/', false, false],
    ['https://2130706433/', false, false],
    ['https://', false, false],
    ['', false, false],
  ];
  for (const [url, connected, disconnected] of cases) {
    const allowed = [OWN, undefined].map((own) => !shouldBlockRemoteRequest(url, own));
    assert.deepEqual(allowed, [connected, disconnected], url);
  }
});
