/*
 * Tests how remote viewers list, picture, control and watch the browser tabs of a Hub. One Hub,
 * one local site and one Hub page serve the whole file, so state carries over from test to test,
 * and tabs and sessions have names of their own to stay apart. A typical test prepares a tab with
 * openAgentTab, lets a viewer ask for it, and checks the answer or the tab itself. Order matters
 * near the end: the test that closes the Hub window takes the shared page with it, so tests that
 * use this page must come before.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import {
  BrowserViewerControlAction as Action,
  BrowserViewerInputEvent_Kind as Kind,
} from '../src/actuator/proto/gen/browser_viewer_pb.js';
import { SettingKey } from '../src/store/settingsService.ts';
import { RC_BROWSER_STREAM_FLAG } from '../src/util/product.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';
import { LiveViewer, RemoteViewer, VIEWER_PAGE } from './remoteViewer.ts';

/** A page with a form. Its path is its background colour. */
const pageAt = (path: string) => `<title>${path}</title>
<style>body { margin: 0; background: ${path.slice(1)}; height: 5000px }</style>
<button style="width:100px;height:40px" onclick="document.title = 'clicked'">Press</button>
<input id="text" style="display:block;width:100px;height:40px">`;

/**
 * Any path but /viewer gives a page named and coloured after it: /red has the title /red and a red
 * background. Tests can thus tell from a title or a pixel which page a tab shows.
 */
const site = createServer(({ url: path = '' }, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(path === '/viewer' ? VIEWER_PAGE : pageAt(path));
});
let url: string;
let hub: Hub;
let page: BrowserPage;

before(async () => {
  // Port 0 lets the system choose a free port, which is known once the server listens. The address
  // used on the next line is null before that.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  url = `http://site.test:${(site.address() as AddressInfo).port}/`;
  hub = await Hub.start({
    store: { [RC_BROWSER_STREAM_FLAG]: 'true', [SettingKey.RUN_IN_BACKGROUND]: 'true' },
    // Lets peers on this machine connect, whatever networks it has.
    args: ['--allow-loopback-in-peer-connection'],
  });
  page = await BrowserPage.of(hub);
  // Stops the agent, as the Hub page does.
  await hub.evaluate(
    page.id,
    `void electronNative.wcvBrowser.onRemoteControlCommand(async ({ requestId, tabKey }) => {
      await electronNative.wcvBrowser.setAgentControlling(tabKey, false);
      await electronNative.wcvBrowser.ackRemoteControlCommand({ requestId, ok: true });
    })`,
  );
});
after(async () => {
  await hub.quit();
  // close() alone stops new connections but waits for those in use, which could keep the test
  // process alive.
  site.close().closeAllConnections();
});

/**
 * The key names the conversation as well as the tab: 'seen' gives builtin-browser:root:seen. The
 * default root equals that of RemoteViewer, so a viewer made without a third argument asks for the
 * same conversation.
 */
const keyOf = (tab: string, root = 'root') => `builtin-browser:${root}:${tab}`;

/** Opens a tab in which an agent has done a step. */
async function openAgentTab(name: string, path: string, root?: string) {
  // Switching the control on and off leaves a tab that an agent has had but no longer controls.
  // Acquiring alone isn't enough, as the first test shows. The returned guest is the id of the
  // tab's web contents, for evaluating code in it.
  const tabId = keyOf(name, root);
  const { webContentsId: guest } = await page.acquire(tabId, url + path);
  await page.call('setAgentControlling', tabId, true);
  await page.call('setAgentControlling', tabId, false);
  return { tabId, guest };
}

