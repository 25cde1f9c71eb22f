/*
 * Runs sessions in a started shell against a local HTTPS server and compares what pages, the
 * application's requests and the server see of them. `before` has to start the shell, trust the
 * certificate and learn the server's port before a test can build an address. The tests share the
 * server and its table of answers, but each uses partitions of its own, so cookies, proxies and
 * certificate checks of one don't reach another.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdtempSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { net, protocol, session, WebContentsView } from 'electron';
import { makeCertificate } from '../../test/certificates.ts';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { state, testAuthorities } from '../testing/index.ts';
import { persistCookies } from './persistentCookies.ts';

// Declared while the module loads, as this throws once the engine is there.
protocol.registerSchemesAsPrivileged([{ scheme: 'own', privileges: { standard: true } }]);

/**
 * Names only `good.test`, so the same server reached as `bad.test` has a certificate for the wrong
 * host.
 */
const certificate = makeCertificate({ names: ['good.test'] });
/**
 * Answers by path; any other path gets a small page. `/cookies` sets a lasting and a session
 * cookie and returns those it was sent. `/held` never answers, and `/endless` begins a body that
 * never ends.
 */
const answers: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/cookies': (request, response) =>
    response
      .writeHead(200, { 'set-cookie': ['kept=1; Max-Age=1000', 'passing=1'] })
      .end(request.headers.cookie),
  '/agent': (request, response) => response.end(request.headers['user-agent']),
  '/last': (request, response) => {
    // The first request on a connection is answered and a second one on it is cut off, as when a
    // server closes a connection that was kept open.
    if (closing.has(request.socket)) return request.destroy();
    closing.add(request.socket);
    return response.end('answered');
  },
  '/held': () => {},
  '/endless': (_request, response) => response.write('begun'),
  '/moved': (_request, response) => response.writeHead(302, { location: '/cookies' }).end(),
};
/** Connections that the server closes at the next request. */
const closing = new WeakSet<object>();
const server = createServer(certificate, (request, response) => {
  const answer = answers[request.url ?? ''];
  if (answer) answer(request, response);
  else response.end('<title>A page</title>');
});
let stop: () => Promise<void>;
let userData: string;
let port: number;

before(async () => {
  ({ stop, userData } = await startShell());
  testAuthorities.push(certificate.cert);
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
});
after(async () => {
  // `/held` and `/endless` leave connections open, and the server wouldn't finish closing while
  // they last.
  server.close().closeAllConnections();
  await stop();
});

/**
 * Without a partition the page belongs to the default session. A failed load rejects, which the
 * tests of errors rely on. The default address is built at each call, when the port is known.
 */
async function open(partition?: string, url = `https://good.test:${port}/`) {
  const { webContents } = new WebContentsView({ webPreferences: { partition } });
  await webContents.loadURL(url);
  return webContents;
}

test('pages share cookies only within their session', async () => {
  // Two pages share `a`, to show that a cookie passes between them but reaches neither the default
  // session nor `persist:b`.
  const pages = await Promise.all([undefined, 'a', 'a', 'persist:b'].map((name) => open(name)));
  const [first, second] = pages;
  assert.equal(second?.session, session.fromPartition('a'));
  await first?.executeJavaScript('document.cookie = "whose=default"');
  await second?.executeJavaScript('document.cookie = "whose=a"');
  const cookies = () => Promise.all(pages.map((page) => page.executeJavaScript('document.cookie')));
  /** Another page of the session sees a change a moment later. */
  const become = (expected: string[]) =>
    until(`the cookies ${expected}`, async () => isDeepStrictEqual(await cookies(), expected));
  await become(['whose=default', 'whose=a', 'whose=a', '']);
  await second?.session.clearStorageData({ origin: `https://good.test:${port}` });
  // The default session's cookie has to survive, though it belongs to the same origin.
  await become(['whose=default', '', '', '']);
  for (const page of pages) page.close();
});

test("a load fails with the reason why its server can't be reached", async () => {
  // A port that no other test's server can have.
  await assert.rejects(open('unreachable', 'http://127.0.0.1:2/'), {
    code: 'ERR_CONNECTION_REFUSED',
    errno: -102,
  });
  // The ending `.invalid` is reserved, so the name can't resolve.
  await assert.rejects(open('unreachable', 'http://nobody.invalid/'), {
    code: 'ERR_NAME_NOT_RESOLVED',
  });
});

