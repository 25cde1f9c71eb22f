/*
 * Runs fixed lists of addresses through both checks, so that each address range and spelling is
 * pinned by an example.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isLocalNetworkHost, isRemoteOpenableUrl } from './localNetwork.ts';

const LOCAL = `localhost LOCALHOST. a.localhost 0.0.0.0 127.0.0.1 10.1.2.3 172.31.255.255 192.168.0.1
  169.254.169.254 100.64.0.1 100.127.0.1 224.0.0.1 255.255.255.255 [::] [::1] [::2] [::ffff:7f00:1]
  [64:ff9b::a9fe:a9fe] [2002:c0a8:101::1] [2002:6440::1] [fd00::1] [fe80::1] [ff02::1] [1:2:3] [::1::2]`;
const PUBLIC = `localhost.example a.localhost.example 8.8.8.8 172.32.0.1 172.15.0.1 100.128.0.1 100.63.0.1
  223.255.255.255 [::ffff:808:808] [::808:808] [64:ff9b::808:808] [64:ff9b:1::a00:1] [2002:808:808::1]
  [2001:db8::1] [fec0::1] 127.1`;

test('local addresses are recognised in all their spellings', () => {
  for (const host of LOCAL.split(/\s+/)) assert.equal(isLocalNetworkHost(host), true, host);
  for (const host of PUBLIC.split(/\s+/)) assert.equal(isLocalNetworkHost(host), false, host);
});

test('a host can only open public web addresses', () => {
  const refused = 'ftp://a.example http://127.0.0.1:8080 http://0177.1/ https://[::1]/ nothing';
  for (const url of refused.split(' ')) assert.equal(isRemoteOpenableUrl(url), false, url);
  for (const url of ['https://a.example/x', 'http://8.8.8.8/']) assert.ok(isRemoteOpenableUrl(url));
  assert.equal(isRemoteOpenableUrl(`https://a.example/${'x'.repeat(2 ** 15)}`), false);
});
