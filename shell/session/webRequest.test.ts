/*
 * Drives a real shell against a local HTTPS server and checks request hooks from both ends: what
 * the listeners are told, and what reaches the server. The top page embeds a frame of another
 * site, so that the same request can be made from either. The server notes requests and WebSocket
 * handshakes in `seen`, which starts empty in each test. Tests use session partitions of their
 * own, which keeps their hooks and cookies apart.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  createServer as createPlainServer,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { after, before, beforeEach, test } from 'node:test';
import { session, type WebContents, WebContentsView } from 'electron';
import { makeCertificate } from '../../test/certificates.ts';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { state, testAuthorities } from '../testing/index.ts';

/**
 * `top.test` and `frame.test` are different sites, which makes the frame's cookies third-party
 * ones. No test loads a page from `unknown.test`, so it stays a host without cookies.
 */
const certificate = makeCertificate({ names: ['top.test', 'frame.test', 'unknown.test'] });
const MEGABYTES = 3 * 2 ** 20;

/** Only such cookies are sent to frames of other sites, and only over a secure connection. */
const cookie = (name: string) => `${name}=1; SameSite=None; Secure`;

/**
 * Keyed by the exact path. Other paths, such as `/plain` or `/mine`, are answered with the path
 * itself and the cookie `other`. The functions read `port` only when a request comes, after
 * `before` has set it.
 */
const answers: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/top': (_request, response) =>
    response.end(`<iframe src="https://frame.test:${port}/frame"></iframe>
<link rel="icon" href="data:,"><script>addEventListener('message', ({ data }) => { window.said = data })</script>`),
  '/frame': (_request, response) =>
    response.setHeader('set-cookie', cookie('document')).end(`<script>
addEventListener('message', async ({ data, source }) => {
  try { source.postMessage(await eval(data), '*') } catch (error) { source.postMessage('' + error, '*') }
})</script>`),
  '/upload': async (request, response) => response.end(`${(await buffer(request)).length}`),
  '/odd': (_request, response) => response.writeHead(200, { constructor: 'odd' }).end('odd'),
  '/astray': (_request, response) => response.writeHead(302, { location: 'http://[' }).end(),
  '/broken': (request) => request.destroy(),
  '/slow': (_request, response) => {
    // Sends four bytes and leaves the response open, so a reader gets them only if nothing on the
    // way waits for the whole body.
    response.write('slow');
    rest = () => response.end('rest');
  },
  '/go': (_request, response) => {
    response.end('/go');
    // Needs an earlier request for `/slow`, which sets `rest`.
    rest();
  },
  '/moved': (_request, response) => response.writeHead(302, { location: '/plain' }).end(),
};
let port: number;
/** Sends the rest of a slow response. */
let rest: () => void;
let stop: () => Promise<void>;
/**
 * In order of arrival. An empty `cookie` means that the request had no cookie header.
 */
let seen: { url: string; cookie: string }[];
const server = createServer(certificate, (request, response) => {
  const url = `https://${request.headers.host}${request.url}`;
  // Noted before the answer is chosen, so that requests without a proper response, such as
  // `/broken`, count as well.
  seen.push({ url, cookie: request.headers.cookie ?? '' });
  const answer = answers[request.url ?? ''];
  if (answer) return answer(request, response);
  response.setHeader('set-cookie', cookie('other')).end(`${request.url}`);
});

