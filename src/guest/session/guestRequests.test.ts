/*
 * Loads pages in real guest web contents and checks what they send and what they may do. A local
 * HTTPS server keeps the headers of the requests in `asked`, where a test reads them once all the
 * addresses that it expects have turned up. `openGuest` gives each guest a tab state that the test
 * can change later, and emitted `mouseDown` events stand for the user's clicks. The server,
 * `asked` and the default partition are shared, so a test that waits for requests clears `asked`
 * before it loads a page.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { IncomingHttpHeaders } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { app, type WebContents, WebContentsView, webContents } from 'electron';
import { testAuthorities } from '../../../shell/testing/index.ts';
import { makeCertificate } from '../../../test/certificates.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { configureWebviewBrowserContents, startGuestPolicy } from '../configureGuest.ts';
import { setGuestAgentControlled } from '../downloads/agentMarks.ts';
import type { GuestHostContext } from '../guestHosts.ts';

const names = ['top.test', 'same.top.test', 'foreign.test'];
const certificate = makeCertificate({ names });
testAuthorities.push(certificate.cert);

/** Headers of the last request for each address, by host and path. */
const asked = new Map<string, IncomingHttpHeaders>();
/** Each document sets a cookie with its name, fetches data, and shows the frames in its query. */
const server = createServer(certificate, ({ url = '', headers }, response) => {
  const { pathname, searchParams } = new URL(url, 'https://x');
  // The port differs from run to run, so the key leaves it out: a request to
  // `top.test:50000/page?frame=x` is filed under `top.test/page`.
  asked.set(`${headers.host?.split(':')[0]}${pathname}`, headers);
  // The engine sends this for `fetch` in a page or worker. Such answers set no cookie, whereas the
  // sign-in requests of the first test must get past this line to receive theirs.
  if (headers['sec-fetch-dest'] === 'empty') return response.end();
  const frames = searchParams.getAll('frame').map((source) => `<iframe src="${source}"></iframe>`);
  // The cookie is named after the path, so `/sign-in` sets `sign-in=1`. Without `SameSite=None`
  // the engine itself would keep it from frames of other sites, and the test couldn't tell the
  // policy's work from the engine's. `SameSite=None` in turn needs `Secure`, hence HTTPS.
  response.writeHead(200, {
    'content-type': 'text/html',
    'set-cookie': `${pathname.slice(1)}=1; SameSite=None; Secure`,
  });
  // The icon is inline so that the engine doesn't ask the server for one. The script of `/page`
  // fetches `/data/page` with an authorisation header of its own, which shows whether that is
  // withheld as well.
  response.end(`<link rel="icon" href="data:image/png,">
    <script>fetch('/data' + location.pathname, { headers: { authorization: 'mine' } })</script>${frames.join('')}`);
});
let stop: () => Promise<void>;
/**
 * Known only once the server listens, so `at` may be called in tests but not while the module
 * loads.
 */
let port: number;

before(async () => {
  ({ stop } = await startShell());
  startGuestPolicy();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  ({ port } = server.address() as AddressInfo);
});
after(async () => {
  // Connections that are kept alive would otherwise hold the server open.
  server.close().closeAllConnections();
  await stop();
});

/** The paths of each page and of the data that it fetches. */
const withData = (pages: string[]) => pages.flatMap((page) => [page, page.replace('/', '/data/')]);

/**
 * Each frame's address is encoded as a query value, so a frame can carry frames of its own: the
 * server decodes one level per document.
 */
const at = (host: string, path: string, ...frames: string[]) => {
  const url = new URL(`https://${host}:${port}/${path}`);
  for (const frame of frames) url.searchParams.append('frame', frame);
  return url.href;
};

/**
 * Guests with the same partition share one session and thus their cookies. `getTab` spreads `tab`
 * anew at each call, so a test that changes its object later changes what the guest's rules see.
 */
function openGuest(partition = 'guests', tab = {}): WebContents {
  const webPreferences = { partition, nodeIntegrationInSubFrames: true };
  const guest = new WebContentsView({ webPreferences }).webContents;
  const getTab = () => ({ visible: true, ...tab }) as GuestHostContext;
  configureWebviewBrowserContents(guest, { getTab });
  return guest;
}

