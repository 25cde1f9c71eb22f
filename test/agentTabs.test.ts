/*
 * Drives tabs of the built-in browser as an agent does, through calls made in a Hub page, and
 * checks the effects inside the tabs' own pages. Two routes carry input: `page.call` hands mouse
 * and key events straight to a tab, even a hidden one, while `hub.ask` clicks and presses in the
 * window as a user would. One local server, one Hub and one `page` serve all tests, so each test
 * uses tab keys of its own. The last test reloads the Hub page, which drops the `orders` list that
 * `before` puts there, so tests that read it have to run earlier.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { BrowserPage } from './browserPage.ts';
import { Hub, isMac } from './hub.ts';

/** A page with a form. Its path is its background colour. */
const pageAt = (path: string) => `<title>Form</title>
<style>body { margin: 0; background: #${path.slice(1)}; height: 5000px } input { display: block }</style>
<button style="width:100px;height:40px" onclick="document.title = 'clicked'">Press</button>
<input id="text" style="width:100px;height:40px">
<video id="video" style="width:100px;height:40px"></video>`;

/**
 * A frame with a colour input. It reports each click, and each click that would open the picker, to its
 * parent.
 */
const PICKER = `<label style="position:fixed;inset:0"
  onmouseup="setTimeout(() => parent.postMessage('clicked', '*'))">Colour
  <input type="color" onclick="parent.postMessage('opened', '*')"></label>`;

/**
 * Adding this origin to a point of a tab gives the point of the window: (300, 50) in the tab is
 * (700, 150) for `hub.ask`.
 */
const SLOT = { x: 400, y: 100, width: 600, height: 400 };

/**
 * Everything but `/picker` is a form page coloured by its path, so `/30a040` has the background
 * #30a040. The bare `/` yields an invalid colour, which the browser ignores.
 */
const site = createServer(({ url: path = '' }, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(path === '/picker' ? PICKER : pageAt(path));
});
/**
 * Ends in a slash, so tests append a path without one.
 */
let url: string;
let hub: Hub;
let page: BrowserPage;
let window: number;

// The port is known only once the site listens, and the `orders` list needs a Hub page to live in,
// so these steps run in turn.
before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  url = `http://site.test:${(site.address() as AddressInfo).port}/`;
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
  window = (await hub.ask('windows'))[0]!.id;
  await hub.evaluate(
    page.id,
    `void (window.orders = [], electronNative.wcvBrowser.onZOrderChanged((order) => orders.push(order)))`,
  );
});
after(async () => {
  // The Hub goes first. Closing the site only stops new connections, so those kept alive are ended
  // as well.
  await hub.quit();
  site.close().closeAllConnections();
});
beforeEach(() => page.forgetEvents());

/**
 * `more` is spread last and can therefore replace a default, as the wheel event does with its
 * button.
 */
const mouse = (type: string, x: number, y: number, more = {}) => ({
  type,
  x,
  y,
  button: 'left',
  clickCount: 1,
  modifiers: 0,
  ...more,
});

/**
 * The point is relative to the tab's page, not to the window: (50, 20) is the middle of the
 * button, and (50, 60) lies in the text field below it.
 */
async function click(key: string, x: number, y: number): Promise<void> {
  await page.call('sendMouse', key, mouse('mousePressed', x, y));
  await page.call('sendMouse', key, mouse('mouseReleased', x, y));
}

/**
 * Reading empties the list, so each call returns just the changes since the one before.
 */
const orders = () =>
  hub.evaluate<{ tabKey: string; zOrder: number; reason: string }[]>(page.id, 'orders.splice(0)');

