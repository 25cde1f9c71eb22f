/*
 * Drives the SSH transport with real Electron sessions against one local web server, whose
 * behaviour depends on the path. One test goes through a real ssh, and others through a
 * `Forwarder` in its place; where no answer is needed, port 1 is enough. The server is shared: a
 * test starts it if it isn't listening yet. It notes its requests in `seen`, which is never
 * emptied, so the first two tests, which compare the whole list, depend on their order.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { app, session, WebContentsView } from 'electron';
import { Forwarder } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { AS_ROOT, SshHost } from '../../../test/sshHost.ts';
import {
  openTransport,
  routeSessionThroughSsh,
  sshProxyConfig,
  trustLoopbackCertificate,
} from './transport.ts';

let stop: () => Promise<void>;
/** A web server on this machine's own loopback. */
const server = createServer((request, response) => {
  seen.push(`${request.method} ${request.url}`);
  if (request.url === '/moved') response.writeHead(302, { location: '/there' });
  if (request.url === '/cookies') {
    // Answers with the cookies that the request brought, and sets one for the next request of the
    // same session.
    response.writeHead(200, { 'set-cookie': 'session=1' }).end(request.headers.cookie);
    return;
  }
  if (request.url === '/odd') response.writeHead(999);
  if (request.url === '/never') return;
  // Sends the headers and a first piece but no end, so `fetch` resolves while reading the body
  // would wait forever.
  if (request.url === '/endless') response.write('and so on');
  else response.end('from here');
});
const seen: string[] = [];

before(async () => {
  ({ stop } = await startShell());
});
after(async () => {
  server.close();
  // `close` only stops new connections and leaves requests under way, such as those to `/never`,
  // so they are cut here.
  server.closeAllConnections();
  await stop();
});

test('requests reach the host through ssh, and fail without it', AS_ROOT, async () => {
  await using host = await SshHost.start({ ownNetwork: true });
  await using client = new SshClient(host, {
    createTransport: (port) => openTransport('0123456789ab', port),
  });
  const { connection } = client;
  const { url, socksPort, discovery } = await connection.connect();
  // The address of the host's server, on this side of the tunnel.
  await once(server.listen(discovery.httpPort, '127.0.0.1'), 'listening');
  assert.deepEqual(await connection.remoteActivity(), { trajectories: 0, terminals: 0 });

  const partition = session.fromPartition('ssh-window');
  trustLoopbackCertificate(partition);
  await routeSessionThroughSsh(partition, socksPort);
  const { webContents } = new WebContentsView({ webPreferences: { session: partition } });
  await webContents.loadURL(url);
  await assert.rejects(partition.fetch(url.replace('127.0.0.1', 'localhost')), /ERR_CERT/);

  host.disconnect();
  await once(connection, 'disconnected');
  await assert.rejects(partition.fetch(`http://127.0.0.1:${discovery.httpPort}/`));
  webContents.close();
  // The local server listens on the same port number as the host's. A request that went around the
  // tunnel, or fell back to a direct connection after the disconnect, would have been noted here.
  assert.deepEqual(seen, []);
});

test('redirects, invalid statuses and endless answers of a host do no harm', {
  timeout: 20_000,
}, async () => {
  const socksPort = await new Forwarder().listen();
  // A second `listen` on a listening server would throw, so this starts it only if no earlier test
  // did.
  if (!server.listening) await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { fetch, sidecars, close } = await openTransport('ba9876543210', socksPort);
  const init = { method: 'POST', body: 'x' };
  const moved = [
    await fetch(`${url}/moved`, init),
    await sidecars.fetch(`${url}/moved`, new Request(url, init)),
  ];
  for (const { status, headers } of moved) {
    // The relative `/there` comes back as a full address, since the caller gets the redirect
    // itself and has to know what it refers to.
    assert.deepEqual([status, headers.get('location')], [302, `${url}/there`]);
  }
  assert.equal(await (await fetch(`${url}/`)).text(), 'from here');
  // A `Response` can't be built with a status outside 200 to 599, so 999 must end in a rejection
  // that the caller can catch.
  await assert.rejects(fetch(`${url}/odd`), RangeError);
  const ending = new AbortController();
  const endless = await fetch(`${url}/endless`, { signal: ending.signal });
  const end = assert.rejects(endless.text(), { name: 'AbortError' });
  ending.abort();
  await end;
  // `/there` is missing from the list, so neither way of fetching followed its redirect.
  assert.deepEqual(seen, ['POST /moved', 'POST /moved', 'GET /', 'GET /odd', 'GET /endless']);

  const cookiesOf = async (sidecar: string, init?: RequestInit) =>
    (await sidecars.fetch(`${url}/cookies`, new Request(`plugin://${sidecar}/`, init))).text();
  // The first request of `a` has no cookie yet, and the second brings the one just set. `b` asks
  // the same server but has its own session, so it sees none.
  const shown = [await cookiesOf('a'), await cookiesOf('a'), await cookiesOf('b')];
  assert.deepEqual(shown, ['', 'session=1', '']);
  // Chromium adds the page's origin to all requests but GET and HEAD.
  const posted = { method: 'POST', headers: { origin: 'plugin://a' } };
  assert.equal(await cookiesOf('a', posted), 'session=1');
  await close();
});

