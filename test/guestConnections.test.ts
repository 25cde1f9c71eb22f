/*
 * Opens a tab in a running Hub and visits two local servers, one with plain HTTP and one with a
 * self-signed certificate. What the Hub reports about the tab is collected in two arrays in the
 * Hub's own page, and `heard` polls their last entries. The tests share the Hub, the tab, the
 * arrays and the record of requests, so their order matters.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { WebviewFaviconPayload } from '../src/guest/favicons/guestFavicons.ts';
import type { WebviewSecurityState } from '../src/guest/security/securityState.ts';
import { BrowserPage } from './browserPage.ts';
import { makeCertificate } from './certificates.ts';
import { Hub } from './hub.ts';

/** Too large for a data URL, so that only the icon scheme can show it. */
const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"></svg>${' '.repeat(9000)}`;

/**
 * Filled by both servers, by path. The first test takes the absence of `/` as proof that its page
 * wasn't requested, so no test that loads a `/` may run before it.
 */
const userAgents = new Map<string, string | undefined>();
const answer: RequestListener = ({ url = '', headers }, response) => {
  userAgents.set(url, headers['user-agent']);
  const isIcon = url === '/icon';
  // The usual fallback address gives no icon, so the one that is reported must come from the
  // page's `link` element.
  if (url === '/favicon.ico') response.statusCode = 404;
  response.setHeader('content-type', isIcon ? 'image/svg+xml' : 'text/html');
  response.end(isIcon ? ICON : '<link rel="icon" href="/icon"><title>A page</title>');
};
const plain = createServer(answer);
/**
 * The certificate names the host that the test visits, so what is wrong with it is its unknown
 * issuer, not its name.
 */
const unknown = createSecureServer(makeCertificate({ names: ['a.test'] }), answer);
let hub: Hub;
let page: BrowserPage;
let tab: number;

before(async () => {
  for (const server of [plain, unknown]) await once(server.listen(0, '127.0.0.1'), 'listening');
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
  tab = (await page.acquire('tab')).webContentsId;
  await hub.evaluate(
    page.id,
    `void (window.states = [], window.icons = [],
      electronNative.subscribeWebviewSecurityState(${tab}, (state) => states.push(state)),
      electronNative.onWebviewFaviconUpdated((icon) => icons.push(icon)))`,
  );
});
after(async () => {
  await hub.quit();
  // Connections that are kept alive would otherwise hold the servers open after `close`.
  for (const server of [plain, unknown]) server.close().closeAllConnections();
});

const portOf = (server: typeof plain | typeof unknown) => (server.address() as AddressInfo).port;

/** Waits until the last record that the Hub page has got is the wanted one. */
const heard = <Record>(list: 'states' | 'icons', isWanted: (record: Record) => unknown) =>
  hub.until(`the wanted record among ${list}`, async () => {
    // An empty list gives `undefined`, and the polling goes on. A match that a later record has
    // followed no longer counts.
    const record = await hub.evaluate<Record | undefined>(page.id, `${list}.at(-1)`);
    return record && isWanted(record) ? record : undefined;
  });

test('a Hub page sees how safe its tab is, and lets a certificate pass', async () => {
  const url = `https://a.test:${portOf(unknown)}/`;
  const isRefused = ({ certificateError }: WebviewSecurityState) => certificateError;
  await page.call('navigate', 'tab', url);
  const { level, certificate } = await heard('states', isRefused);
  assert.deepEqual([level, certificate?.subjectName], ['dangerous', 'a.test']);
  assert.equal(userAgents.has('/'), false);

  // Without its port the address is turned down, so naming the host isn't enough to let the
  // certificate pass.
  assert.equal(await page.native('allowWebviewCertificate', tab, 'https://a.test/'), false);
  assert.equal(await page.native('allowWebviewCertificate', tab, url), true);
  await page.call('navigate', 'tab', url);
  await hub.until('the page', () => userAgents.has('/'));
  // The page has loaded by now, but the state must go on naming the error.
  await heard('states', isRefused);
});

test('a Hub page shows the icon of its tab, and clears what its site has stored', async () => {
  const origin = `http://a.test:${portOf(plain)}`;
  await page.call('navigate', 'tab', `${origin}/`);
  const { faviconUrl } = await heard(
    'icons',
    // The icon of the page before may still come.
    (icon: WebviewFaviconPayload) => icon.documentUrl === `${origin}/` && icon.faviconUrl,
  );
  // The width of 7 comes from the SVG itself, so it proves that the Hub page can really load and
  // decode the icon.
  const width = await hub.evaluate(
    page.id,
    `new Promise((resolve, reject) => {
      const icon = Object.assign(new Image(), { src: '${faviconUrl}', onerror: reject });
      icon.onload = () => resolve(icon.naturalWidth);
    })`,
  );
  assert.equal(width, 7);

  await hub.evaluate(tab, 'document.cookie = "user=1"');
  // An origin has no trailing slash. The address with one is refused, and the cookie must survive
  // that.
  assert.equal(await page.native('clearWebviewSiteData', tab, `${origin}/`), false);
  assert.equal(await hub.evaluate(tab, 'document.cookie'), 'user=1');
  assert.equal(await page.native('clearWebviewSiteData', tab, origin), true);
  assert.equal(await hub.evaluate(tab, 'document.cookie'), '');
});
