/*
 * Checks what a Hub page learns about its tabs and what its user sees of them, from navigation
 * events and search results to single pixels in a picture of the window. Calls go out through
 * `page`, and the answers come back as snapshots or as events that `page` collects and the tests
 * take in order. One site, one Hub and one `page` are shared. The slot test zooms the window to
 * 1.25 and replaces `page`, and the click test after it counts on that zoom, so their order
 * matters.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import type { WcvFindResult } from '../src/builtinBrowser/tabs/messages.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

/**
 * In capitals, as `colorsAt` formats the pixels that it reads the same way.
 */
const GREEN = '#20A040';
const RED = '#E03060';

/** A site with a page for every address. */
const site = createServer(({ url = '' }, response) => {
  // Any path that doesn't begin with `/green` is red, `/one` and `/two` included.
  const color = url.startsWith('/green') ? GREEN : RED;
  response.setHeader('content-type', 'text/html');
  // An error status without a body, for the test of failed loads.
  if (url === '/empty') return void response.writeHead(500).end();
  response.end(`<title>Page ${url}</title>
    <style>body{margin:0;background:${color}} a{display:block;height:80vh}</style>
    word word word <a href="#part">A part</a>`);
});
/**
 * Has no slash at its end, so the paths added to it begin with one.
 */
let origin: string;
let hub: Hub;
let page: BrowserPage;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `http://site.test:${(site.address() as AddressInfo).port}`;
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
});
after(async () => {
  await hub.quit();
  site.close();
});
// Reads `page` at each call, since the slot test puts a new one in its place.
beforeEach(() => page.forgetEvents());

test('the Hub page gets the events of its tab’s navigations, also back and forward', async () => {
  const snapshot = await page.acquire('walk', `${origin}/one`);
  // The id differs between runs, and the load may or may not be over by now, so both are
  // overwritten with fixed values.
  assert.deepEqual(
    { ...snapshot, webContentsId: 0, isLoading: false },
    {
      tabKey: 'walk',
      webContentsId: 0,
      url: `${origin}/one`,
      title: 'Page /one',
      canGoBack: false,
      canGoForward: false,
      isLoading: false,
      visible: false,
      pinned: false,
      crashed: false,
      remoteStreamActive: false,
      remoteControlActive: false,
      lastHttpResponseCode: 200,
      lastLoadError: null,
    },
  );
  const events = await page.eventsUntil('did-stop-loading');
  // The event of the icon can come at any time.
  assert.deepEqual(
    events.map(({ type }) => type).filter((type) => type !== 'page-favicon-updated'),
    [
      'did-start-loading',
      'did-start-navigation',
      'did-navigate',
      'page-title-updated',
      'dom-ready',
      'did-stop-loading',
    ],
  );

  assert.equal(await page.call('navigate', 'walk', `${origin}/two`), true);
  // Takes the events of this load off the list, so that the first wait in the loop can't be met by
  // them.
  await page.eventsUntil('did-stop-loading');
  const steps: [action: string, path: string, canGoBack: boolean, canGoForward: boolean][] = [
    ['back', '/one', false, true],
    ['forward', '/two', true, false],
    ['reload', '/two', true, false],
  ];
  // The history is `/one`, `/two`. Going back leaves only a way forward, going forward only a way
  // back, and a reload changes neither. The action is the message of a failed comparison.
  for (const [action, path, canGoBack, canGoForward] of steps) {
    await page.call('control', 'walk', action);
    const tab = await page.event('did-stop-loading');
    assert.deepEqual(
      [tab.url, tab.canGoBack, tab.canGoForward],
      [origin + path, canGoBack, canGoForward],
      action,
    );
  }
});

const resultOf = (result: unknown) => result as WcvFindResult;

test('the Hub page gets the number of matches of its search', async () => {
  await page.acquire('search', `${origin}/one`);
  const options = { forward: true, findNext: false, matchCase: false };
  // The last argument is the page's own number for the search, which must come back with the
  // result. A fraction can't be confused with the whole numbers that Electron gives to searches.
  await page.call('find', 'search', 'word', options, 7.5);
  // Chromium may report interim counts first, so only the final one is awaited. The site's text
  // has "word" three times.
  const found = await page.event('found-in-page', ({ result }) => resultOf(result).finalUpdate);
  const { requestId, matches } = resultOf(found.result);
  assert.deepEqual([requestId, matches], [7.5, 3]);
  await page.call('stopFind', 'search', 'clearSelection');
});

