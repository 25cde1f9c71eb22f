import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { after, before, test } from 'node:test';
import { net, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { FaviconStore } from '../favicons/faviconStore.ts';
import {
  handleFaviconProtocolRequest,
  registerCustomSchemeHandlers,
  registerCustomSchemes,
} from './customSchemes.ts';
import { fetchWithoutFollowing } from './fetchWithoutFollowing.ts';
import { handlePluginRequest, setExtensionAuthorities } from './pluginProxy.ts';

const MEGABYTE = Buffer.alloc(2 ** 20, 'x');

/** Bytes of the large download that its server has sent so far. */
let sentOfLarge = 0;

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;

const answers: Record<string, Answer> = {
  '/page': (_request, response) =>
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(
        'a sidecar<script>parent.postMessage(location.pathname + location.search + location.hash, "*")</script>',
      ),
  '/echo': async (request, response) =>
    response.end(`${request.headers['x-own']} ${await text(request)}`),
  '/nothing': (_request, response) => response.writeHead(204).end(),
  '/inside': (_request, response) => response.writeHead(302, { location: '/page?b=2#c' }).end(),
  '/outside': (_request, response) =>
    response.writeHead(302, { location: 'http://127.0.0.1:1/' }).end(),
  '/cookies': (request, response) =>
    response
      .writeHead(200, {
        'set-cookie': ['foreign=1; Domain=elsewhere.example', 'session=1; HttpOnly'],
      })
      .end(request.headers.cookie),
  '/odd': (_request, response) => response.writeHead(700).end(),
  '/large': async (_request, response) => {
    // Waiting for "drain" whenever the response's buffer is full makes `sentOfLarge` follow what
    // the receiver takes, not how fast this loop could run. The counter is never reset, so only
    // one test can measure a download of `/large`.
    for (let n = 0; n < 400; n++) {
      if (!response.write(MEGABYTE)) await once(response, 'drain');
      sentOfLarge += MEGABYTE.length;
    }
    response.end();
  },
};
const sidecar = createServer((request, response) => {
  response.setHeader('access-control-allow-origin', '*');
  response.setHeader('access-control-allow-headers', '*');
  // The query is cut off only to find the handler. A path without one gets its full address back
  // as the body, which shows what the server was asked for.
  const [path = ''] = request.url?.split('?') ?? [];
  const answer = answers[path];
  if (answer) answer(request, response);
  else response.end(request.url);
});

const favicons = new FaviconStore();
let stop: () => Promise<void>;
let page: WebContents;
before(async () => {
  registerCustomSchemes();
  ({ stop } = await startShell());
  registerCustomSchemeHandlers(favicons);
  await once(sidecar.listen(0, '127.0.0.1'), 'listening');
  const { port } = sidecar.address() as AddressInfo;
  // Tests ask for the first name in mixed and in lower case. Its `/base` isn't part of the paths
  // that they expect the server to get.
  setExtensionAuthorities({
    'My-Sidecar': `http://127.0.0.1:${port}/base`,
    dead: 'http://127.0.0.1:1',
  });
  page = new WebContentsView().webContents;
  await page.loadURL('data:text/html,<body>');
});
after(async () => {
  page.close();
  sidecar.closeAllConnections();
  sidecar.close();
  await stop();
});

const run = (code: string) => page.executeJavaScript(code);

test("a page reaches a plug-in's server by its plugin:// address", async () => {
  const long = 'x'.repeat(100_000);
  const cases: [request: string, status: number, body: string | RegExp][] = [
    [
      `'/echo', { method: 'POST', body: '${long}', headers: { 'x-own': 'kept' } }`,
      200,
      `kept ${long}`,
    ],
    [`'//127.0.0.2/elsewhere?a=b'`, 200, '//127.0.0.2/elsewhere?a=b'],
    [`'/inside?a=1'`, 200, /a sidecar/],
    [`'/nothing'`, 204, ''],
  ];
  for (const [request, status, body] of cases) {
    // Each `request` is source text for this function's arguments, so the first case passes both
    // `path` and `init`.
    const answer = await run(
      `((path, init) => fetch('plugin://My-Sidecar' + path, init))(${request})
        .then(async (answer) => ({ status: answer.status, body: await answer.text() }))`,
    );
    assert.equal(answer.status, status, request);
    if (typeof body === 'string') assert.ok(answer.body === body, request);
    else assert.match(answer.body, body);
  }
});

test("a frame follows redirects within the plug-in's server", async () => {
  // The document at `/page` posts its own path, query and fragment to its parent. The result thus
  // shows that the frame itself has moved to the redirect's target, without the old query `a=1`.
  const address = await run(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data));
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'plugin://my-sidecar/inside?a=1' }));
  })`);
  assert.equal(address, '/page?b=2#c');
});

test('a request that fails gets a status code for its reason', async (t) => {
  t.mock.method(console, 'warn', () => {});
  t.mock.method(console, 'error', () => {});
  // In turn: a name without an address, a server that can't be reached, a status of 700, which no
  // `Response` can have, and a redirect to another origin.
  const cases: [url: string, status: number][] = [
    ['plugin://unknown/', 404],
    ['plugin://dead/', 500],
    ['plugin://my-sidecar/odd', 500],
    ['plugin://my-sidecar/outside', 502],
  ];
  for (const [url, status] of cases) {
    const answer = await handlePluginRequest(new Request(url));
    assert.equal(answer.status, status, url);
  }
});

test('a redirect with an invalid address fails only its own request', async (t) => {
  const outgoing = Object.assign(new EventEmitter(), { setHeader() {}, abort() {}, end() {} });
  t.mock.method(net, 'request', () => outgoing);
  const answer = fetchWithoutFollowing('http://127.0.0.1/', new Request('plugin://my-sidecar/'));
  // The event comes before anything is awaited, so its listener must be attached when the call
  // returns. An error thrown by the listener would leave `emit` here, so it has to become a
  // rejection of `answer` instead.
  outgoing.emit('redirect', 302, 'GET', 'http://127.0.0.1/', { location: ['/日'] });
  await assert.rejects(answer, TypeError);
});

test('uploads can neither fill the memory nor block small requests', {
  timeout: 60_000,
}, async (t) => {
  const sent: number[] = [];
  t.mock.method(net, 'request', () => {
    const end = (body: Buffer) => sent.push(body.length);
    return Object.assign(new EventEmitter(), { setHeader() {}, abort() {}, end });
  });
  const given = new AbortController();
  let stalled = 0;
  /** Sends so many megabytes, then stalls. */
  const upload = (megabytes: number, signal?: AbortSignal) => {
    const body = new ReadableStream({
      pull(controller) {
        if (megabytes-- > 0) return controller.enqueue(MEGABYTE);
        // The promise below never settles, so the stream is neither asked for more nor closed, and
        // what was read stays unsent.
        stalled++;
        return new Promise(() => {});
      },
    });
    const init = { method: 'POST', body, duplex: 'half', signal } as const;
    return fetchWithoutFollowing('http://127.0.0.1/', new Request('plugin://my-sidecar/', init));
  };
  const tooMuch = { message: 'Too much to send at once' };
  const first = upload(200, given.signal);
  await assert.rejects(upload(600), tooMuch);
  const send = (body: string) => {
    const init = { method: 'POST', body, signal: given.signal };
    return fetchWithoutFollowing('http://127.0.0.1/', new Request('plugin://my-sidecar/', init));
  };
  // The refused upload must not block this one, whose 5 bytes go out while `first` is still
  // unfinished. No answer ever comes, so it rejects once `given` is aborted.
  send('small').catch(() => {});
  await until('the small request', () => sent.length > 0);
  assert.deepEqual(sent, [5]);
  upload(310, given.signal).catch(() => {});
  await until('both uploads', () => stalled === 2);
  // The stalled uploads hold 200 + 310 = 510 MiB. These 1100 bodies of 64 KiB would add 68.75 MiB,
  // so small requests count towards the limit too, and at least one is refused.
  const many = Array.from({ length: 1100 }, () => send('x'.repeat(2 ** 16)));
  await assert.rejects(Promise.all(many), tooMuch);
  given.abort(new Error('given up'));
  await assert.rejects(first, { message: 'given up' });
});

test('a large download streams', async () => {
  const answer = await handlePluginRequest(new Request('plugin://my-sidecar/large'));
  let size = 0;
  let mostWaiting = 0;
  for await (const chunk of answer.body ?? []) {
    // Taken before the chunk is counted, this is how far the server is ahead of the reader. Had
    // the answer been gathered first, the first chunk would find about 400 MiB waiting, where less
    // than 200 is allowed.
    mostWaiting = Math.max(mostWaiting, sentOfLarge - size);
    size += chunk.length;
  }
  assert.equal(size, 400 * MEGABYTE.length);
  assert.ok(mostWaiting < size / 2, `${mostWaiting} bytes were waiting in memory`);
});

test('each plug-in has its own cookies, even on the same port', async () => {
  const { port } = sidecar.address() as AddressInfo;
  setExtensionAuthorities({ a: `http://127.0.0.1:${port}`, b: `http://127.0.0.1:${port}` });
  const ask = async (name: string) =>
    (await handlePluginRequest(new Request(`plugin://${name}/cookies`))).text();
  // The calls run one after another. The first has no cookie to send yet, the second returns the
  // one just set, and `b` starts without it despite the same address. The cookie for a foreign
  // domain never comes back.
  assert.deepEqual([await ask('a'), await ask('a'), await ask('b')], ['', 'session=1', '']);
});

