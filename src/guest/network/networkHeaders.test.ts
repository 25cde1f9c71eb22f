import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SIGN_IN_HOST } from '../../util/services.ts';
import { scrubNetworkHeaders } from './networkHeaders.ts';

test('headers with credentials aren’t logged', () => {
  const secrets = [
    'Set-Cookie',
    'AUTHORIZATION',
    'X-Api-Key',
    'x-MyCsrfValue',
    ':path',
    'x-brkw-a',
  ];
  const harmless = ['access-control-allow-headers', 'sec-websocket-key', 'x-author', 'etag'];
  const raw = Object.fromEntries([...secrets, ...harmless].map((name) => [name, name]));
  assert.deepEqual(Object.keys(scrubNetworkHeaders(raw)), harmless);
});

test('addresses in logged headers lose their secrets', () => {
  const cases: [name: string, value: unknown, shown: string | undefined][] = [
    [
      'Location',
      'https://a.test/?code=1#access_token=2',
      'https://a.test/?code=%5BREDACTED%5D#access_token=[REDACTED]',
    ],
    ['location', `https://${SIGN_IN_HOST}/`, undefined],
    ['location', '/relative', undefined],
    ['referer', `https://a.test/${'x'.repeat(300)}`, `https://a.test/${'x'.repeat(300)}`],
    [
      'link',
      '</a>; rel=x, <https://a.test/?sig=1>; rel=y',
      '<>; rel=x, <https://a.test/?sig=%5BREDACTED%5D>; rel=y',
    ],
    [
      'refresh',
      '5; URL = "https://a.test/?key=1"',
      '5; URL = "https://a.test/?key=%5BREDACTED%5D"',
    ],
    ['x-list', ['a', 2], 'a, 2'],
    ['x-odd', { a: 1 }, ''],
    ['x-long', 'y'.repeat(300), 'y'.repeat(256)],
  ];
  for (const [name, value, shown] of cases) {
    assert.equal(scrubNetworkHeaders({ [name]: value })[name.toLowerCase()], shown, name);
  }
});

test('only the first headers of a request are logged, each cut to a length', () => {
  const raw = {
    cookie: '1',
    ...Object.fromEntries(Array.from({ length: 40 }, (_, i) => [`x-${i}`, i])),
  };
  const names = Object.keys(scrubNetworkHeaders(raw));
  assert.deepEqual([names.length, names[0], names.at(-1)], [32, 'x-0', 'x-31']);
});

test('a page can’t block the application with long headers', () => {
  const began = process.threadCpuUsage();
  for (const part of ['<', '<a', '<a>', 'url ', 'url=', 'https://a.test/?sig=1&']) {
    const value = part.repeat(256_000 / part.length);
    for (const name of ['link', 'refresh', 'location']) scrubNetworkHeaders({ [name]: value });
  }
  // Processor time, as a busy machine may stand still meanwhile.
  assert.ok(process.threadCpuUsage(began).user < 2_000_000);
});