test('the Hub page gets warnings in a tab’s console, but no debug messages', async () => {
  const { webContentsId } = await page.acquire('chatty', `${origin}/one`);
  // The warning comes after all 10,000 debug messages, so any that were passed on would be in the
  // list before it.
  await hub.evaluate(
    webContentsId,
    `for (let i = 0; i < 10_000; i += 1) console.debug(i); console.warn('careful')`,
  );
  const events = await page.eventsUntil('console-message');
  const lines = events.filter(({ type }) => type === 'console-message');
  assert.deepEqual(
    lines.map(({ message, consoleLevel }) => [message, consoleLevel]),
    [['careful', 'warning']],
  );
});

test('a tab fills its slot exactly in a zoomed window, and only one tab is shown', async () => {
  // A zoom factor of 1.25, which the menu doesn't offer.
  const zoomLevel = String(Math.log(1.25) / Math.log(1.2));
  // The zoom factor is 1.2 to the power of the level, so 1.25 takes a level of about 1.22.
  await hub.evaluate(page.id, `nativeStorage.updateItems(${JSON.stringify({ zoomLevel })})`);
  await hub.evaluate(page.id, 'void location.reload()');
  await hub.until('a new document', () =>
    hub.evaluate(page.id, 'typeof events === "undefined"').catch(() => false),
  );
  // The reload has discarded the list of events and its listener, which this sets up again.
  page = await BrowserPage.of(hub);
  await hub.until('the zoom', () => hub.evaluate(page.id, 'devicePixelRatio === 1.25'));

  // Times 1.25, the slot runs from 500.375 to 875.875 across and from 125 to 375 down. Its edges
  // are widened to whole pixels, 500 to 876, which makes the tab 376 wide.
  const slot = { x: 400.3, y: 100, width: 300.4, height: 200 };
  const red = await page.acquire('red', `${origin}/red`);
  await page.acquire('green', `${origin}/green`);
  const [window] = await hub.ask('windows');
  assert.ok(window);
  // Takes one picture of the window for all the points of a call, so their colours belong to the
  // same moment. Points are in pixels of the picture, not of the Hub page.
  const colorsAt = async (...points: [x: number, y: number][]) => {
    const picture = await loadImage(Buffer.from(await hub.ask('picture', window.id), 'base64'));
    const context = createCanvas(picture.width, picture.height).getContext('2d');
    context.drawImage(picture, 0, 0);
    return points.map(([x, y]) => {
      const [r = 0, g = 0, b = 0] = context.getImageData(x, y, 1, 1).data;
      return `#${Buffer.from([r, g, b]).toString('hex').toUpperCase()}`;
    });
  };
  await page.show('red', slot);
  // The first and last pixel of the slot: 400.3 and 700.7 pixels of the Hub page, times 1.25.
  const corners: [x: number, y: number][] = [
    [500, 125],
    [875, 374],
  ];
  await hub.until('the red tab', async () =>
    (await colorsAt(...corners)).every((color) => color === RED),
  );
  // The direct neighbours of the two corners: left of and above the first, right of and below the
  // last.
  const around = await colorsAt([499, 125], [500, 124], [876, 374], [875, 375]);
  assert.ok(!around.includes(RED), `${around}`);
  // A page that is still larger looks the same, as its view cuts it.
  await hub.until('the exact width', () => hub.evaluate(red.webContentsId, 'innerWidth === 376'));

  // Red was not hidden first. Showing green in the same slot has to replace it.
  await page.show('green', slot);
  await hub.until('the green tab', async () => (await colorsAt([600, 200]))[0] === GREEN);
  await page.call('hide', 'green');
  const [hidden] = await colorsAt([600, 200]);
  // Had red merely been covered by green, it would appear again here.
  assert.ok(hidden !== GREEN && hidden !== RED, hidden);
});