test("long polls don't block further requests to a plug-in's server", async (t) => {
  const { port } = sidecar.address() as AddressInfo;
  setExtensionAuthorities({ news: `http://127.0.0.1:${port}` });
  const log = t.mock.method(console, 'error', () => {});
  const held: ServerResponse[] = [];
  answers['/wait'] = (_request, response) => held.push(response);
  const ask = (path: string) => handlePluginRequest(new Request(`plugin://news${path}`));
  // The frames that sent these requests may be gone, which Chromium doesn't tell.
  const waits = Array.from({ length: 6 }, () => ask('/wait?token=secret'));
  await until('all that wait', () => held.length === 6);
  assert.equal((await ask('/soon')).status, 200);
  const { now } = performance;
  t.mock.method(performance, 'now', () => now.call(performance) + 60_000);
  // With the clock a minute ahead, this request is made more than 10 seconds after the polls,
  // which is when `takeConnection` lets the oldest GET request give way. The first poll fails, and
  // the other five wait on.
  assert.equal((await ask('/later')).status, 200);
  assert.equal((await waits[0])?.status, 500);
  for (const response of held) response.end();
  const others = await Promise.all(waits.slice(1));
  assert.ok(others.every(({ status }) => status === 200));
  // The query of a failed request may hold a token, so it must stay out of the log.
  assert.doesNotMatch(String(log.mock.calls[0]?.arguments), /secret/);
});

