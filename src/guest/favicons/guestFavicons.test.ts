import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, type TestContext, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { configureWebviewBrowserContents } from '../configureGuest.ts';
import type { WebviewFaviconPayload } from './guestFavicons.ts';

const svg = (name: string, length = 0) =>
  `<svg xmlns="http://www.w3.org/2000/svg"><!--${name}${' '.repeat(length)}--></svg>`;
const inline = (name: string) =>
  `data:image/svg+xml;base64,${Buffer.from(svg(name)).toString('base64')}`;

/** Paths of requested icons. Those called "heavy" are too large for a data URL. */
const asked: string[] = [];
/** A page declares the icons in its query. */
const server = createServer(({ url = '', headers }, response) => {
  const { pathname, searchParams } = new URL(url, 'http://x');
  if (pathname.startsWith('/page')) {
    const links = searchParams.getAll('icon').map((href) => `<link rel="icon" href="${href}">`);
    return response.setHeader('content-type', 'text/html').end(`<p>${links.join('')}`);
  }
  // The engine fetches some icons itself.
  if (headers.accept?.startsWith('image/')) return response.end();
  asked.push(pathname);
  if (pathname.startsWith('/endless')) {
    endless++;
    return response.on('close', () => endless--);
  }
  const isKnown = !pathname.startsWith('/none') && headers.host?.startsWith('a.test');
  response.writeHead(isKnown ? 200 : 404, { 'content-type': 'image/svg+xml' });
  return response.end(svg(pathname, pathname.startsWith('/heavy') ? 8192 : 0));
});
/** Requests for icons that the server never answers. */
let endless = 0;
let stop: () => Promise<void>;
let port: number;

before(async () => {
  ({ stop } = await startShell());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  ({ port } = server.address() as AddressInfo);
});
after(async () => {
  server.close().closeAllConnections();
  await stop();
});

const page = (host: string, name = '', ...icons: string[]) =>
  `http://${host}:${port}/page${name}?${icons.map((icon) => `icon=${encodeURIComponent(icon)}`).join('&')}`;

let sessions = 0;

/** A guest, and what its Hub page is sent about its icons. */
function openGuest(t: TestContext) {
  asked.length = 0;
  const heard: WebviewFaviconPayload[] = [];
  const webPreferences = { partition: `guests-${++sessions}`, nodeIntegrationInSubFrames: true };
  const guest = new WebContentsView({ webPreferences }).webContents;
  t.after(() => guest.close());
  const host = {
    id: 1,
    isDestroyed: () => false,
    send(channel: string, payload: WebviewFaviconPayload) {
      if (channel === 'webview:favicon-updated') heard.push(payload);
    },
  } as unknown as WebContents;
  const tab = { hostSender: host, tabKey: 'tab', visible: true, isAgentStepActive: false };
  configureWebviewBrowserContents(guest, { getTab: () => tab });
  /** Waits until the last message about the page's icon is as expected. The end of the load may repeat it. */
  const shows = (documentUrl: string, dataUrl: string) =>
    until(`the icon of ${documentUrl}`, () => {
      const last = guest.isLoading() ? undefined : heard.at(-1);
      return last?.documentUrl === documentUrl && last.dataUrl === dataUrl && last;
    });
  return { guest, heard, shows };
}

test('an icon stays for all pages of its origin, and goes at once with the next origin', async (t) => {
  const { guest, heard, shows } = openGuest(t);
  const first = page('a.test', '', '/one');
  await guest.loadURL(first);
  assert.match((await shows(first, inline('/one'))).faviconUrl ?? '', /^vmr-favicon:/);

  heard.length = 0;
  await guest.loadURL(`${first}#part`);
  const second = page('a.test', '2', '/none', '/two');
  await guest.loadURL(second);
  await shows(second, inline('/two'));
  assert.ok(heard.every(({ dataUrl }) => dataUrl !== ''));
  assert.deepEqual([heard[0]?.documentUrl, heard[0]?.dataUrl], [`${first}#part`, inline('/one')]);

  heard.length = 0;
  const foreign = page('b.test', '', '/one');
  await guest.loadURL(foreign);
  await guest.loadURL('data:text/html,x');
  await guest.loadURL(first);
  await shows(first, inline('/one'));
  const emptied = heard.filter(({ dataUrl }) => dataUrl === '');
  assert.deepEqual(
    emptied.map(({ documentUrl }) => documentUrl),
    [foreign, 'data:text/html,x', first],
  );
});

test('the Hub page gets the first icon that fits a data URL, and the first that it can load', async (t) => {
  const { guest, shows } = openGuest(t);
  const mixed = page('a.test', '', '/none', '/heavy', ' /small ', '/never');
  await guest.loadURL(mixed);
  const { faviconUrl } = await shows(mixed, inline('/small'));
  assert.deepEqual(asked, ['/none', '/heavy', '/small']);

  const heavy = page('a.test', '2', '/heavy');
  asked.length = 0;
  await guest.loadURL(heavy);
  assert.equal((await shows(heavy, inline('/favicon.ico'))).faviconUrl, faviconUrl);
  assert.deepEqual(asked, ['/favicon.ico']);
});

test('an icon that a page’s script adds late is found', async (t) => {
  const { guest, shows } = openGuest(t);
  const plain = page('a.test');
  await guest.loadURL(plain);
  await shows(plain, inline('/favicon.ico'));
  await guest.executeJavaScript(
    `void document.head.insertAdjacentHTML('beforeend', '<link rel="Shortcut ICON" href="/late">')`,
  );
  await shows(plain, inline('/late'));
});

test('of a page’s thousands of icons only a few are fetched', async (t) => {
  const { guest, shows } = openGuest(t);
  const names = Array.from({ length: 100 }, (_, index) => `/none${index}`);
  const full = page('a.test', '', ...names);
  await guest.loadURL(full);
  await shows(full, inline('/favicon.ico'));
  assert.deepEqual(asked.slice(0, 16), [...names.slice(0, 15), '/favicon.ico']);
});

test('a page that changes its icon all the time has few requests running', async (t) => {
  const { guest } = openGuest(t);
  await guest.loadURL(page('a.test', '', '/endless'));
  await guest.executeJavaScript(`let count = 0;
    void setInterval(() => (document.querySelector('link').href = '/endless' + ++count), 10)`);
  await until('many requests', () => asked.length >= 20);
  // Aborted requests take a moment to close.
  await until('their end', () => endless <= 6);
});
