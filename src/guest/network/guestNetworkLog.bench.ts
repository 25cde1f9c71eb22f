import { GuestNetworkLog } from './guestNetworkLog.ts';

const REQUESTS = 50_000;
const PAGE = 'https://www.a.test/';
const HEADERS = {
  accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,image/avif,*/*;q=0.8',
  'accept-language': 'en-GB,en;q=0.9',
  'cache-control': 'no-cache',
  'content-type': 'text/html; charset=utf-8',
  cookie: 'session=1234567890abcdef; theme=dark',
  date: 'Fri, 01 Jan 2027 00:00:00 GMT',
  etag: 'W/"68b1-19a7c2f3d40"',
  referer: `${PAGE}articles/2027/01?page=3`,
  'sec-fetch-mode': 'cors',
  'user-agent': 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko)',
};

/** Time that the network log takes for each protocol event of a page that makes requests without end. */
export function bench(): void {
  let seq = 0;
  const log = new GuestNetworkLog({
    nextSeq: () => ++seq,
    getDocumentUrl: () => PAGE,
    readBody: async () => undefined,
    onEnded: () => {},
  });
  const memory = () => {
    global.gc?.();
    return process.memoryUsage().heapUsed / 1024 ** 2;
  };
  const before = memory();
  const start = performance.now();
  for (let id = 0; id < REQUESTS; id++) {
    const requestId = `${id}`;
    const url = `${PAGE}api/articles/${id}?fields=title,author&token=${id}`;
    const request = { url, method: 'GET', headers: HEADERS };
    const response = {
      url,
      status: 200,
      statusText: 'OK',
      headers: HEADERS,
      mimeType: 'text/html',
    };
    const events: [name: string, params: object][] = [
      ['requestWillBeSent', { request, documentURL: PAGE, type: 'Image' }],
      ['requestWillBeSentExtraInfo', { headers: HEADERS }],
      ['responseReceivedExtraInfo', { statusCode: 200, headers: HEADERS }],
      ['responseReceived', { response, type: 'Image' }],
      ['loadingFinished', {}],
    ];
    for (const [name, params] of events) {
      log.handleCdpMessage(`Network.${name}`, { requestId, ...params });
    }
  }
  const perEvent = ((performance.now() - start) * 1_000) / (REQUESTS * 5);
  const growth = memory() - before;
  console.log(
    `  ${REQUESTS} requests: ${perEvent.toFixed(1)} µs an event, ${growth.toFixed(1)} MB more`,
  );
}
