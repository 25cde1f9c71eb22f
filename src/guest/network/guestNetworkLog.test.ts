import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SIGN_IN_HOST } from '../../util/services.ts';
import { GuestNetworkLog } from './guestNetworkLog.ts';
import type { GuestNetworkEntry } from './networkEntry.ts';

const PAGE = 'https://a.test/';
const SIGN_IN = `https://${SIGN_IN_HOST}/`;

/** A log that the test feeds with the engine's events. */
class Traffic {
  readonly ended: GuestNetworkEntry[] = [];
  #seq = 0;
  readonly log = new GuestNetworkLog({
    nextSeq: () => ++this.#seq,
    getDocumentUrl: () => PAGE,
    readBody: async () => undefined,
    onEnded: (entry) => this.ended.push(entry),
  });

  tell(event: string, requestId: string, params: object = {}): void {
    this.log.handleCdpMessage(`Network.${event}`, { requestId, ...params });
  }
  send(
    requestId: string,
    url: string,
    { method = 'GET', type = 'Fetch', documentURL = PAGE } = {},
  ) {
    const request = { url, method, headers: { accept: '*/*' } };
    this.tell('requestWillBeSent', requestId, { request, documentURL, type });
  }
  headers(requestId: string, statusCode: number, headers: object): void {
    this.tell('responseReceivedExtraInfo', requestId, { statusCode, headers });
  }
  answer(requestId: string, url: string, status = 200, headers = {}): void {
    const response = { url, status, headers, statusText: 'Fine', mimeType: 'text/plain' };
    this.tell('responseReceived', requestId, { type: 'Fetch', response });
  }
  urls = () => this.log.entries.map(({ url }) => url);
}

test('a request that is redirected through a sign-in leaves the log for good', () => {
  const traffic = new Traffic();
  traffic.send('1', PAGE);
  traffic.send('1', SIGN_IN);
  traffic.send('2', 'https://b.test/', { documentURL: SIGN_IN });
  traffic.send('3', `${PAGE}3`);
  traffic.answer('3', SIGN_IN);
  assert.deepEqual(traffic.urls(), []);
  traffic.log.clear();
  // Pictures in `data:` addresses leave no tombstones, as they have no later events.
  for (let id = 10; id < 200; id++) traffic.send(`${id}`, 'data:image/png,');
  for (const id of ['1', '2', '3']) {
    traffic.send(id, `${PAGE}callback?code=1`);
    traffic.tell('loadingFinished', id);
  }
  assert.deepEqual([traffic.urls(), traffic.ended], [[], []]);
});

test('the log keeps only headers and bodies that the page itself could read', () => {
  const traffic = new Traffic();
  const shown = (headers: object, url = 'https://b.test/', options = {}) => {
    traffic.send('1', url, options);
    traffic.answer('1', url, 200, { 'x-a': '1', 'content-type': 'text/plain', ...headers });
    const { requestHeaders, responseHeaders } = traffic.log.entries.at(-1)!;
    traffic.tell('loadingFinished', '1');
    return [Object.keys(requestHeaders), Object.keys(responseHeaders)];
  };
  const allow = (origin: string) => ({ 'Access-Control-Allow-Origin': origin });
  const cors = 'access-control-allow-origin';
  assert.deepEqual(shown({}, PAGE), [['accept'], ['x-a', 'content-type']]);
  assert.deepEqual(shown(allow('*')), [[], []]);
  assert.deepEqual(shown(allow('https://a.test')), [[], ['x-a', 'content-type', cors]]);
  assert.deepEqual(shown(allow('*'), undefined, { method: 'OPTIONS' }), [
    [],
    ['content-type', cors],
  ]);
  assert.deepEqual(shown({}, PAGE, { documentURL: 'about:blank' }), [[], []]);
});

test('a redirected request keeps its place in the log, and nothing of the redirect’s headers', () => {
  const traffic = new Traffic();
  const echo = { 'access-control-allow-origin': 'https://a.test', 'x-a': '1' };
  traffic.send('1', 'https://b.test/');
  traffic.send('2', PAGE);
  traffic.headers('1', 302, echo);
  traffic.send('1', 'https://c.test/');
  // The engine may report a redirect's headers after the next request.
  traffic.headers('1', 302, echo);
  traffic.answer('1', 'https://c.test/', 200, { 'x-b': '1' });
  const [first] = traffic.log.entries;
  assert.deepEqual(
    [first?.seq, first?.url, first?.status, first?.responseHeaders],
    [1, 'https://c.test/', 200, {}],
  );
});

test('a failed request is logged with its reason', () => {
  const traffic = new Traffic();
  const cases: [failure: object, text: string][] = [
    [{ errorText: 'net::ERR_ABORTED' }, 'net::ERR_ABORTED'],
    [{ errorText: '', blockedReason: 'csp' }, 'net::ERR_FAILED (csp)'],
    [
      { errorText: 'net::ERR_FAILED', corsErrorStatus: { corsError: 'MissingAllowOriginHeader' } },
      'net::ERR_FAILED (CORS: MissingAllowOriginHeader)',
    ],
  ];
  for (const [failure, text] of cases) {
    traffic.send('1', PAGE);
    traffic.tell('loadingFailed', '1', failure);
    const { errorText, ok, finished } = traffic.ended.pop()!;
    assert.deepEqual([errorText, ok, finished], [text, false, true]);
  }
});

test('the log stays short, whatever a page requests', () => {
  const traffic = new Traffic();
  for (let id = 1; id <= 129; id++) traffic.send(`${id}`, PAGE + id);
  assert.deepEqual(
    traffic.urls(),
    Array.from({ length: 50 }, (_, index) => `${PAGE}${index + 80}`),
  );
  traffic.tell('loadingFailed', '1', { errorText: 'lost' });
  traffic.tell('loadingFailed', '2', { errorText: 'pushed out' });
  assert.deepEqual(
    traffic.ended.map(({ errorText, seq }) => [errorText, seq]),
    [['pushed out', 130]],
  );
});
