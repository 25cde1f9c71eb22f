import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { type WebContents, WebContentsView } from 'electron';
import { playAllHosts } from '../../../test/allHosts.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { SIGN_IN_HOST } from '../../util/services.ts';
import { GuestNetworkController } from './guestNetworkController.ts';
import type { GuestNetworkEntry } from './networkEntry.ts';

const JSON_HEADERS = { 'content-type': 'application/json', 'x-shown': 'yes' };
const SIGN_IN_CHAIN: Record<string, string> = {
  '/login': `http://${SIGN_IN_HOST}/sign-in`,
  '/sign-in': 'http://top.test/callback?code=1234',
};

/** One server for all hosts. */
const server = createServer(({ url = '' }, response) => {
  const next = SIGN_IN_CHAIN[url];
  if (next) response.writeHead(302, { location: next }).end();
  else if (url === '/missing') {
    response.writeHead(404, JSON_HEADERS).end('{"password":"hidden","reason":"gone"}');
  } else if (url.startsWith('/data')) response.writeHead(200, JSON_HEADERS).end('{}');
  else response.setHeader('content-type', 'text/html').end('<link rel="icon" href="data:,">');
});
let stop: () => Promise<void>;
let hosts: Awaited<ReturnType<typeof playAllHosts>>;
before(async () => {
  ({ stop } = await startShell());
  hosts = await playAllHosts(server);
});
after(async () => {
  hosts.close();
  await stop();
});

const network = new GuestNetworkController();

/** A tab, and the reports that its Hub page has got of its requests. */
async function openGuest() {
  const guest = new WebContentsView({ webPreferences: { partition: 'logged' } }).webContents;
  await hosts.lead(guest.session);
  const ended: GuestNetworkEntry[] = [];
  const sender = {
    isDestroyed: () => false,
    send: (_channel: string, { entry }: { entry: GuestNetworkEntry }) => ended.push(entry),
  };
  network.trackGuest(guest, { sender: sender as unknown as WebContents });
  await guest.loadURL('http://top.test/');
  // The debugger answers this after all commands of the log.
  await guest.debugger.sendCommand('Page.getFrameTree');
  const ask = (code: string) => guest.executeJavaScript(`void (${code})`);
  const entryOf = (url: string) =>
    until(`the request of ${url}`, () => ended.find((each) => each.url === url));
  return { guest, ended, ask, entryOf };
}

test('the log keeps of a page’s requests what the page itself could read', async (t) => {
  const { guest, ended, ask, entryOf } = await openGuest();
  t.after(() => guest.close());
  // The log waits only a moment for a body, and a busy machine may take longer.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  await ask("fetch('/missing')");
  const missing = await entryOf('http://top.test/missing');
  t.mock.timers.reset();
  assert.deepEqual([missing.status, missing.ok, missing.finished], [404, false, true]);
  assert.equal(missing.responseBodyPreview, '{"password":"[REDACTED]","reason":"gone"}');
  assert.equal(missing.responseHeaders['x-shown'], 'yes');

  await ask("fetch('http://other.test/data', { mode: 'no-cors' })");
  const foreign = await entryOf('http://other.test/data');
  const { requestHeaders, responseHeaders, responseBodyPreview } = foreign;
  assert.deepEqual([requestHeaders, responseHeaders, responseBodyPreview], [{}, {}, undefined]);

  await ask("fetch('http://refused.test/data')");
  assert.match(
    (await entryOf('http://refused.test/data')).errorText ?? '',
    /CORS: MissingAllowOrigin/,
  );

  const signIn =
    "new Promise((done) => { const i = new Image(); i.onerror = done; i.src = '/login' })";
  await guest.executeJavaScript(`${signIn}.then(() => 1)`);
  assert.equal(network.clearRequests(guest.id), true);
  await guest.executeJavaScript(`${signIn}.then(() => 1)`);
  await ask("fetch('/data')");
  await entryOf('http://top.test/data');
  const urls = [...network.getRequests(guest.id), ...ended].map(({ url }) => url);
  assert.doesNotMatch(urls.join(), /login|sign-in|callback/);
});

test('the log lists the newest requests, and reports each one once', async (t) => {
  const { guest, ended, ask, entryOf } = await openGuest();
  t.after(() => guest.close());
  await ask("(async () => { for (let i = 1; i <= 60; i++) await fetch('/data?' + i) })()");
  await entryOf('http://top.test/data?60');
  // A response whose text is read longer is reported later.
  const told = () => ended.map(({ url }) => url).filter((url) => url.includes('/data'));
  await until('the other requests', () => told().length >= 60);
  const expected = Array.from({ length: 60 }, (_, index) => `http://top.test/data?${index + 1}`);
  assert.deepEqual(
    network.getRequests(guest.id).map(({ url }) => url),
    expected.slice(-50),
  );
  assert.deepEqual(told().sort(), expected.toSorted());
  assert.ok(ended.every(({ seq }, index) => seq > (ended[index - 1]?.seq ?? 0)));
});

test('a page that makes requests without end doesn’t flood the Hub page', async (t) => {
  const { guest, ended, ask, entryOf } = await openGuest();
  t.after(() => guest.close());
  const request = { url: 'http://top.test/data', method: 'GET', headers: {} };
  const began = performance.now();
  for (let requestId = 0; requestId < 5_000; requestId++) {
    guest.debugger.emit('message', {}, 'Network.requestWillBeSent', { requestId, request });
    guest.debugger.emit('message', {}, 'Network.loadingFailed', { requestId });
  }
  const seconds = Math.ceil((performance.now() - began) / 1_000);
  assert.ok(ended.length <= 500 * (seconds + 1), `${ended.length} requests`);
  await setTimeout(1_000);
  await ask("fetch('/data?last')");
  await entryOf('http://top.test/data?last');
});

test('the log continues with the next page after the debugger was detached', async (t) => {
  const { guest, ask, entryOf } = await openGuest();
  t.after(() => guest.close());
  guest.debugger.detach();
  await guest.loadURL('http://top.test/next');
  await guest.debugger.sendCommand('Page.getFrameTree');
  await ask("fetch('/data?again')");
  assert.equal((await entryOf('http://top.test/data?again')).status, 200);
});