// Node hands over the bare socket of an upgrade, so the handshake is answered by hand. The blank
// line at the end closes the headers. No messages follow, as the tests only look at whether the
// socket opens.
server.on('upgrade', ({ headers, url }, socket) => {
  seen.push({ url: `https://${headers.host}${url}`, cookie: headers.cookie ?? '' });
  // The WebSocket standard fixes this suffix. The browser opens the socket only if it gets back
  // the hash of its own key with the suffix.
  const key = `${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
  const accept = createHash('sha1').update(key).digest('base64');
  const lines = ['HTTP/1.1 101 Go', 'Upgrade: websocket', 'Connection: Upgrade'];
  socket.write(`${[...lines, `Sec-WebSocket-Accept: ${accept}`].join('\r\n')}\r\n\r\n`);
});

before(async () => {
  ({ stop } = await startShell());
  testAuthorities.push(certificate.cert);
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
});
after(async () => {
  // `close` alone only stops new connections and lets active ones go on.
  server.close().closeAllConnections();
  await stop();
});
beforeEach(() => {
  seen = [];
});

/**
 * `loadURL` resolves when the page has finished loading, its frame included. So the frame already
 * listens for messages when `inFrame` first posts to it.
 */
async function open(partition: string): Promise<WebContents> {
  const { webContents } = new WebContentsView({ webPreferences: { partition } });
  await webContents.loadURL(`https://top.test:${port}/top`);
  return webContents;
}

/**
 * The top page can't reach into a frame of another site, so the code travels as a message, and the
 * frame evaluates it and posts the result back. Errors come back as text instead of rejecting.
 * Answers carry no mark of their question, so calls on one page must follow each other: two at
 * once would both take the first answer.
 */
const inFrame = (page: WebContents, code: string) =>
  page.executeJavaScript(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data), { once: true });
    frames[0].postMessage(${JSON.stringify(code)}, '*');
  })`);

// The baseline for the tests with hooks: it shows that the cookies would be sent if nobody removed
// them. `document` comes with the frame itself and `other` with `/plain`, so only the second fetch
// can carry both.
test('without hooks a frame of another site has its cookies', async () => {
  const page = await open('free');
  assert.equal(await inFrame(page, 'fetch("/plain").then((r) => r.text())'), '/plain');
  assert.equal(await inFrame(page, 'fetch("/again").then((r) => r.text())'), '/again');
  assert.deepEqual(seen.find(({ url }) => url.endsWith('/again'))?.cookie, 'document=1; other=1');
});

test("a request whose body is too large for Chromium's events fails, and the page goes on", async () => {
  // The hook lets everything pass, so the failure below can't come from its answer.
  session.fromPartition('large').webRequest.onBeforeRequest((_details, answer) => answer({}));
  const page = await open('large');
  // Each text is put into the page's code as the argument of `fetch`, once as separate arguments
  // and once as a ready `Request`.
  for (const request of ['...upload', 'new Request(...upload)']) {
    const upload = (bytes: number) =>
      page.executeJavaScript(`(async () => {
        const upload = ['/upload', { method: 'POST', body: new Uint8Array(${bytes}) }];
        return (await fetch(${request})).text();
      })().catch(String)`);
    assert.equal(await upload(150_000_000), 'TypeError: Failed to fetch');
    // The small upload after the large one shows that the page can still make requests and get
    // their answers.
    assert.equal(await upload(3), '3');
  }
});

test('a hook removes the cookies of frames of other sites, sent and received, and nothing else', async () => {
  const { webRequest } = session.fromPartition('withheld');
  // Compares names in lower case, as the case of header names may vary.
  const without = <T>(unwanted: string, headers: Record<string, T> = {}) =>
    Object.fromEntries(Object.entries(headers).filter(([name]) => name.toLowerCase() !== unwanted));
  webRequest.onBeforeRequest(({ url }, answer) => {
    // For `/old` the hook redirects to `/plain`, for `/no` it cancels, and for the rest it answers
    // `cancel: false`.
    const isOld = url.endsWith('/old');
    answer(isOld ? { redirectURL: url.replace('old', 'plain') } : { cancel: url.endsWith('/no') });
  });
  // Only a frame inside another has a parent. The top page's requests, and those without a frame,
  // keep their cookies.
  webRequest.onBeforeSendHeaders(({ frame, requestHeaders }, answer) => {
    answer({ requestHeaders: frame?.parent ? without('cookie', requestHeaders) : requestHeaders });
  });
  webRequest.onHeadersReceived(({ frame, responseHeaders }, answer) => {
    answer(frame?.parent ? { responseHeaders: without('set-cookie', responseHeaders) } : {});
  });
  const page = await open('withheld');
  // The order matters for the slow response: its first part is read before `/go` is fetched, and
  // only `/go` makes the server send the rest. If a hook held back the body until its end, the
  // first read would never finish.
  const tried = await inFrame(
    page,
    `(async () => {
  const text = async (...request) => (await fetch(...request)).text();
  const moved = await fetch('/moved');
  const slow = (await fetch('/slow')).body.getReader();
  const { value } = await slow.read();
  return [
    await text('/plain', { headers: { 'x-own': 'yes' } }),
    await text('/upload', { method: 'POST', body: new Uint8Array(${MEGABYTES}) }),
    new URL(moved.url).pathname + moved.redirected,
    value.length,
    (await text('/go')) + (await slow.read()).value.length,
    await text('/old'),
    await text('/no').catch((error) => error.message),
    document.cookie,
  ]
})()`,
  );
  // `/plaintrue` is the final path joined with the `redirected` flag, and `/go4` is the answer of
  // `/go` joined with the length of `rest`. The last entry is empty because the frame's cookies
  // were removed on receipt.
  assert.deepEqual(tried, [
    '/plain',
    `${MEGABYTES}`,
    '/plaintrue',
    4,
    '/go4',
    '/plain',
    'Failed to fetch',
    '',
  ]);
  // The first `/mine` gets the top page's cookie and the second sends it back. A request of the
  // frame with a cookie would add its own path to the list below.
  await page.executeJavaScript('fetch("/mine").then(() => fetch("/mine")).then(({ ok }) => ok)');
  const withCookies = seen.filter(({ cookie }) => cookie).map(({ url }) => new URL(url).pathname);
  assert.deepEqual([...new Set(withCookies)], ['/mine']);

  // Chromium always sends a WebSocket's cookies. So a WebSocket whose cookies a hook removes is refused.
  await page.session.fetch(`https://frame.test:${port}/plain`);
  const socket = (host: string) => `new Promise((resolve) => {
    const socket = new WebSocket('wss://${host}.test:${port}/socket');
    socket.onopen = () => resolve('open');
    socket.onerror = () => resolve('failed');
  })`;
  // The fetch above has left a cookie for `frame.test`, as the hook only strips responses to
  // frames with a parent. From here on, `seen` holds just the handshakes.
  seen = [];
  // The three sockets differ in what the hook takes away: a stored cookie of `frame.test`, nothing
  // for `unknown.test`, which has none, and nothing for the top page, whose cookies stay. Only the
  // first is refused, and it is missing from `seen`, so its handshake didn't reach the server.
  assert.equal(await inFrame(page, socket('frame')), 'failed');
  assert.equal(await inFrame(page, socket('unknown')), 'open');
  assert.equal(await page.executeJavaScript(socket('top')), 'open');
  assert.deepEqual(
    seen.map(({ url, cookie }) => [new URL(url).hostname, cookie]),
    [
      ['unknown.test', ''],
      ['top.test', 'other=1'],
    ],
  );
});