test('an agent’s page is signed in, and the frames of other sites in it are not', async (t) => {
  const [user, agent] = [openGuest(), openGuest()];
  t.after(() => {
    for (const guest of [user, agent]) guest.close();
  });
  setGuestAgentControlled(agent, true);
  for (const host of names) await agent.session.fetch(at(host, 'sign-in'));

  // The page holds two chains: `same.top.test/frame` with `top.test/inside` in it, and
  // `foreign.test/frame` with `top.test/lost` in it. The last is of the page's own site, yet has
  // to be signed out because of the frame around it.
  const frames = [
    at('same.top.test', 'frame', at('top.test', 'inside')),
    at('foreign.test', 'frame', at('top.test', 'lost')),
  ];
  const ofOwnSite = ['same.top.test/frame', 'top.test/inside', 'top.test/page'];
  const ofOthers = ['foreign.test/frame', 'top.test/lost'];
  const signedInTo = async (guest: WebContents) => {
    // Requests of the load before would otherwise satisfy the wait below at once. It waits for
    // ten: five documents and the data of each.
    asked.clear();
    await guest.loadURL(at('top.test', 'page', ...frames));
    const requests = withData([...ofOwnSite, ...ofOthers]);
    await until('all requests', () => requests.every((request) => asked.has(request)));
    return requests.filter((request) => {
      const { cookie = '', authorization } = asked.get(request)!;
      return cookie.includes('sign-in=1') || authorization;
    });
  };
  // The agent goes first: only then can the user's load show which cookies the agent's page has
  // left behind in the shared session.
  assert.deepEqual(await signedInTo(agent), withData(ofOwnSite));
  assert.deepEqual(await signedInTo(user), withData([...ofOwnSite, ...ofOthers]));
  // The cookies that the foreign frame tried to set in the agent's page aren't there for the user.
  assert.equal(asked.get('foreign.test/frame')?.cookie, 'sign-in=1');
  // This cookie was set during the agent's load, so a frame of the page's own site could store it.
  assert.match(asked.get('same.top.test/frame')?.cookie ?? '', /frame=1/);
});

test('no request of a guest, its workers or popups names Electron', async (t) => {
  // As in the packaged application, which has a token of its own.
  const { userAgentFallback } = app;
  app.userAgentFallback = userAgentFallback.replace('Electron/', 'Hub/');
  t.after(() => {
    app.userAgentFallback = userAgentFallback;
  });
  // Opened after the fallback has changed, in a partition that no other test uses.
  const guest = openGuest('nameless');
  t.after(() => guest.close());
  asked.clear();
  await guest.loadURL(at('top.test', 'page'));
  // The worker reports its own name only after its request has been answered. The result holds the
  // worker's name, then the page's.
  const shown = await guest.executeJavaScript(`new Promise((resolve) => {
    const code = 'fetch("${at('top.test', 'worker')}").then(() => postMessage(navigator.userAgent))';
    const worker = new Worker(URL.createObjectURL(new Blob([code])));
    worker.onmessage = ({ data }) => resolve([data, navigator.userAgent]);
  })`);
  guest.emit('input-event', {}, { type: 'mouseDown' });
  // `void` keeps the script from returning the new window, which can't be cloned into this
  // process.
  await guest.executeJavaScript(`void open('${at('top.test', 'popup')}', '', 'popup')`, true);
  const requests = ['page', 'data/page', 'worker', 'popup'].map((path) => `top.test/${path}`);
  await until('all requests', () => requests.every((request) => asked.has(request)));
  const sent = requests.map((request) => asked.get(request)?.['user-agent']);
  const told = new Set([...shown, ...sent]);
  // Equal names collapse into one entry of the set. A second, different one would follow after a
  // comma and bring spaces with it, which the end of the pattern doesn't allow.
  assert.match([...told].join(), /^Mozilla[^,]+, like Gecko\) Chrome\/\S+ Safari\/\S+ Hub\/\S+$/);
});

/** Whether the page gets the camera. Without one the engine finds none, once it may look. */
const ASK_FOR_CAMERA = `navigator.mediaDevices.getUserMedia({ video: true })
  .then(() => true, ({ name }) => name === 'NotFoundError')`;

