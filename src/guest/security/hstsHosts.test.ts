/*
 * Feeds made-up responses to one HstsHosts, then checks which hosts it includes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Protocol } from 'devtools-protocol';
import { HstsHosts } from './hstsHosts.ts';

test('a host counts as an HSTS host once it has sent the header over a valid connection', () => {
  const hosts = new HstsHosts();
  // The port is part of the address but not of what is recorded, as hosts are kept by hostname.
  const hear = (host: string, value: string, securityState = 'secure', scheme = 'https') =>
    hosts.record({
      url: `${scheme}://${host}:8443/`,
      headers: { 'Strict-transport-security': value },
      securityState,
    } as unknown as Protocol.Network.Response);
  hear('a.test', 'max-age=1');
  hear('b.test', 'preload; Max-Age = "100" ; includeSubDomains');
  // Includes its subdomains, yet must not cover notb.test: a top-level domain alone is never
  // looked up as a parent.
  hear('test', 'max-age=1; includeSubDomains');
  hear('c.test', 'includeSubDomains');
  hear('d.test', 'max-age=1', 'insecure-broken');
  hear('e.test', 'max-age=1', 'secure', 'http');
  hear('f.test', 'max-age=1');
  // A max-age of 0 takes back the entry that the line before has made.
  hear('f.test', 'max-age=0');
  const cases: [host: string, isSecure: boolean][] = [
    ['a.test', true],
    ['x.a.test', false],
    ['b.test', true],
    ['y.x.b.test', true],
    ['notb.test', false],
    ['c.test', false],
    ['d.test', false],
    ['e.test', false],
    ['f.test', false],
    ['anything.dev', true],
    ['anything.dev.', true],
  ];
  for (const [host, isSecure] of cases) assert.equal(hosts.includes(host), isSecure, host);
});