test('hooks cancel, redirect and delay requests, also of WebSockets and workers', async () => {
  const { webRequest } = session.fromPartition('judged');
  const page = await open('judged');
  const told: Electron.OnBeforeRequestListenerDetails[] = [];
  // Lets the test decide when the hook answers for `/held`.
  const held = Promise.withResolvers<void>();
  webRequest.onBeforeRequest((details, answer) => {
    told.push(details);
    const { pathname } = new URL(details.url);
    if (pathname === '/held') void held.promise.then(() => answer({}));
    else if (pathname === '/redirected') answer({ redirectURL: `https://top.test:${port}/mine` });
    else answer({ cancel: pathname.startsWith('/refused') });
  });
  const run = (code: string) => page.executeJavaScript(code);
  const text = (path: string) => `fetch('${path}').then((r) => r.text(), () => 'failed')`;
  assert.equal(await run(text('/refused')), 'failed');
  assert.equal(await run(text('/redirected')), '/mine');
  // The worker's script is a blob, against which a relative path can't be resolved, so it needs
  // the full address.
  const worker = `URL.createObjectURL(new Blob(["${text(`https://top.test:${port}/refused/worker`)}.then(postMessage)"]))`;
  assert.equal(
    await run(`new Promise((r) => { new Worker(${worker}).onmessage = (e) => r(e.data) })`),
    'failed',
  );
  const socket = (url: string) =>
    run(`new Promise((resolve) => {
      const socket = new WebSocket('${url}');
      socket.onopen = () => resolve('open');
      socket.onerror = () => resolve('failed');
    })`);
  assert.equal(await socket(`wss://top.test:${port}/refused/socket`), 'failed');
  // Not awaited yet, as it can't settle before the hook answers.
  const waiting = run(text('/held'));
  await until('the held request', () => told.some(({ url }) => url.endsWith('/held')));
  // The hook has heard of the request, but the server hasn't: the request waits for the answer.
  assert.ok(!seen.some(({ url }) => url.endsWith('/held')));
  // A hook may be removed before its last answer.
  webRequest.onBeforeRequest(null);
  // This request gets through while `/held` still waits.
  assert.equal(await run(text('/free')), '/free');
  held.resolve();
  assert.equal(await waiting, '/held');
  assert.deepEqual(
    seen.map(({ url }) => new URL(url).pathname).filter((path) => path.startsWith('/refused')),
    [],
  );
  // The addresses of the worker and the socket end differently, so this finds the page's own
  // fetch.
  const first = told.find(({ url }) => url.endsWith('/refused'));
  assert.equal(first?.frame, page.mainFrame);
  assert.equal(first?.webContentsId, page.id);
  assert.deepEqual(
    [first?.resourceType, first?.referrer, first?.method],
    ['xhr', page.getURL(), 'GET'],
  );
});