test('a page with a custom scheme runs scripts, follows redirects and gets no cookies', async () => {
  const browsing = session.fromPartition('schemes');
  const sent: [string, string | null][] = [];
  browsing.protocol.handle('own', (request) => {
    const { pathname } = new URL(request.url);
    sent.push([pathname, request.headers.get('cookie')]);
    // The cookie must not be stored, and the policy lets the script run only if the page and
    // `/script` count as one origin.
    const headers = { 'set-cookie': 'stray=1', 'content-security-policy': "default-src 'self'" };
    if (pathname === '/moved')
      return new Response(null, { status: 302, headers: { location: '/page' } });
    if (pathname === '/broken') throw new Error('broken');
    if (pathname === '/script') return new Response('document.title = "ran"', { headers });
    return new Response('<script src="/script"></script>', {
      headers: { ...headers, 'content-type': 'text/html' },
    });
  });
  const page = await open('schemes', 'own://host/moved');
  assert.equal(page.getURL(), 'own://host/page');
  // The title is followed by the cookies, so exactly `ran` proves both that the script ran and
  // that there are none.
  assert.equal(await page.executeJavaScript('document.title + document.cookie'), 'ran');
  await page.loadURL('own://host/page');
  // The first load asks for `/moved`, `/page` and `/script`, the second for `/page` and `/script`:
  // five in all. More are allowed.
  assert.ok(sent.length >= 5 && sent.every(([, cookie]) => cookie === null));
  assert.equal(await (await browsing.fetch('own://host/script')).text(), 'document.title = "ran"');
  await assert.rejects(page.loadURL('own://host/broken'), { code: 'ERR_UNEXPECTED', errno: -9 });
  await assert.rejects(browsing.fetch('own://host/broken'), { message: 'net::ERR_UNEXPECTED' });
});

// The time limit turns a request that is held up into a failure.
test('requests for a custom scheme need no proxy and hold up no others', {
  timeout: 30_000,
}, async () => {
  const browsing = session.fromPartition('waiting');
  // `<-loopback>` takes away Chromium's exception for local addresses, so these would go to the
  // proxy as well.
  await browsing.setProxy({ proxyRules: '127.0.0.1:1', proxyBypassRules: '<-loopback>' });
  browsing.protocol.handle('own', ({ url }) =>
    url.endsWith('/held') ? new Promise(() => {}) : new Response('answered'),
  );
  const page = await open('waiting', 'own://host/');
  // Ten is more than the six connections that Chromium opens to one host over HTTP/1.1, so
  // requests held in that way would block the last one.
  const code = `for (let n = 0; n < 10; n++) fetch('/held');
    fetch('/').then((answer) => answer.text())`;
  assert.equal(await page.executeJavaScript(code), 'answered');
});

test("the application's requests use their session's cookies and certificate check", async () => {
  const browsing = session.fromPartition('requests');
  const url = `https://good.test:${port}/cookies`;
  const ask = (options: Electron.ClientRequestConstructorOptions) =>
    new Promise<string>((resolve, reject) => {
      // `options` come last, so a test can replace the address. The first piece of the body
      // settles the promise, which is enough for these short answers.
      const request = net.request({ url, useSessionCookies: true, ...options });
      request.on('response', (response) => response.on('data', (data) => resolve(`${data}`)));
      request.on('error', reject);
      request.end();
    });
  // Fills the session's cookies, which the following requests must send back.
  await (await browsing.fetch(url)).text();
  assert.equal(await ask({ session: browsing }), 'kept=1; passing=1');
  // Names the session by its partition and goes through a redirect, after which the cookies must
  // be sent again.
  assert.equal(
    await ask({ partition: 'requests', url: `https://good.test:${port}/moved` }),
    'kept=1; passing=1',
  );
  const page = await open('requests');
  assert.equal(await page.executeJavaScript('document.cookie'), 'kept=1; passing=1');
  // If the second request reuses the first one's connection, the server cuts it off, and it must
  // still be answered.
  for (const _time of [1, 2]) {
    const answer = await browsing.fetch(`https://good.test:${port}/last`);
    assert.equal(await answer.text(), 'answered');
  }
  await assert.rejects(browsing.fetch(`https://good.test:${port}/moved`, { redirect: 'manual' }), {
    message: 'Redirect was cancelled',
  });

  // Has to come before the check is set, as that will accept this host.
  await assert.rejects(browsing.fetch(`https://bad.test:${port}/cookies`), {
    message: 'net::ERR_CERT_COMMON_NAME_INVALID',
  });
  const asked: string[] = [];
  browsing.setCertificateVerifyProc(({ hostname, verificationResult }, answer) => {
    asked.push(`${hostname} ${verificationResult}`);
    // Turns both results round: 0 accepts the refused certificate, and -2 refuses the valid one.
    answer(hostname === 'bad.test' ? 0 : -2);
  });
  // A connection that is already open wouldn't have its certificate checked again.
  await browsing.closeAllConnections();
  assert.equal((await browsing.fetch(`https://bad.test:${port}/`)).status, 200);
  await assert.rejects(browsing.fetch(url));
  // A page of the session may connect again by itself, also before the first request.
  assert.deepEqual([...new Set(asked)].sort(), [
    'bad.test net::ERR_CERT_COMMON_NAME_INVALID',
    'good.test net::OK',
  ]);
});