test('a viewer can list and open only tabs that an agent has had', async () => {
  const { tabId } = await openAgentTab('seen', 'red');
  await page.acquire(keyOf('own'), `${url}blue`);
  const viewer = new RemoteViewer(hub, 'lister');
  const { result } = await viewer.ask('listTabs', {});
  assert.deepEqual(
    result.tabs.map((tab) => [tab.tabId, tab.url, tab.title]),
    [[tabId, `${url}red`, '/red']],
  );
  // The session id is the same as above and only the conversation differs, so it is the
  // conversation that decides which tabs are listed.
  const other = await new RemoteViewer(hub, 'lister', 'other').ask('listTabs', {});
  assert.deepEqual(other.result.tabs, []);
  // The tab exists, but no agent has had it; the viewer is told that it can't be found.
  const { result: hidden } = await viewer.ask('offer', { tabId: keyOf('own') });
  assert.deepEqual([hidden.errorCode, hidden.error], ['TAB_NOT_FOUND', 'Browser tab not found']);
});

test('a viewer can read a screenshot of the tab', async () => {
  const { tabId } = await openAgentTab('pictured', 'lime');
  const viewer = new RemoteViewer(hub, 'reader');
  assert.equal((await viewer.ask('offer', { tabId })).result.tab?.tabId, tabId);
  const { frame, result } = await viewer.ask('readFrame', { tabId, maxWidthPx: 400 });
  const image = await loadImage(frame!);
  const { widthPx = 0, heightPx = 0 } = result.tab ?? {};
  // The picture keeps the proportions of the tab, with the height rounded down. A tab of 800 by
  // 600 would give 400 by floor(600 * 400 / 800) = 300.
  assert.deepEqual([image.width, image.height], [400, Math.floor((heightPx * 400) / widthPx)]);
  const context = createCanvas(400, 300).getContext('2d');
  context.drawImage(image, 0, 0);
  const [red = 0, green = 0, blue = 0] = context.getImageData(200, 200, 1, 1).data;
  // Lime is 0, 255, 0. The margins allow for small deviations of the colour in the picture.
  assert.ok(red < 20 && green > 235 && blue < 20);
  await viewer.ask('close', {});
});

test("a hidden page can't read the clipboard while a viewer watches it", async () => {
  const { tabId, guest } = await openAgentTab('curious', 'red');
  // The clipboard API exists only in secure contexts. Plain http on localhost counts as one, on
  // site.test it doesn't, and there the read below would throw instead of being refused.
  await page.call('navigate', tabId, `${url.replace('site.test', 'localhost')}red`);
  const viewer = new RemoteViewer(hub, 'watcher');
  await viewer.ask('offer', { tabId });
  // A watched page believes that it has the focus, which is all that the engine requires.
  await hub.until('the emulated focus', () => hub.evaluate(guest, 'document.hasFocus()'));
  const read = `navigator.clipboard.readText().then(() => 'granted', () => 'refused')`;
  // Had the test not waited for the focus, the engine could refuse for lack of it, and this result
  // would prove nothing.
  assert.equal(await hub.evaluate(guest, read), 'refused');
  await viewer.ask('close', {});
});