test('an agent can click, type and scroll in a hidden tab', async () => {
  const { webContentsId: guest } = await page.acquire('hidden', url);
  await click('hidden', 50, 20);
  assert.equal(await hub.evaluate(guest, 'document.title'), 'clicked');
  // Puts the focus into the text field, without which the text below would have nowhere to go.
  await click('hidden', 50, 60);
  await page.call('insertText', 'hidden', 'wor');
  // `insertText` enters "wor" at once, and this key press adds the last letter, so the value
  // "word" proves both ways of typing.
  const key = { key: 'd', code: 'KeyD', text: 'd', windowsVirtualKeyCode: 68 };
  await page.call('sendKey', 'hidden', { type: 'keyDown', ...key });
  await page.call('sendKey', 'hidden', { type: 'keyUp', ...key });
  assert.equal(await hub.evaluate(guest, 'document.querySelector("#text").value'), 'word');
  const wheel = mouse('mouseWheel', 50, 300, { button: 'none', deltaX: 0, deltaY: 500 });
  await page.call('sendMouse', 'hidden', wheel);
  // The scroll may finish after the call has returned, so its position is polled.
  await hub.until('the page to scroll', () => hub.evaluate(guest, 'scrollY === 500'));
});

test('a screenshot of each of ten tabs shows that tab, whatever covers it', async () => {
  // The tab's number becomes the first hex digit, from 00a040 to 90a040. Each string serves as tab
  // key, path and expected colour at once.
  const colours = Array.from({ length: 10 }, (_, tab) => `${tab}0a040`);
  await Promise.all(colours.map((colour) => page.acquire(colour, url + colour)));
  // One tab is shown in front while the other nine stay hidden, and all ten are captured at the
  // same time.
  await page.show('30a040', SLOT);
  const seen = colours.map(async (tab) => {
    const image = await loadImage(await page.call<string>('capturePage', tab));
    assert.ok(Math.max(image.width, image.height) <= 1024);
    const context = createCanvas(image.width, image.height).getContext('2d');
    context.drawImage(image, 0, 0);
    // The pixel lies to the right of the form, so it shows the background. Only its first three
    // bytes are kept, without the alpha: 30 a0 40 ff becomes "30a040".
    return Buffer.from(context.getImageData(300, 300, 1, 1).data).toString('hex', 0, 3);
  });
  assert.deepEqual(await Promise.all(seen), colours);
  for (const colour of colours) await page.call('dispose', colour);
});

test("an agent's step moves the tab below the Hub page, and its end back above it", async () => {
  await page.acquire('stepped', url);
  await page.show('stepped', SLOT);
  await page.call('elevate', 'stepped');
  // Discards the changes caused by `show` and `elevate`, so that the list compared below holds
  // only those of the step.
  await orders();
  const during = await page.call<{ zOrder: number; userElevationLatch: boolean }>(
    ...['setAgentControlling', 'stepped', true],
  );
  // The tab is at 0, below the Hub page, yet its latch from `elevate` stays set. The end of the
  // step then brings it back to 1.
  assert.deepEqual([during.zOrder, during.userElevationLatch], [0, true]);
  await page.call('setAgentControlling', 'stepped', false);
  assert.deepEqual(
    (await orders()).map(({ zOrder, reason }) => [zOrder, reason]),
    [
      [0, 'agent-controlling'],
      [1, 'agent-controlling-ended'],
    ],
  );
  await page.call('hide', 'stepped');
});

test('a page gets the viewport size that an agent sets, and its own back after the step', async () => {
  const { webContentsId: guest } = await page.acquire('sized', url);
  const width = () => hub.evaluate<number>(guest, 'innerWidth');
  const before = await width();
  await page.call('setAgentControlling', 'sized', true);
  assert.equal(await page.call('setViewportSize', 'sized', { width: 400, height: 300 }), true);
  await hub.until('the new size', async () => (await width()) === 400);
  // Nothing resets the size explicitly: the end of the step alone has to restore the old width.
  await page.call('setAgentControlling', 'sized', false);
  await hub.until('the old size', async () => (await width()) === before);
});