test('a request still times out after a garbage collection', { timeout: 20_000 }, async () => {
  setFlagsFromString('--expose-gc');
  // The flag only affects contexts created after it was set, so `gc` is taken from a new one.
  const collectGarbage = runInNewContext('gc') as () => void;
  const { fetch, close } = await openTransport('ba9876543210', await new Forwarder().listen());
  if (!server.listening) await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // One path never sends headers and the other never ends its body, so the timeout must work in
  // both phases of a request.
  for (const path of ['/never', '/endless']) {
    const signal = AbortSignal.timeout(1000);
    const answer = fetch(`http://127.0.0.1:${port}${path}`, { signal }).then((it) => it.text());
    const isOver = assert.rejects(answer, { name: 'TimeoutError' });
    // Collects at about 100, 200 and 300 ms, well before the timeout at 1000 ms. A signal that
    // nothing holds on to could be collected by then, and would never fire.
    for (let i = 0; i < 3; i++) {
      await sleep(100);
      collectGarbage();
    }
    await isOver;
  }
  await close();
});

test("requests under way when ssh exits aren't repeated to the next owner of its port", async () => {
  if (!server.listening) await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const ssh = new Forwarder();
  const { fetch, sidecars, close } = await openTransport('112233445566', await ssh.listen());
  const secret = { method: 'POST', body: 'a token' };
  const ways = [
    (path: string) => fetch(url + path, secret),
    (path: string) => sidecars.fetch(url + path, new Request('plugin://notes/', secret)),
  ];
  for (const ask of ways) {
    // Chromium only repeats a request if its connection had served another one.
    await (await ask('/')).text();
    // Listens before asking, so that the request can't arrive unnoticed.
    const asked = once(server, 'request');
    const answer = ask('/never');
    await asked;
    ssh.closeAllConnections();
    // A repeated request would reach the server and make the second promise resolve, which fails
    // the assertion. Only the broken connection may settle the race.
    await assert.rejects(Promise.race([answer, once(server, 'request')]), /ERR_CONNECTION_RESET/);
  }
  // This page has sent its body only after ssh has exited.
  const upload = new TransformStream();
  const slow = new Request('plugin://notes/', {
    method: 'POST',
    body: upload.readable,
    duplex: 'half',
  });
  const answer = sidecars.fetch(`${url}/late`, slow);
  // The body is still open, so the request is ended by the transport's own abort signal and not by
  // closing connections.
  await close();
  // The aborted request may already have cancelled the stream, in which case closing it rejects.
  // That doesn't matter here.
  await upload.writable.close().catch(() => {});
  await assert.rejects(answer, { name: 'AbortError' });
});

test("a plug-in's old long polls make room for newer requests", async (t) => {
  if (!server.listening) await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { sidecars, close } = await openTransport('223344556677', await new Forwarder().listen());
  const ask = (path: string, plugin = 'polls') =>
    sidecars.fetch(url + path, new Request(`plugin://${plugin}/`));
  const waits = Array.from({ length: 6 }, () => ask('/never'));
  const ended: number[] = [];
  // Notes which polls end, by their index and in order. It also handles the rejections of those
  // that end only when the transport closes.
  for (const [i, wait] of waits.entries()) wait.catch(() => ended.push(i));
  // The first answer shows that the session is open, and that all long polls have been sent.
  await ask('/');
  // The mock needs the real function, as calling `performance.now` from inside it would call the
  // mock again. It makes the polls look a minute older without waiting.
  const { now } = performance;
  t.mock.method(performance, 'now', () => now.call(performance) + 60_000);
  // Connections are counted by host, sidecar and port, so a request of another plug-in ends none
  // of these polls.
  await ask('/', 'other');
  assert.deepEqual(ended, []);
  await ask('/');
  // Only the oldest of the six polls gives way, not all that are old enough.
  assert.deepEqual(ended, [0]);
  await close();
});

test("a host can't fill the memory with sidecars, however often it reconnects", async () => {
  let created = 0;
  app.on('session-created', () => created++);
  // The five rounds name 5 × 10 = 50 sidecars. Names are remembered by host id beyond `close`, so
  // the first three rounds take 30 of the 32 places, the fourth takes the last two, and the other
  // 18 sidecars share one session.
  for (let connection = 0; connection < 5; connection++) {
    const { sidecars, close } = await openTransport('001122334455', 1);
    const ask = (id: number) =>
      sidecars.fetch('http://127.0.0.1:1/', new Request(`plugin://s${connection}-${id}/`));
    // Nothing has to answer, as a session is created before its request fails.
    const answers = await Promise.allSettled(Array.from({ length: 10 }, (_, id) => ask(id)));
    assert.ok(answers.every(({ status }) => status === 'rejected'));
    await close();
  }
  // One session for the application's calls, 32 for sidecars, and one that all other sidecars share.
  assert.equal(created, 1 + 32 + 1);
});

test('only addresses on 127.0.0.1 are fetched, and only through a valid SOCKS port', async () => {
  const { fetch, sidecars } = await openTransport('ba9876543210', 1);
  const message = 'The SSH transport only fetches http://127.0.0.1:<port>/ URLs.';
  const request = new Request('http://127.0.0.1:80/');
  // The pattern wants a port without a leading zero and a slash right after it. 65536 fits the
  // pattern but is out of range. In the address with `@`, the part that looks like a loopback
  // address is only a user name and password, and the real host follows it.
  for (const url of [
    'http://127.0.0.1:80',
    'http://127.0.0.1:080/',
    'http://127.0.0.1:65536/',
    'http://127.0.0.1:80@elsewhere.example/',
    'http://localhost:80/',
    'https://127.0.0.1:80/',
  ]) {
    await assert.rejects(fetch(url), { message });
    await assert.rejects(sidecars.fetch(url, request), { message });
  }
  // The last value is a string, which is refused although it looks like a valid port, since only
  // integers pass.
  for (const port of [0, 65536, 1.5, Number.NaN, '80' as unknown as number]) {
    assert.throws(() => sshProxyConfig(port), { message: `Invalid SOCKS port: ${port}` });
  }
});