test('a viewer controls the tab until an agent or another viewer takes it', async () => {
  const { tabId, guest } = await openAgentTab('steered', 'white');
  const viewer = new RemoteViewer(hub, 'first');
  const second = new RemoteViewer(hub, 'second');
  for (const each of [viewer, second]) await each.ask('offer', { tabId });
  // control reads this variable at each call, so the test chooses the lease by assigning it. It is
  // undefined for the first refusal, and out of date once an agent or the second viewer has taken
  // over.
  let controlToken: string | undefined;
  const take = async (by = viewer) => {
    const { result } = await by.ask('takeControl', { tabId });
    assert.match(result.controlToken, /^[\da-f]{32}$/);
    return result.controlToken;
  };
  const control = async (action: Action, fields = {}) =>
    (await viewer.ask('control', { tabId, action, controlToken, ...fields })).result;
  const input = (kind: Kind, fields: object) =>
    control(Action.INPUT_EVENT, { inputEvent: { kind, ...fields } });
  const click = async (x: number, y: number) => {
    await input(Kind.POINTER_DOWN, { x, y });
    await input(Kind.POINTER_UP, { x, y });
  };
  const isRefused = async () => {
    // A reload serves as the probe, since it needs control and takes no further fields.
    const { errorCode, error } = await control(Action.RELOAD);
    assert.deepEqual([errorCode, error], ['CONTROL_REQUIRED', 'Active control lease required']);
  };
  await isRefused();

  await page.show(tabId, { x: 300, y: 100, width: 600, height: 400 });
  controlToken = await take();
  // Points count from the corner of the tab, not from that of the window, where the tab stands at
  // 300, 100. The button covers 100 by 40 pixels from 0, 0, so this hits its middle.
  await click(50, 20);
  assert.equal(await hub.evaluate(guest, 'document.title'), 'clicked');
  // The text field begins below the button, at 40, so this click gives it the focus. The key and
  // the pasted text then add up to Hello.
  await click(50, 60);
  await input(Kind.KEY_DOWN, { key: 'H', modifiers: 8, keyCode: 72 });
  await input(Kind.PASTE, { text: 'ello' });
  assert.equal(await hub.evaluate(guest, 'document.querySelector("#text").value'), 'Hello');
  const { tab } = await control(Action.NAVIGATE, { url: `${url}blue` });
  assert.equal(tab?.url, `${url}blue`);
  await control(Action.BACK);
  // While the tab navigates, the evaluation may fail; that counts as not yet, and until tries
  // again.
  const isWhite = () => hub.evaluate(guest, 'document.title === "/white"').catch(() => false);
  await hub.until('the page before', isWhite);
  // Without this the title would still be /white, and the wait after the reload would end at once,
  // whether or not the page had loaded anew.
  await hub.evaluate(guest, 'void (document.title = "old")');
  await control(Action.RELOAD);
  await hub.until('the page anew', isWhite);

  await page.call('setAgentControlling', tabId, true);
  await isRefused();
  // Nothing in this test has ended the agent's control. The handler registered in before switches
  // it off when it receives a command.
  controlToken = await take();
  assert.equal((await control(Action.RELOAD)).errorCode, '');

  await take(second);
  // controlToken still holds the lease of the first viewer, which the second has just ended by
  // taking control.
  await isRefused();
  for (const each of [viewer, second]) await each.ask('close', {});
});

async function openLiveViewer(sessionId: string): Promise<LiveViewer> {
  // The viewer's own page is a tab too. Its key is made from the session id, so two live viewers
  // need different ids to get separate pages.
  const { webContentsId } = await page.acquire(`screen of ${sessionId}`, `${url}viewer`);
  return new LiveViewer(hub, sessionId, webContentsId);
}

const isOpen = async (id: number) => (await hub.ask('pages')).some((each) => each.id === id);

/** The id of the capture page, if there is one. */
const capturePage = async () =>
  (await hub.ask('pages')).find(({ url }) => url.startsWith('vmr-browser-stream:'))?.id;

/** Begins to connect the viewer to the tab, whose capture never begins. Another viewer must be connected. */
async function beginToWatch(
  viewer: LiveViewer,
  tabId: string,
): Promise<{ offered: Promise<string> }> {
  // The promise never settles, so a connection begun after this stays halfway until something else
  // ends it. The override lives in the present capture page, which must therefore exist already.
  const hold = 'void (navigator.mediaDevices.getUserMedia = () => new Promise(() => {}))';
  await hub.evaluate((await capturePage())!, hold);
  // Earlier events are dropped before the viewer starts, so that the one awaited below stems from
  // this attempt.
  await page.forgetEvents();
  const offered = viewer.watch(tabId);
  // Those of other tabs may come late.
  await page.event('remote-state-changed', ({ tabKey }) => tabKey === tabId);
  // Wrapped in an object, because an async function that returned the bare promise would wait for
  // it, and the caller could never act while the connection hangs.
  return { offered };
}