test('hooks get through odd responses of servers', async () => {
  const { webRequest } = session.fromPartition('odd');
  // Plain objects inherit a property `constructor`. Code that collects headers by name in such an
  // object could take the inherited function for an earlier value, so the test expects exactly
  // `['odd']`.
  const told: (Record<string, string[]> | undefined)[] = [];
  webRequest.onHeadersReceived((details, answer) => {
    if (details.url.endsWith('/odd')) told.push(details.responseHeaders);
    answer({ responseHeaders: details.responseHeaders });
  });
  webRequest.onBeforeRedirect(() => {});
  const page = await open('odd');
  const run = (path: string) => `fetch('${path}').then((r) => r.text(), (error) => error.message)`;
  assert.equal(await page.executeJavaScript(run('/odd')), 'odd');
  assert.equal(await inFrame(page, run('/odd')), 'odd');
  assert.equal(await inFrame(page, run('/astray')), 'Failed to fetch');
  assert.deepEqual(
    told.map((headers) => headers?.constructor),
    [['odd'], ['odd']],
  );
  // The fetches alone could succeed in spite of an error inside the shell, so the collected errors
  // are checked as well.
  assert.deepEqual(state.faults, []);
});

test("hooks that only watch hear of a request's start and end, in any frame", async () => {
  const { webRequest } = session.fromPartition('watched');
  const page = await open('watched');
  const told: string[] = [];
  // The type leaves only fetches, and the pattern covers both `top.test` and `frame.test`.
  const filter = { urls: ['https://*.test/*'], types: ['xhr' as const] };
  const tell =
    (name: string) => (details: { url: string; statusCode?: number; error?: string }) => {
      const { url, statusCode, error = '' } = details;
      // Status and error are joined without a space, as in `complete /plain 200net::OK`. A status
      // that is missing or 0 is left out, and `trim` then removes the space before it.
      told.push(`${name} ${new URL(url).pathname} ${statusCode || ''}${error}`.trim());
    };
  webRequest.onSendHeaders(filter, tell('send'));
  webRequest.onBeforeRedirect(filter, tell('redirect'));
  webRequest.onResponseStarted(filter, tell('start'));
  webRequest.onCompleted(filter, tell('complete'));
  webRequest.onErrorOccurred(filter, tell('fail'));
  // A redirect starts a new round for the new address, so `/moved` itself neither starts a
  // response nor completes.
  const moved = ['send /moved', 'redirect /moved 302', 'send /plain', 'start /plain 200'];
  const requests = {
    '/moved': [...moved, 'complete /plain 200net::OK'],
    '/broken': ['send /broken', 'fail /broken net::ERR_EMPTY_RESPONSE'],
  };
  // Both take just the code: one runs it in the top page, the other in the frame of another site.
  for (const run of [page.executeJavaScript.bind(page), inFrame.bind(undefined, page)]) {
    for (const [path, followed] of Object.entries(requests)) {
      // Emptied in place, as the listeners keep adding to this same array.
      told.length = 0;
      await run(`fetch('${path}').then((r) => r.text()).catch(() => 0)`);
      // The last events may come after the fetch has settled in the page.
      await until('all events', () => told.length >= followed.length);
      assert.deepEqual(told, followed);
    }
  }
});

