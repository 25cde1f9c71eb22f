/*
 * Opens real guests in Electron and checks the rules that `configureWebviewBrowserContents` gives
 * them: where they may navigate, who owns them, and what agent control changes. One local HTTP
 * server plays all sites, so the host name alone makes a page remote or local. It records the
 * requested paths in `asked`, which shows whether a refused address was contacted. The shell and
 * the guest policy start once before the tests, and `openGuest` closes its guest after the test
 * that made it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, type TestContext, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { isGuestAgentControlled } from './agentControl.ts';
import { getConfiguredWebview, isOwnedBrowserGuestWebContents } from './configuredGuests.ts';
import {
  type BrowserGuestOptions,
  configureWebviewBrowserContents,
  startGuestPolicy,
} from './configureGuest.ts';
import { getAgentControlReleasedAtMs, setGuestAgentControlled } from './downloads/agentMarks.ts';
import type { GuestHostContext } from './guestHosts.ts';
import { ACCOUNT_SIGN_IN_HOST } from './siteLists.ts';

const SIGN_IN = `https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/auth?redirect_uri=oob`;

let stop: () => Promise<void>;
let server: Server;
let port: number;
/** Paths that were requested from the server. */
const asked: string[] = [];

before(async () => {
  ({ stop } = await startShell());
  startGuestPolicy();
  server = createServer(({ url = '' }, response) => {
    asked.push(url);
    // Drops the connection without a response, so that loading this page fails.
    if (url === '/broken') return response.destroy();
    // A path such as "/to/http%3A%2F%2Flocalhost" redirects to the decoded address after "/to/".
    // Other paths get a page with the path as its title.
    const target = /^\/to\/(.*)/.exec(url)?.[1];
    if (target) response.writeHead(302, { location: decodeURIComponent(target) }).end();
    else response.setHeader('content-type', 'text/html').end(`<title>${url}</title>`);
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  ({ port } = server.address() as AddressInfo);
});
after(async () => {
  server.close();
  // `close` alone stops new connections but waits for open ones, which a browser may keep alive.
  server.closeAllConnections();
  await stop();
});

const site = (host: string, path = '/') => `http://${host}:${port}${path}`;
/**
 * Encoding keeps the target's slashes and query inside one path, so the server gets it back whole.
 */
const redirect = (host: string, target: string) => site(host, `/to/${encodeURIComponent(target)}`);

/** A tab without a Hub page. */
const NOBODYS = {} as GuestHostContext;

/**
 * Options come after the default `getTab`, so a test can replace the tab. Guests share one
 * partition, and a guest that a test has closed itself isn't closed again.
 */
function openGuest(t: TestContext, options: BrowserGuestOptions = {}): WebContents {
  const webPreferences = { partition: 'guests', nodeIntegrationInSubFrames: true };
  const guest = new WebContentsView({ webPreferences }).webContents;
  t.after(() => guest.isDestroyed() || guest.close());
  configureWebviewBrowserContents(guest, { getTab: () => NOBODYS, ...options });
  return guest;
}

/** Has the page navigate by script, and waits until that is refused or has loaded. */
async function follow(guest: WebContents, url: string): Promise<'refused' | 'arrived'> {
  // These listeners are added after the guest's own, and listeners run in the order they were
  // added. By the time `judged` runs, a rule that refuses has already set `defaultPrevented`.
  const outcome = new Promise<'refused' | 'arrived'>((resolve) => {
    const judged = (event: { defaultPrevented: boolean }) => {
      if (event.defaultPrevented) resolve('refused');
    };
    guest.on('will-frame-navigate', judged);
    guest.on('will-redirect', judged);
    guest.once('did-navigate', () => resolve('arrived'));
  });
  // The timer lets the script finish before the page leaves, so its result can still come back.
  // The final 0 is that result.
  await guest.executeJavaScript(`setTimeout(() => { location.href = ${JSON.stringify(url)} }); 0`);
  return outcome;
}

test('a remote page can navigate neither to this machine nor to its private network', async (t) => {
  const guest = openGuest(t);
  const page = site('a.test', '/page');
  await guest.loadURL(page);
  // Forgets the first page's requests, so that the check of `asked` covers just the attempts
  // below.
  asked.length = 0;
  const secret = site('localhost', '/secret');
  // Tries the local address directly, then through a remote redirect, then a private address
  // through a redirect. The first is judged as a navigation and the others as redirects.
  for (const target of [
    secret,
    redirect('b.test', secret),
    redirect('b.test', 'http://10.0.0.1/'),
  ]) {
    assert.equal(await follow(guest, target), 'refused', target);
    assert.equal(guest.getURL(), page);
  }
  assert.equal(asked.includes('/secret'), false);
  // Proves that redirects between remote sites still work, so the refusals above are due to their
  // targets.
  assert.equal(await follow(guest, redirect('b.test', site('c.test'))), 'arrived');
});

test('frames of a remote page show documents that it makes, but no server of this machine', async (t) => {
  const guest = openGuest(t);
  await guest.loadURL(site('a.test', '/frames'));
  asked.length = 0;
  // These are script expressions, not plain addresses, because a blob's address exists only once
  // the page has made it. That is why the fixed ones carry a second pair of quotes.
  const addresses = [
    "URL.createObjectURL(new Blob(['made'], { type: 'text/html' }))",
    "'data:text/html,made'",
    `'${site('b.test', '/other')}'`,
    `'${site('localhost', '/secret')}'`,
  ];
  // Finds direct child frames by the start of their address, as a blob's full address can't be
  // known beforehand.
  const made = (text: string) => guest.mainFrame.frames.filter(({ url }) => url.startsWith(text));
  for (const address of addresses) {
    // Refused frames never load, so all are waited for by the last that does.
    await guest.executeJavaScript(
      `void (document.body.appendChild(document.createElement('iframe')).src = ${address})`,
    );
  }
  const last = site('c.test', '/last');
  await guest.executeJavaScript(`new Promise((loaded) => {
    const frame = document.createElement('iframe');
    Object.assign(frame, { src: '${last}', onload: () => loaded() });
    document.body.append(frame);
  })`);
  for (const scheme of ['blob:', 'data:', 'http://b.test', 'http://c.test']) {
    await until(`a frame at ${scheme}`, () => made(scheme).length > 0);
  }
  // Checks both sides: no frame shows the local address, and the server never got its request.
  assert.equal(made('http://localhost').length, 0);
  assert.equal(asked.includes('/secret'), false);
});

test('a server of this machine may redirect the first load to this machine, a remote one may not', async (t) => {
  const local = site('localhost', '/local');
  const guest = openGuest(t);
  // The application starts this load itself, yet a remote server in the chain may not send it on
  // to this machine.
  await assert.rejects(guest.loadURL(redirect('a.test', local)));
  await guest.loadURL(redirect('127.0.0.1', local));
  assert.equal(guest.getURL(), local);
});

test('a local page that has failed to load may navigate within this machine once its server is back', async (t) => {
  const guest = openGuest(t);
  // The failed load comes first on purpose: the guest is left with a local address that never
  // showed a page, and the next redirect has to be judged from there.
  await assert.rejects(guest.loadURL(site('localhost', '/broken')));
  const local = site('localhost', '/local');
  await guest.loadURL(redirect('localhost', local));
  assert.equal(guest.getURL(), local);
});

test('a sign-in that the application opens in a tab continues in the system browser', async (t) => {
  const opened: string[] = [];
  const guest = openGuest(t, { openExternal: (url) => opened.push(url) });
  // The load rejects because the tab doesn't follow the redirect. The address goes to
  // `openExternal` instead, once and unchanged.
  await assert.rejects(guest.loadURL(redirect('a.test', SIGN_IN)));
  assert.deepEqual(opened, [SIGN_IN]);
});

test('a guest belongs to the Hub page that owns its tab now', async (t) => {
  const [one, other] = [1, 2].map((id) => ({ id, isDestroyed: () => false, send: t.mock.fn() }));
  let owner = one;
  // Reads `owner` on each call, so changing the variable moves the tab to another Hub page without
  // configuring the guest again.
  const getTab = () => ({ hostSender: owner }) as unknown as GuestHostContext;
  const guest = openGuest(t, { getTab });
  // Lists which of the two page ids own the guest, so one comparison shows both the new owner and
  // that the old one has lost it.
  const owners = () => [1, 2].filter((id) => isOwnedBrowserGuestWebContents(guest, id));
  assert.deepEqual(owners(), [1]);
  owner = other;
  assert.deepEqual(owners(), [2]);
  // The message goes to the present owner and carries the guest's id as its last value.
  getConfiguredWebview(guest.id)?.forwardNewTabToHost('https://a.test/');
  assert.deepEqual(
    other?.send.mock.calls.map((call) => call.arguments),
    [['webview:open-new-tab', 'https://a.test/', guest.id]],
  );
  guest.close();
  await once(guest, 'destroyed');
  // A destroyed guest belongs to nobody, although `getTab` would still name a page.
  assert.deepEqual(owners(), []);
});

test('a guest gets its rules once, and other pages get none', (t) => {
  const page = new WebContentsView().webContents;
  t.after(() => page.close());
  // Without `getTab` the page isn't taken for a guest, so no state is recorded for it.
  configureWebviewBrowserContents(page);
  assert.equal(getConfiguredWebview(page.id), undefined);
  configureWebviewBrowserContents(page, { getTab: () => NOBODYS });
  const state = getConfiguredWebview(page.id);
  const listeners = page.listenerCount('did-navigate');
  configureWebviewBrowserContents(page, { getTab: () => NOBODYS });
  // The second call must keep the same state object and add no listener, or each navigation would
  // be handled twice.
  assert.equal(getConfiguredWebview(page.id), state);
  assert.equal(page.listenerCount('did-navigate'), listeners);
});

test('the developer tools of a guest close while the agent drives it', async (t) => {
  const guest = openGuest(t);
  const closed = () => once(guest, 'devtools-closed');
  guest.openDevTools();
  await once(guest, 'devtools-opened');
  // The wait starts before control is set, because `once` would miss an event that fires earlier.
  const byArming = closed();
  setGuestAgentControlled(guest, true);
  await byArming;
  const byOpening = closed();
  // Tools opened during agent control are closed as well, not just those that were open when it
  // began.
  guest.openDevTools();
  await byOpening;
  // After release the tools open and stay open, so the rule ends with the control.
  setGuestAgentControlled(guest, false);
  guest.openDevTools();
  await once(guest, 'devtools-opened');
  assert.equal(guest.isDevToolsOpened(), true);
});

test('late downloads count as the agent’s if an agent drove the guest until its end', async (t) => {
  // This guest counts as driven through its tab's active step, with no call to
  // `setGuestAgentControlled`.
  const owned = openGuest(t, { getTab: () => ({ ...NOBODYS, isAgentStepActive: true }) });
  const free = openGuest(t);
  const ids = [owned.id, free.id];
  for (const guest of [owned, free]) {
    // Listening starts before `close`, so the event can't be missed. Both guests have to be gone
    // before their ids are looked up.
    const gone = once(guest, 'destroyed');
    guest.close();
    await gone;
  }
  // The release time can still be read by id after the guest's end, and the guest that no agent
  // drove has none.
  assert.deepEqual(
    ids.map((id) => getAgentControlReleasedAtMs(id) !== undefined),
    [true, false],
  );
  // The configured state and the control mark are gone for both ids, so the release time is what
  // remains to judge a late download by.
  assert.deepEqual(ids.map(getConfiguredWebview), [undefined, undefined]);
  assert.equal(ids.some(isGuestAgentControlled), false);
});