test('a viewer watches a tab live, and controls it over the same connection', async () => {
  const { tabId, guest } = await openAgentTab('live', 'red');
  const viewer = await openLiveViewer('live');
  assert.equal(await viewer.watch(tabId), '');
  await viewer.sees('red');
  await viewer.hears(`news.title === '/red' && !news.remoteControlGranted`);
  await hub.evaluate(guest, `void (location = '/blue')`);
  await viewer.sees('blue');
  await viewer.hears(`news.title === '/blue' && news.canGoBack`);

  const press = (controlToken?: string) => {
    const event = { kind: 'pointerdown', x: 50, y: 20 };
    return viewer.say({ type: 'input_event', event, controlToken });
  };
  await hub.evaluate(guest, `void (window.presses = 0, onpointerdown = () => presses++)`);
  // Two presses that must not count, one without a token and one with a wrong token. The channel
  // delivers in order, so they have arrived before the valid one, and a final count of 1 shows
  // that they were ignored.
  await press();
  await press('0'.repeat(32));
  const { result } = await viewer.ask('takeControl', { tabId });
  await viewer.hears('news.remoteControlGranted');
  await press(result.controlToken);
  await hub.until('the press', () => hub.evaluate(guest, 'presses > 0'));
  assert.equal(await hub.evaluate(guest, 'presses'), 1);

  const other = new RemoteViewer(hub, 'other');
  await other.ask('offer', { tabId });
  await other.ask('takeControl', { tabId });
  // Other messages may follow, without this field.
  const latest = `heard.findLast((each) => 'remoteControlGranted' in each)`;
  // hears accepts any message since the start, and an early one may already have said false. The
  // expression therefore ignores news and looks at the latest message with this field.
  await viewer.hears(`${latest}.remoteControlGranted === false`);
  await page.call('dispose', tabId);
  await hub.until('the end of the capture', async () => (await capturePage()) === undefined);
});

test('viewers lose their streams when the capture page crashes, and can connect again', async () => {
  const { tabId } = await openAgentTab('twice', 'red');
  const viewers = await Promise.all([openLiveViewer('one'), openLiveViewer('two')]);
  assert.deepEqual(await Promise.all(viewers.map((viewer) => viewer.watch(tabId))), ['', '']);
  await Promise.all(viewers.map((viewer) => viewer.sees('red')));

  const { tabId: further } = await openAgentTab('further', 'red');
  const third = await openLiveViewer('three');
  // The third viewer is caught in the middle of connecting, while the first two already have
  // pictures. The crash must end all three, and the pending one learns of it through its error.
  const { offered } = await beginToWatch(third, further);
  await hub.ask('crash', (await capturePage())!);
  assert.equal(await offered, 'crashed');
  for (const viewer of viewers) {
    // The expiry lies ahead, so the refusal means that the session itself is gone. It is a BigInt
    // because protobuf maps 64-bit integers to that type.
    const { result } = await viewer.ask('renew', { expiresUnixMs: BigInt(Date.now() + 9000) });
    assert.equal(result.error, 'Unknown viewer session');
  }
  const again = await openLiveViewer('again');
  assert.equal(await again.watch(tabId), '');
  await again.sees('red');
  const capture = (await capturePage())!;
  // Ways in which the capture page might reach the site, a window or the microphone. Each yields
  // refused unless it succeeds. For the navigation, the timer gives that answer after 300 ms,
  // which it can do only if the page is still there.
  const tries = {
    request: `fetch('${url}').then(() => 'answered', () => 'refused')`,
    picture: `new Promise((done) => {
      const image = new Image();
      Object.assign(image, { src: '${url}', onload: () => done('shown'), onerror: () => done('refused') });
    })`,
    window: `window.open('${url}') ? 'open' : 'refused'`,
    microphone: `navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'heard', () => 'refused')`,
    navigation: `new Promise((done) => {
      location = '${url}';
      setTimeout(done, 300, 'refused');
    })`,
  };
  for (const [name, code] of Object.entries(tries)) {
    assert.equal(await hub.ask('evaluate', capture, code, true), 'refused', name);
  }
  // The same id shows that the tries have neither closed nor replaced the page.
  assert.equal(await capturePage(), capture);
  await again.ask('close', {});
});