test('cookies are sent only with requests from the same origin', async () => {
  const { port } = sidecar.address() as AddressInfo;
  const ask = async (headers: Record<string, string>) =>
    (
      await fetchWithoutFollowing(
        `http://127.0.0.1:${port}/cookies`,
        new Request('plugin://x/', { headers }),
      )
    ).text();
  // This request only brings the cookie in. The later ones show that a missing `origin` header
  // counts like the server's own.
  await ask({});
  assert.equal(await ask({}), 'session=1');
  assert.equal(await ask({ origin: `http://127.0.0.1:${port}` }), 'session=1');
  assert.equal(await ask({ origin: 'https://elsewhere.example' }), '');
});

test('the Hub page can load only stored icons', async () => {
  const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="7" height="9"/>');
  const stored = favicons.resolveFaviconBytes('tab', 'icon', { bytes: svg, mime: 'image/svg+xml' });
  const url = stored?.servable?.url ?? '';
  // The width comes from the SVG, so 7 means that the page has decoded the icon.
  const width = await run(`new Promise((resolve) => {
    const image = Object.assign(new Image(), { src: '${url}', onload: () => resolve(image.width), onerror: () => resolve('failed') });
  })`);
  assert.equal(width, 7);
  const cases: [url: string, method: string, status: number][] = [
    [url, 'GET', 200],
    [url, 'POST', 405],
    [`${url}other`, 'GET', 404],
    ['vmr-favicon://0123456789abcdef0123456789abcdef/', 'GET', 404],
  ];
  for (const [address, method, status] of cases) {
    const answer = handleFaviconProtocolRequest(new Request(address, { method }), favicons);
    assert.equal(answer.status, status, `${method} ${address}`);
  }
});