test('only a page that its user sees and no agent or viewer drives gets fullscreen and the camera', async (t) => {
  const [user, agent] = [openGuest(), openGuest()];
  const steered = openGuest(undefined, { remoteControlActive: true });
  t.after(() => {
    for (const guest of [user, agent, steered]) guest.close();
  });
  const rightsOf = async (guest: WebContents) => {
    await guest.loadURL(at('top.test', 'page'));
    const code = `Promise.all([
      document.body.requestFullscreen().then(() => true, () => false),
      ${ASK_FOR_CAMERA},
    ])`;
    // The second argument makes the script count as a user gesture, without which the engine
    // refuses fullscreen whatever the policy says.
    return guest.executeJavaScript(code, true);
  };
  setGuestAgentControlled(agent, true);
  assert.deepEqual(await rightsOf(user), [true, true]);
  for (const guest of [agent, steered]) assert.deepEqual(await rightsOf(guest), [false, false]);
  setGuestAgentControlled(agent, false);
  agent.emit('input-event', {}, { type: 'mouseDown' });
  assert.deepEqual(await rightsOf(agent), [true, true]);
});

test('a page that a remote viewer has opened gets the camera only once its user clicks in it', async (t) => {
  const tab = { remoteControlActive: true };
  const guest = openGuest(undefined, tab);
  t.after(() => guest.close());
  await guest.loadURL(at('top.test', 'page'));
  tab.remoteControlActive = false;
  for (const step of ['location.assign("/next")', 'history.back()']) {
    // Listening starts before the script runs, or a quick load could end unnoticed.
    const loaded = once(guest, 'did-finish-load');
    await guest.executeJavaScript(`void ${step}`);
    await loaded;
    assert.equal(await guest.executeJavaScript(ASK_FOR_CAMERA), false, step);
  }
  guest.emit('input-event', {}, { type: 'mouseDown' });
  assert.equal(await guest.executeJavaScript(ASK_FOR_CAMERA), true);
});

test('a popup of such a page gets the camera once its user clicks in it', async (t) => {
  const tab = { remoteControlActive: true };
  const guest = openGuest(undefined, tab);
  t.after(() => guest.close());
  await guest.loadURL(at('top.test', 'page'));
  guest.emit('input-event', {}, { type: 'mouseDown' });
  await guest.executeJavaScript(`void open('${at('top.test', 'call')}', '', 'popup')`, true);
  // The popup has no handle here, so it is looked up by its address, which it has only once its
  // load is under way.
  const popup = await until('the popup', () =>
    webContents.getAllWebContents().find((page) => page.getURL() === at('top.test', 'call')),
  );
  // The viewer lets go only after the popup has opened. The click above went to the opener, so it
  // doesn't count for the popup.
  tab.remoteControlActive = false;
  assert.equal(await popup.executeJavaScript(ASK_FOR_CAMERA), false);
  popup.emit('input-event', {}, { type: 'mouseDown' });
  assert.equal(await popup.executeJavaScript(ASK_FOR_CAMERA), true);
});

test('a hidden page gets the camera once its user sees it, unless an agent comes first', async (t) => {
  const tabs = [{ visible: false }, { visible: false }] as const;
  const guests = tabs.map((tab) => openGuest(undefined, tab)) as [WebContents, WebContents];
  t.after(() => {
    for (const guest of guests) guest.close();
  });
  for (const guest of guests) {
    await guest.loadURL(at('top.test', 'page'));
    // The script doesn't wait for the answer, which stays out while the tab is hidden. As a
    // string, a refusal reads 'false' and differs from the undefined of a request that is still
    // open.
    await guest.executeJavaScript(
      `void ${ASK_FOR_CAMERA}.then((has) => { window.has = String(has) })`,
    );
  }
  const answerOf = (guest: WebContents) => guest.executeJavaScript('window.has');
  setGuestAgentControlled(guests[1], true);
  assert.equal(await until('the refusal', () => answerOf(guests[1])), 'false');
  assert.equal(await answerOf(guests[0]), undefined);
  // The waiting request is answered at the next check for being shown, which runs every 200 ms, so
  // the result has to be awaited.
  Object.assign(tabs[0], { visible: true });
  assert.equal(await until('the camera', () => answerOf(guests[0])), 'true');
});