test('a viewer is refused at once if the tab crashes while it connects, though the tab is back', async () => {
  const earlier = await openLiveViewer('earlier');
  // This viewer has to be connected first, as beginToWatch needs a capture page to hold.
  assert.equal(await earlier.watch((await openAgentTab('sound', 'red')).tabId), '');
  const { tabId, guest } = await openAgentTab('crashing', 'red');
  const { offered } = await beginToWatch(await openLiveViewer('hasty'), tabId);
  await hub.ask('crash', guest);
  await page.event('render-process-gone');
  // The tab is brought back before the answer is read, so a refusal can't be due to the tab still
  // being down. The held capture would never answer by itself.
  await page.call('navigate', tabId, `${url}red`);
  assert.equal(await offered, 'Tab closed while opening view');
  await earlier.ask('close', {});
});

test('an evicted tab comes back for a viewer that asks for it by its key', async () => {
  // A conversation of its own, so that the request without a key further down can't find a tab of
  // another test.
  const { tabId, guest } = await openAgentTab('evicted', 'red', 'saved');
  // One hidden tab more than are kept.
  await Promise.all(Array.from({ length: 21 }, (_, tab) => page.acquire(keyOf(`new ${tab}`))));
  await hub.until('the oldest tab to go', async () => !(await isOpen(guest)));
  const viewer = new RemoteViewer(hub, 'late', 'saved');
  // Without a key just live tabs are considered, and the evicted one isn't among them. Naming its
  // key brings it back with its old address.
  const { result: none } = await viewer.ask('offer', {});
  assert.equal(none.error, 'No live browser tab for conversation');
  const { result } = await viewer.ask('offer', { tabId });
  assert.equal(result.tab?.url, `${url}red`);
  await viewer.ask('close', {});
});

test('viewers are served only while a Hub window is open', async () => {
  const viewer = new RemoteViewer(hub, 'left');
  const { tabId } = await openAgentTab('left', 'red');
  await viewer.ask('offer', { tabId });
  const [window] = await hub.ask('windows');
  await hub.ask('act', window!.id, 'close');
  // The end must be seen before the Hub is activated again. Otherwise the next ask could take the
  // old subscription for the new one.
  await hub.until('the end of the service', () => !RemoteViewer.isServed(hub));
  await hub.until('the end of its page', async () => !(await isOpen(page.id)));
  await hub.ask('activate');
  // ask waits for the new subscription by itself. Neither the tabs nor the session from before the
  // closing are known any more.
  assert.deepEqual((await viewer.ask('listTabs', {})).result.tabs, []);
  const { result } = await viewer.ask('renew', { expiresUnixMs: BigInt(Date.now() + 9000) });
  assert.equal(result.error, 'Unknown viewer session');
});

test('viewers are served only while the flag for them is on', async () => {
  // The store holds strings, so the flag is written as 'true' or 'false'.
  const store = (isOn: boolean) =>
    `nativeStorage.updateItems({ '${RC_BROWSER_STREAM_FLAG}': '${isOn}' })`;
  const hubPage = await hub.page();
  await hub.evaluate(hubPage, store(false));
  await hub.until('the end of the service', () => !RemoteViewer.isServed(hub));
  await hub.evaluate(hubPage, store(true));
  // ask first waits until viewers are served again, so an answer at all shows that the service is
  // back without a restart.
  assert.equal((await new RemoteViewer(hub, 'back').ask('listTabs', {})).result.error, '');
});
