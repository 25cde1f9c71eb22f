import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, test } from 'node:test';
import { ensureCertificate } from '../../standins/languageServer/certificate.ts';
import { keyPathOf } from '../../standins/languageServer/script.ts';
import {
  buildLsRestartWindowUrl,
  mintBootstrapTokenWithRetry,
  withBootstrapTokenFragment,
} from './bootstrapToken.ts';

const dir = mkdtempSync(join(tmpdir(), 'mint-'));
const trusted = join(dir, 'trusted.pem');
const servers = new Set<Server>();

before(() => {
  ensureCertificate(trusted);
  process.env.VMR_LS_PINNED_CERT_PATH = trusted;
});
after(() => rmSync(dir, { recursive: true }));
afterEach(() => {
  for (const server of servers) {
    server.closeAllConnections();
    server.close();
  }
  servers.clear();
});

type Reply = [status: number, body?: unknown];

/** Starts a server that gives these replies in order, then the last one again and again. It records the requests. */
async function serve(replies: Reply[], certificate = trusted) {
  const pair = { cert: readFileSync(certificate), key: readFileSync(keyPathOf(certificate)) };
  const requests: IncomingMessage[] = [];
  const server = createServer(pair, (request: IncomingMessage, response: ServerResponse) => {
    requests.push(request);
    const [status, body] = replies[Math.min(requests.length, replies.length) - 1] ?? [500];
    const headers = status === 101 ? { Connection: 'upgrade', Upgrade: 'other' } : {};
    response.writeHead(status, headers).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  servers.add(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { requests, serverBaseUrl: `https://127.0.0.1:${port}` };
}

const mint = (serverBaseUrl: string, maxWaitMs = 60_000) =>
  mintBootstrapTokenWithRetry({
    serverBaseUrl,
    csrfToken: 'admin',
    attemptTimeoutMs: 30_000,
    maxWaitMs,
    retryDelayMs: 1,
  });

test('a token is requested again until the server is ready', async () => {
  const { requests, serverBaseUrl } = await serve([
    [503],
    [502, 'starting'],
    [200, { bootstrapToken: 'once' }],
  ]);
  assert.equal(await mint(`${serverBaseUrl}/page?x=1#y`), 'once');
  assert.equal(requests.length, 3);
  const { method, url, headers } = requests[0] as IncomingMessage;
  assert.deepEqual([method, url], ['POST', '/auth/mint']);
  assert.equal(headers['x-parlune-csrf-token'], 'admin');
  assert.equal(headers['content-length'], '2');
  assert.equal(headers.origin, undefined);
});

test("the request for a token survives the computer's sleep", async (t) => {
  const { requests, serverBaseUrl } = await serve([[503], [200, { bootstrapToken: 'once' }]]);
  const now = performance.now.bind(performance);
  t.mock.method(performance, 'now', () => now() + (requests.length > 0 ? 3_600_000 : 0));
  assert.equal(await mint(serverBaseUrl), 'once');
});

const DEFINITE: [string, Reply][] = [
  ['a refusal', [401]],
  ['a failure of the server', [500, { bootstrapToken: 'x' }]],
  ['an empty token', [200, { bootstrapToken: '' }]],
  ['a token with half a character', [200, '{ "bootstrapToken": "\\ud800" }']],
  ['a token that is no text', [200, { bootstrapToken: 7 }]],
  ['no object', [200, null]],
  ['no JSON', [200, '<html>']],
  ['an overlong answer', [200, { bootstrapToken: 'x'.repeat(5000) }]],
  ['an endless answer', [200, 'x'.repeat(50_000)]],
];
for (const [name, reply] of DEFINITE) {
  test(`${name} ends the request for a token at once`, async () => {
    const { requests, serverBaseUrl } = await serve([reply]);
    assert.equal(await mint(serverBaseUrl), undefined);
    assert.equal(requests.length, 1);
  });
}

test("an answer of 4,096 characters is accepted, and one that switches protocols isn't", async () => {
  const long = await serve([[200, { bootstrapToken: '…'.repeat(4000) }]]);
  assert.equal((await mint(long.serverBaseUrl))?.length, 4000);
  const other = await serve([[101], [200, { bootstrapToken: 'once' }]]);
  assert.equal(await mint(other.serverBaseUrl), 'once');
});

test('a server with another certificate never gets the admin token', async () => {
  const foreign = join(dir, 'foreign.pem');
  ensureCertificate(foreign);
  const { requests, serverBaseUrl } = await serve([[200, { bootstrapToken: 'x' }]], foreign);
  assert.equal(await mint(serverBaseUrl, 200), undefined);
  assert.equal(requests.length, 0);
});

test('only the loopback address is asked for a token', async () => {
  for (const base of ['https://192.0.2.1:1', 'ftp://127.0.0.1', 'nonsense', '']) {
    assert.equal(await mint(base), undefined);
  }
});

test("a new token replaces the old one at the end of the URL's fragment", () => {
  const cases: [string, string | undefined, string][] = [
    ['https://h/p?q=1#a=1&t=old&b', 'n+/=&', 'https://h/p?q=1#a=1&b&t=n%2B%2F%3D%26'],
    ['https://h/#a=1&t=old&b', undefined, 'https://h/#a=1&b'],
    ['https://h/#t', undefined, 'https://h/'],
    ['https://h/##a&t=old', 'n', 'https://h/##a&t=n'],
    ['https://h/#tx=1&at=1', undefined, 'https://h/#tx=1&at=1'],
    ['no address', 'n', 'no address'],
  ];
  for (const [url, token, expected] of cases) {
    assert.equal(withBootstrapTokenFragment(url, token), expected);
  }
});

test("a window follows the server to its new port, unless it shows another server's page", () => {
  const usual = buildLsRestartWindowUrl('https://127.0.0.1:1/c', 'https://127.0.0.1:443');
  assert.equal(usual, 'https://127.0.0.1/c');
  const cases: [string, string | undefined][] = [
    ['https://127.0.0.1:1/c/5?x=1#t=old&a=1', 'https://127.0.0.1:2/c/5?x=1#a=1'],
    ['http://LOCALHOST:1/c', 'https://127.0.0.1:2/c'],
    [' ', 'https://127.0.0.1:2/'],
    ['about:blank', 'https://127.0.0.1:2/'],
    ['chrome-error://chromewebdata/', 'https://127.0.0.1:2/'],
    ['data:text/html,x', undefined],
    ['https://elsewhere.example/', undefined],
  ];
  for (const [current, expected] of cases) {
    assert.equal(buildLsRestartWindowUrl(current, 'https://127.0.0.1:2'), expected, current);
  }
});