test("shared and service workers' requests reach the hooks of their session", async (t) => {
  const ask = `fetch('/asked').then((r) => r.text(), () => 'failed')`;
  const scripts: Record<string, string> = {
    '/shared.js': `onconnect = async ({ ports: [port] }) => port.postMessage(await ${ask})`,
    '/service.js': `onmessage = async ({ source }) => source.postMessage(await ${ask})`,
  };
  // Over plain HTTP, as Chromium asks nobody about the certificate of a service worker's server.
  const plain = createPlainServer(({ url = '' }, response) => {
    // One handler serves the page, the two scripts and `/asked`; only the scripts may have the
    // JavaScript type.
    response.setHeader('content-type', scripts[url] ? 'text/javascript' : 'text/html');
    response.end(scripts[url] ?? 'answered');
  });
  t.after(() => plain.close().closeAllConnections());
  await once(plain.listen(0, '127.0.0.1'), 'listening');
  // Service workers need a secure context, and a loopback address counts as one even over plain
  // HTTP.
  const url = `http://127.0.0.1:${(plain.address() as AddressInfo).port}/`;
  const answers: Record<string, string[]> = {};
  // Both sessions load the same address and differ only in the hook's answer. If a worker's
  // request went to the hook of the other session or to none, one of the results would change.
  for (const partition of ['strict', 'lenient']) {
    session.fromPartition(partition).webRequest.onBeforeRequest((details, answer) => {
      // Only `/asked` is refused, as the worker scripts have to load first.
      answer({ cancel: partition === 'strict' && details.url.endsWith('/asked') });
    });
    const { webContents } = new WebContentsView({ webPreferences: { partition } });
    await webContents.loadURL(url);
    answers[partition] = await webContents.executeJavaScript(`Promise.all([
      new Promise((resolve) => {
        new SharedWorker('/shared.js').port.onmessage = ({ data }) => resolve(data);
      }),
      new Promise(async (resolve) => {
        navigator.serviceWorker.onmessage = ({ data }) => resolve(data);
        await navigator.serviceWorker.register('/service.js');
        (await navigator.serviceWorker.ready).active.postMessage('ask');
      }),
    ])`);
  }
  const [strict, lenient] = [
    ['failed', 'failed'],
    ['answered', 'answered'],
  ];
  assert.deepEqual(answers, { strict, lenient });
});

test("a blank page's last request reaches the hooks of its session", async () => {
  const asked: string[] = [];
  session.fromPartition('last').webRequest.onBeforeRequest(({ url }, answer) => {
    asked.push(url);
    answer({});
  });
  const page = new WebContentsView({ webPreferences: { partition: 'last' } }).webContents;
  await page.loadURL('about:blank');
  const url = `https://top.test:${port}/last`;
  // The final `0` is the result of the code. Otherwise it would be the function, which can't be
  // passed out of the page.
  await page.executeJavaScript(`onpagehide = () => navigator.sendBeacon('${url}'); 0`);
  // Closing fires `pagehide`, so the beacon starts while its page is going away.
  page.close();
  await until('the request', () => asked.includes(url));
});

test('a hook can answer a request only once', async () => {
  const own = session.fromPartition('once');
  own.webRequest.onBeforeRequest((_details, answer) => {
    answer({});
    // The second answer throws inside the listener and changes nothing: the status below is still
    // 200, although it asked to cancel.
    assert.throws(() => answer({ cancel: true }), /more than once/);
  });
  assert.equal((await own.fetch(`https://top.test:${port}/plain`)).status, 200);
});