test('a page can enter fullscreen for its user but not for an agent, and leaves when it is covered', async () => {
  const [own, driven] = await Promise.all([page.acquire('own', url), page.acquire('driven', url)]);
  // Both outcomes resolve to a word, so a refusal can be compared like a result instead of being
  // thrown. `video` is the global that the browser makes from the element's id.
  const fillScreen = ({ webContentsId }: { webContentsId: number }) => {
    const code = `video.requestFullscreen().then(() => 'granted', () => 'refused')`;
    return hub.ask('evaluate', webContentsId, code, true);
  };
  const width = () => hub.evaluate<number>(own.webContentsId, 'innerWidth');
  await page.call('setAgentControlling', 'driven', true);
  assert.equal(await fillScreen(driven), 'refused');
  await page.call('setAgentControlling', 'driven', false);

  await page.show('own', SLOT);
  assert.equal(await fillScreen(own), 'granted');
  // The window's bounds are read anew in each round, as they change while it goes fullscreen. The
  // tab must fill the window, not just its slot.
  await hub.until('the whole screen', async () => {
    const { fullScreen, bounds } = (await hub.ask('windows'))[0]!;
    return fullScreen && (await width()) === bounds.width;
  });
  // An overlay has to undo both halves: the tab shrinks back to the 600 pixels of its slot, and
  // its document gives up its fullscreen element.
  await page.call('setOverlayActive', 'own', true);
  await hub.until('the old place', async () => (await width()) === SLOT.width);
  await hub.until('the page to leave', () =>
    hub.evaluate(own.webContentsId, 'document.fullscreenElement === null'),
  );
  await page.call('setOverlayActive', 'own', false);
  await page.call('hide', 'own');
});

test('a page can read the clipboard only while the user has it focused', async () => {
  // Browsers offer `navigator.clipboard` only in secure contexts. Plain HTTP on localhost counts
  // as one, while on `site.test` the object would be undefined.
  const local = url.replace('site.test', 'localhost');
  const { webContentsId: guest } = await page.acquire('reader', local);
  const read = () =>
    hub.evaluate(guest, `navigator.clipboard.readText().then(() => 'granted', () => 'refused')`);
  // During an agent's step a page believes that it has the focus.
  await page.call('setAgentControlling', 'reader', true);
  // So the page's own belief about its focus is not enough to get the clipboard.
  assert.equal(await read(), 'refused');
  await page.call('setAgentControlling', 'reader', false);
  await page.show('reader', SLOT);
  await page.pointAtTab(window, SLOT.x + 300, SLOT.y + 200);
  await hub.ask('click', window, SLOT.x + 300, SLOT.y + 200);
  // The focus arrives some time after the click, so the read is repeated until it is granted.
  await hub.until('the focus in the tab', async () => (await read()) === 'granted');
  await page.call('hide', 'reader');
});

test('no frame of a tab below the Hub page opens a native picker', async () => {
  const { webContentsId: guest } = await page.acquire('picker', url);
  // Only the host name differs, which makes the frame cross-site to the tab. Chromium may then run
  // it in another process, where a guard in the main frame alone would not reach.
  const frame = url.replace('site', 'other');
  // Resolves when the frame has loaded. Its messages collect in `news` of the tab's main page,
  // where `count` looks them up.
  await hub.evaluate(
    guest,
    `new Promise((done) => {
      window.news = [];
      onmessage = ({ data }) => news.push(data);
      const frame = document.createElement('iframe');
      Object.assign(frame, { src: '${frame}picker', onload: () => done() });
      frame.style = 'position:fixed;left:200px;top:0;width:200px;height:100px';
      document.body.append(frame);
    })`,
  );
  const count = (item: string) =>
    hub.evaluate<number>(guest, `news.filter((item) => item === '${item}').length`);
  const opened = () => count('opened');
  // Clicks the middle of the frame, then the button of the main page. True means that no picker
  // was asked for, while the title shows that the tab still takes clicks.
  const clicksInVain = async () => {
    const before = await opened();
    await click('picker', 300, 50);
    await click('picker', 50, 20);
    assert.equal(await hub.evaluate(guest, 'document.title'), 'clicked');
    return (await opened()) === before;
  };
  // Clicks and the popup guard reach the frame a moment after it has loaded.
  await hub.until('the guard', async () => (await clicksInVain()) && (await count('clicked')) > 0);
  // Now the tab is in front and the clicks come from the window, so the same input may open its
  // picker.
  await page.show('picker', SLOT);
  await page.pointAtTab(window, SLOT.x + 300, SLOT.y + 50);
  await hub.until('a picker', async () => {
    const before = await count('clicked');
    await hub.ask('click', window, SLOT.x + 300, SLOT.y + 50);
    // The frame posts "clicked" from a timer, after the click itself has been handled. Once that
    // count rises, an "opened" of the same click has been counted too.
    await hub.until('the click to land', async () => (await count('clicked')) > before);
    return (await opened()) > 0;
  });
  // An overlay puts the tab below the Hub page again, and the guard must be back without a reload.
  await page.call('setOverlayActive', 'picker', true);
  assert.ok(await clicksInVain());
  await page.call('hide', 'picker');
});