test("the user's clicks reach the tab, and the Hub page is asked for its context menu", async () => {
  const { webContentsId } = await page.acquire('clicked', `${origin}/one`);
  await page.show('clicked', { x: 300, y: 100, width: 400, height: 400 });
  // Until then the link ends above the click. The window is still zoomed.
  await hub.until('the new height', () => hub.evaluate(webContentsId, 'innerHeight === 500'));
  const [window] = await hub.ask('windows');
  assert.ok(window);
  // In the window the slot begins at (375, 125), so this point is (225, 275) in the tab. The link
  // covers it, being 80% of the height of 500.
  await page.pointAtTab(window.id, 600, 400);
  await hub.ask('click', window.id, 600, 400);
  assert.equal((await page.event('did-navigate-in-page')).url, `${origin}/one#part`);
  await hub.ask('click', window.id, 600, 400, 'right');
  const { params } = await page.event('context-menu');
  // The parameters describe the link under the pointer, so the right click reached the same place
  // as the left one.
  assert.equal((params as Electron.ContextMenuParams).linkURL, `${origin}/one#part`);
  await page.call('dispose', 'clicked');
});

test('a tab recovers from a site that was not reachable and from a crash', async () => {
  let isUp = false;
  // While the site is down it accepts connections but cuts them without an answer, so the load
  // fails on a port that is open.
  const flaky = createServer((_request, response) =>
    isUp ? response.end('<title>Back</title>') : response.destroy(),
  );
  await once(flaky.listen(0, '127.0.0.1'), 'listening');
  const url = `http://flaky.test:${(flaky.address() as AddressInfo).port}/page`;
  const { webContentsId, ...failed } = await page.acquire('flaky', url);
  // `acquire` resolves even though the load failed, and the tab keeps the address that it tried,
  // which the reload below needs.
  assert.equal(failed.url, url);
  assert.equal(failed.lastLoadError?.validatedURL, url);
  const failure = await page.event('did-fail-load');
  assert.equal(failure.errorCode, failed.lastLoadError?.errorCode);

  isUp = true;
  await page.call('control', 'flaky', 'reload');
  const back = await page.event('page-title-updated', ({ title }) => title === 'Back');
  // A successful load clears the recorded error.
  assert.deepEqual([back.url, back.lastLoadError], [url, null]);

  await hub.ask('crash', webContentsId);
  const crash = await page.event('render-process-gone');
  assert.ok(crash.crashed && crash.url === url);
  // Navigating is all it takes to leave the crashed state.
  await page.call('navigate', 'flaky', `${origin}/one`);
  const recovered = await page.event('did-stop-loading');
  assert.deepEqual([recovered.crashed, recovered.title], [false, 'Page /one']);
  flaky.close();
});

test('the history does not keep a blank first page, and an empty error response is no failed load', async () => {
  await page.acquire('new');
  await page.call('navigate', 'new', `${origin}/one`);
  // The title picks out the load of `/one`, as the blank first page may send the same event.
  const first = await page.event('did-stop-loading', ({ title }) => title === 'Page /one');
  assert.equal(first.canGoBack, false);
  await page.call('navigate', 'new', `${origin}/empty`);
  const { errorCode, lastLoadError, url } = await page.event('did-fail-load');
  // The event comes with an error code, but the tab's state records no load error and has the new
  // address.
  assert.deepEqual([errorCode, lastLoadError, url], [-379, null, `${origin}/empty`]);
});

test('other Hub pages can not use a tab, which closes with its window', async () => {
  const { webContentsId } = await page.acquire('own', `${origin}/one`);
  await hub.ask('press', 'CmdOrCtrl+Shift+N');
  const other = await BrowserPage.of(hub, 1);
  // The error's text can have several lines, so the `m` flag lets `$` match at the end of any of
  // them.
  await assert.rejects(other.show('own', { x: 0, y: 0, width: 10, height: 10 }), {
    message: /: WCV tab own is not owned by calling renderer$/m,
  });
  const theirs = await other.acquire('theirs', `${origin}/one`);
  const isOpen = async (id: number) => (await hub.ask('pages')).some((open) => open.id === id);
  assert.ok((await isOpen(webContentsId)) && (await isOpen(theirs.webContentsId)));
  const [first, second] = await hub.ask('windows');
  assert.ok(first && second);
  // Electron counts window ids upwards, so the larger one is the window opened last, whatever the
  // order of the list.
  await hub.ask('act', Math.max(first.id, second.id), 'close');
  await hub.until('the end of its tab', async () => !(await isOpen(theirs.webContentsId)));
  // The tab of the first window must outlive the other window.
  assert.ok(await isOpen(webContentsId));
});
