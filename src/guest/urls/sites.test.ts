import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getSchemefulSite, isCrossSite } from './sites.ts';

test('a site is a scheme with a registrable domain', () => {
  const cases: [url: string, site: string][] = [
    ['https://www.a.test:8443/page?x#y', 'https://a.test'],
    ['http://x.y.a.test./', 'http://a.test'],
    ['https://a.b.CO.uk/', 'https://b.co.uk'],
    ['https://b.co.uk/', 'https://b.co.uk'],
    ['https://a.b.co.com/', 'https://co.com'],
    ['https://one.github.io/', 'https://one.github.io'],
    ['https://x.one.github.io/', 'https://x.one.github.io'],
    ['https://github.io.a.test/', 'https://a.test'],
    ['http://intranet/', 'http://intranet'],
    ['http://10.0.0.1/', 'http://10.0.0.1'],
    ['http://0.0.0.0/', 'http://0.0.0.0'],
    ['http://[2001:db8::1]/', 'http://[2001:db8::1]'],
    ['http://127.0.0.2:3000/', 'http://localhost'],
    ['http://[::1]/', 'http://localhost'],
    ['http://x.localhost/', 'http://localhost'],
    ...['', 'about:blank', 'data:text/html,x', 'blob:https://a.test/1', 'file:///x'].map(
      (url): [string, string] => [url, ''],
    ),
  ];
  for (const [url, site] of cases) assert.equal(getSchemefulSite(url), site, url);
});

test('an address without a site is foreign to every page', () => {
  assert.equal(isCrossSite('https://x.a.test/', 'https://y.a.test/'), false);
  assert.equal(isCrossSite('http://a.test/', 'https://a.test/'), true);
  assert.equal(isCrossSite('about:blank', 'about:blank'), true);
});

test('a host of thousands of labels doesn’t block the application', () => {
  // Only the processor's time counts, as this process may stand still on a busy machine.
  const began = process.cpuUsage();
  assert.equal(getSchemefulSite(`http://${'a.'.repeat(30_000)}test/`), 'http://a.test');
  assert.ok(process.cpuUsage(began).user < 500_000);
});