test('a tab takes clicks again after its renderer process has crashed', async () => {
  const { webContentsId: guest } = await page.acquire('ended', url);
  // The click before the crash makes sure that input was already in use in the process that ends.
  await click('ended', 50, 20);
  await hub.ask('crash', guest);
  await page.event('render-process-gone');
  await assert.rejects(click('ended', 50, 20), /Internal error/);
  // A navigation is enough to revive the tab. It keeps its `webContentsId`, so `guest` stays valid
  // below.
  await page.call('navigate', 'ended', url);
  await hub.until('the page', () => hub.evaluate(guest, 'document.title === "Form"'));
  await click('ended', 50, 20);
  assert.equal(await hub.evaluate(guest, 'document.title'), 'clicked');
});

test('shortcuts of the Hub do not reach the focused tab', async () => {
  const { webContentsId: guest } = await page.acquire('keys', url);
  await page.show('keys', SLOT);
  await hub.evaluate(
    page.id,
    `void (window.keys = [], electronNative.wcvBrowser.onShortcutForwarded((event) => keys.push(event)))`,
  );
  // Both documents have a list named `keys`: the Hub page's holds forwarded shortcuts, the tab's
  // holds the names of keys that reached it.
  await hub.evaluate(guest, `void (window.keys = [], onkeydown = ({ key }) => keys.push(key))`);
  await page.pointAtTab(window, SLOT.x + 300, SLOT.y + 300);
  await hub.ask('click', window, SLOT.x + 300, SLOT.y + 300);
  // The change of order with the reason "user-gesture" tells that the click has arrived and the
  // tab is in front.
  await hub.until('the keyboard in the tab', async () =>
    (await orders()).some(({ tabKey, reason }) => tabKey === 'keys' && reason === 'user-gesture'),
  );
  await hub.ask('press', 'x');
  await hub.until('a key in the tab', () => hub.evaluate(guest, 'keys.length === 1'));

  const ratio = (id: number) => hub.evaluate<number>(id, 'devicePixelRatio');
  const before = await ratio(page.id);
  await hub.ask('press', 'CmdOrCtrl+=');
  await hub.until('a larger Hub page', async () => (await ratio(page.id)) > before);
  // The zoom shortcut enlarges the Hub page although the tab has the keyboard, and the tab keeps
  // its own ratio.
  assert.equal(await ratio(guest), before);
  await hub.ask('press', 'CmdOrCtrl+0');

  const held = { type: 'rawKeyDown', key: 'l', code: 'KeyL', modifiers: isMac ? 4 : 2 };
  await hub.ask('press', 'CmdOrCtrl+l');
  // Stands for the repeat of a held key. The list expected below has a single "l", so the repeat
  // must not be forwarded as a second shortcut.
  await page.call('sendKey', 'keys', { ...held, autoRepeat: true });
  await hub.ask('press', 'y');
  // The expression is false while the list is empty, which keeps `until` waiting, and the list
  // itself afterwards.
  const forwarded = await hub.until('the shortcut', () =>
    hub.evaluate<{ key: string; control: boolean; meta: boolean }[]>(
      page.id,
      'keys.length > 0 && keys',
    ),
  );
  assert.deepEqual(
    forwarded.map(({ key, control, meta }) => [key, control, meta]),
    [['l', !isMac, isMac]],
  );
  // The filter drops names of several letters, such as those of modifier keys. Of the single ones
  // only "x" may be there: neither the shortcuts nor the "y" pressed after Ctrl or Cmd+L reached
  // the tab.
  assert.deepEqual(await hub.evaluate(guest, 'keys.filter((key) => key.length === 1)'), ['x']);

  await hub.ask('click', window, SLOT.x + 300, SLOT.y + 300);
  // "z" is pressed again in each round, since a press before the keyboard is back in the tab would
  // be lost.
  await hub.until('the keyboard in the tab again', async () => {
    await hub.ask('press', 'z');
    return hub.evaluate(guest, 'keys.includes("z")');
  });
  await hub.ask('press', 'CmdOrCtrl+q');
  await hub.until('the question', async () => (await hub.ask('boxes')).length > 0);
  // Cancelling keeps the Hub running for the tests that follow.
  await hub.ask('answerBox', 'Cancel');
  await page.call('hide', 'keys');
});