test('a timeout ends a request and its body, even after a garbage collection', async () => {
  setFlagsFromString('--expose-gc');
  // The flag doesn't add `gc` to the running global object, but a context created afterwards has
  // it.
  const collect: () => void = runInNewContext('gc');
  const browsing = session.fromPartition('limited');
  const ends = async (path: string, read?: (response: Response) => Promise<string>) => {
    const url = `https://good.test:${port}${path}`;
    // Without `read`, `then` passes the response on. With it, the timeout has to end the reading
    // of a body that has begun.
    const asked = browsing.fetch(url, { signal: AbortSignal.timeout(300) }).then(read);
    const ended = assert.rejects(asked);
    // Five rounds of 20 ms end well before the timeout of 300 ms, so a signal that nothing holds
    // could be collected before it fires. `collect()` runs before each wait begins.
    for (let round = 0; round < 5; round += 1) await setTimeout(20, collect());
    await ended;
  };
  await ends('/held');
  await ends('/endless', (response) => response.text());
});

test('a persistent session keeps its cookies between runs, but not its session cookies', async () => {
  const { storagePath } = session.fromPartition('persist:Lasting');
  // The folder's name is in lower case, whatever the partition's is.
  assert.equal(storagePath, join(userData, 'Partitions', 'lasting'));
  assert.ok(existsSync(storagePath));

  const engine = state.engine;
  assert.ok(engine);
  const folder = mkdtempSync(join(userData, 'kept-'));
  // Stands for one run of the application: a new context takes the cookies from the folder, and
  // the functions kept for the engine's closing save them.
  const run = async (change: (browserContextId?: string) => Promise<unknown>) => {
    const context = await engine.createContext();
    await persistCookies(engine, context, folder);
    await change(context.id);
    await Promise.all([...engine.beforeClose].map((save) => save()));
  };
  const url = 'https://good.test/';
  // The DevTools protocol counts in seconds, while `Date.now()` gives milliseconds.
  const expires = Date.now() / 1000 + 1000;
  // Only `lasting` has an expiry, which makes `passing` a session cookie.
  await run((browserContextId) =>
    engine.browser.send('Storage.setCookies', {
      browserContextId,
      cookies: [
        { name: 'lasting', value: '1', url, expires, httpOnly: true },
        { name: 'passing', value: '1', url },
      ],
    }),
  );
  // This context starts out empty, so its cookie can only come from the folder.
  await run(async (browserContextId) => {
    const { cookies } = await engine.browser.send('Storage.getCookies', { browserContextId });
    assert.deepEqual(
      cookies.map(({ name, httpOnly }) => [name, httpOnly]),
      [['lasting', true]],
    );
  });
});

test('pages, workers and the application send the same user agent', async () => {
  const browsing = session.fromPartition('named');
  assert.match(browsing.getUserAgent(), /Chrome\/[\d.]+ Electron\/[\d.]+ Safari/);
  // Set before the page is opened, as it holds for new pages.
  browsing.setUserAgent('Somebody/1.0');
  const page = await open('named');
  // Returns the name as the page, a worker and the server see it, and the length of the list of
  // full versions.
  const code = `(async () => {
    const worker = new Worker(URL.createObjectURL(new Blob(['postMessage(navigator.userAgent)'])));
    const { data } = await new Promise((resolve) => { worker.onmessage = resolve; });
    const sent = await (await fetch('/agent')).text();
    const hints = await navigator.userAgentData.getHighEntropyValues(['fullVersionList']);
    return [navigator.userAgent, data, sent, hints.fullVersionList.length];
  })()`;
  const name = 'Somebody/1.0';
  assert.deepEqual(await page.executeJavaScript(code), [name, name, name, 2]);
  const url = `https://good.test:${port}/agent`;
  assert.equal(await (await browsing.fetch(url)).text(), name);
});