test('an evicted tab comes back with its history and scroll position when an agent uses it', async () => {
  await page.acquire('older', url);
  const { webContentsId: guest } = await page.acquire('old', url);
  // The history is now the form, a0a040 and b0a040. Going back below leaves the tab on the middle
  // entry, with one on either side.
  for (const path of ['a0a040', 'b0a040']) await page.call('navigate', 'old', url + path);
  // Otherwise the wait below could find the event of the first visit to a0a040 instead of the
  // return to it.
  await page.forgetEvents();
  await page.call('control', 'old', 'back');
  await page.event('did-stop-loading', (event) => event.url === `${url}a0a040`);
  await hub.evaluate(
    guest,
    `new Promise((done) => { onscrollend = () => done(); scrollTo(0, 700) })`,
  );
  // One hidden tab more than are kept.
  await Promise.all(Array.from({ length: 20 }, (_, tab) => page.acquire(`new ${tab}`)));
  await hub.until('the oldest tab to go', async () =>
    (await hub.ask('pages')).every(({ id }) => id !== guest),
  );
  // This call on the evicted tab is what brings it back. A mere move changes nothing in the page.
  await page.call('sendMouse', 'old', mouse('mouseMoved', 50, 300));
  const tab = await page.acquire('old');
  // The revived tab has a new id, so `guest` must not be used from here on.
  assert.notEqual(tab.webContentsId, guest);
  assert.deepEqual([tab.url, tab.canGoBack, tab.canGoForward], [`${url}a0a040`, true, true]);
  await hub.until('its old place', () => hub.evaluate(tab.webContentsId, 'scrollY === 700'));

  // Called by the page in one go, so that the tab can't come back in between.
  const [overtaken] = await hub.evaluate<{ isAgentStepActive: boolean }[]>(
    page.id,
    `Promise.all([true, false].map((active) =>
      electronNative.wcvBrowser.setAgentControlling('older', active)))`,
  );
  // `overtaken` answers the first call, the one that began the step. The second call ended it
  // while the tab was still being restored, and the end has to win.
  assert.equal(overtaken?.isAgentStepActive, false, 'the step was ended before the tab was back');
});

test("a reload of the Hub page hides its tabs and ends all agents' steps", async () => {
  const { webContentsId: guest } = await page.acquire('reloaded', url);
  await page.show('reloaded', SLOT);
  await page.call('setAgentControlling', 'reloaded', true);
  await hub.evaluate(page.id, 'void location.reload()');
  await hub.until('a new document', () =>
    hub.evaluate(page.id, 'typeof events === "undefined"').catch(() => false),
  );
  // The listener and its list went with the old document, so they are set up again. `beforeEach`
  // would fail without them.
  page = await BrowserPage.of(hub);
  const tab = await page.acquire('reloaded');
  // Without an address, `acquire` returns the existing tab: it has the same id but is no longer
  // visible.
  assert.deepEqual([tab.webContentsId, tab.visible], [guest, false]);
  // Called for the state that it returns, which tells whether the step is still active.
  const state = await page.call<{ isAgentStepActive: boolean }>('setDragOver', 'reloaded', false);
  assert.equal(state.isAgentStepActive, false);
});
