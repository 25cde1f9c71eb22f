/*
 * Drives tabs in a Hub with three layers by pointer, wheel, keys and drags, and checks which page
 * gets them. A local site serves a guest page that logs its events; tests send input at points of
 * the window and then read that log, or a similar one in the Hub page. One Hub, its first window
 * and the site serve the whole file, so tabs and the pointer's place carry over from test to test.
 * heard only looks at a log, while logOf empties it, so their order matters.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { loadImage } from '@napi-rs/canvas';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

/**
 * A point of the window less this corner is the point in the tab's page: 510, 210 in the window is
 * 110, 110 in the page.
 */
const SLOT = { x: 400, y: 100, width: 600, height: 400 };

/** A page that logs its events, as "type x y" and details, and its widths. */
const PAGE = `<title>Guest</title>
<style>
  body { margin: 0; height: 5000px }
  div { position: absolute; top: 50px; width: 100px; height: 50px }
</style>
<div id="source" style="left: 50px" draggable="true">Drag</div>
<div id="target" style="left: 300px">Drop</div>
<script>
  window.log = [];
  window.widths = [];
  const note = (...words) => log.push(words.join(' '));
  const types = ['mousedown', 'mouseup', 'mousemove', 'mouseout', 'dragend'];
  for (const type of types) {
    addEventListener(type, ({ clientX, clientY, detail }) => note(type, clientX, clientY, detail));
  }
  addEventListener('keydown', ({ key }) => note('key', key));
  addEventListener('message', ({ data }) => note(data));
  addEventListener('resize', () => widths.push(innerWidth));
  addEventListener('dragstart', ({ dataTransfer }) => dataTransfer.setData('text/plain', 'word'));
  target.ondragenter = () => note('drag enters');
  target.ondragleave = () => note('drag leaves');
  target.ondragover = (event) => event.preventDefault();
  target.ondrop = async (event) => {
    event.preventDefault();
    const { files: [file], items: [item] } = event.dataTransfer;
    if (file) note('file', file.name, await file.text());
    else item.getAsString((text) => note('drop', text));
  };
</script>`;

/** A frame filled with an element that can be dragged. */
const SOURCE = `<div style="position:fixed;inset:0" draggable="true"
  onmousemove="parent.postMessage('the frame gets the pointer', '*')"
  ondragstart="event.dataTransfer.setData('text/plain', 'from outside')"
  ondragend="parent.postMessage('the frame is free', '*')"></div>`;

/** The latest response for "/endless", which the test ends itself. */
let endless: ServerResponse | undefined;
/**
 * The content is written before the response ends, so a page at '/endless' appears but goes on
 * loading until a test ends the response kept here.
 */
const site = createServer((request, response) => {
  response.setHeader('content-type', 'text/html');
  response.write(request.url === '/source' ? SOURCE : PAGE);
  if (request.url === '/endless') endless = response;
  else response.end();
});
let url: string;
let hub: Hub;
let page: BrowserPage;
let window: number;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  url = `http://site.test:${(site.address() as AddressInfo).port}/`;
  hub = await Hub.start({ hasThreeLayers: true });
  page = await BrowserPage.of(hub);
  window = (await hub.ask('windows'))[0]!.id;
  // Collects the orders from the start, before there are tabs, so that layerOf can look back at
  // those sent before it was called.
  await hub.evaluate(
    page.id,
    `void (window.orders = [], electronNative.wcvBrowser.onZOrderChanged((order) => orders.push(order)))`,
  );
});
after(async () => {
  await hub.quit();
  // close alone waits for open connections, and some '/endless' responses are never ended.
  site.closeAllConnections();
  site.close();
});
beforeEach(() => page.forgetEvents());

async function showTab(tabKey: string, path = ''): Promise<number> {
  const { webContentsId } = await page.acquire(tabKey, url + path);
  await page.show(tabKey, SLOT);
  return webContentsId;
}

/** The page's log since the last call, filtered by type. */
const logOf = async (guest: number, types = /./) =>
  (await hub.evaluate<string[]>(guest, 'log.splice(0)')).filter((line) => types.test(line));

/**
 * Compares only the start of a line, so 'mouseup' matches at any point and 'mouseup 110 110' with
 * any click count. The log stays as it is for a later logOf.
 */
const heard = (guest: number, line: string) =>
  hub.until(`"${line}" in the tab`, () =>
    hub.evaluate(guest, `log.some((line) => line.startsWith(${JSON.stringify(line)}))`),
  );

/**
 * Leaves out the moves, whose number can vary.
 */
const CLICKS = /mouse(down|up)/;

test('a click on the tab reaches it and gives it the keyboard focus until it is hidden', async () => {
  const guest = await showTab('clicked');
  await page.pointAtTab(window, 500, 200);
  await hub.ask('pointerMove', window, 510, 210);
  await heard(guest, 'mousemove 110 110');
  await hub.ask('click', window, 510, 210);
  await heard(guest, 'mouseup');
  // The last number is the event's detail, here the click count.
  assert.deepEqual(await logOf(guest, CLICKS), ['mousedown 110 110 1', 'mouseup 110 110 1']);
  await hub.ask('press', 'x');
  await heard(guest, 'key x');

  await hub.evaluate(page.id, 'void (onkeydown = ({ key }) => (window.pressed = key))');
  await page.call('hide', 'clicked');
  // The focus may move only some time after the tab is hidden, and a key pressed too early doesn't
  // reach the Hub page, so each round presses again.
  await hub.until('the keyboard in the Hub page', async () => {
    await hub.ask('press', 'y');
    return hub.evaluate(page.id, `window.pressed === 'y'`);
  });
});

test('a click on the tab reaches it though a busy Hub page has not reported the pointer yet', async () => {
  const guest = await showTab('late');
  // This point is left of the tab, which begins at 400, so the Hub page hasn't seen the pointer
  // over the tab when the click comes.
  await hub.ask('pointerMove', window, 10, 300);
  // The timer lets evaluate return before the loop blocks the page for 200 ms; the click then
  // falls into that time.
  await hub.evaluate(
    page.id,
    'void setTimeout(() => { for (const start = Date.now(); Date.now() < start + 200; ); })',
  );
  await hub.ask('click', window, 500, 200);
  await heard(guest, 'mouseup');
  assert.deepEqual(await logOf(guest, CLICKS), ['mousedown 100 100 1', 'mouseup 100 100 1']);
});

/** Puts a button of the Hub page over a part of the tab. */
const cover = () =>
  hub.evaluate(
    page.id,
    `void (document.body.insertAdjacentHTML('beforeend', '<button id="over" style="position:fixed;' +
        'left:800px;top:400px;width:100px;height:50px"></button>'),
      window.heard = [],
      ['mousedown', 'mousemove', 'mouseup', 'click'].forEach((type) => over.addEventListener(type,
        ({ clientX, clientY, buttons }) => heard.push([type, clientX, clientY, buttons].join(' ')))))`,
  );
/**
 * Empties the list, so that the next call returns only newer events.
 */
const heardByHub = () => hub.evaluate<string[]>(page.id, 'heard.splice(0)');

test('a button of the Hub page over the tab gets the clicks on it', async () => {
  const guest = await showTab('covered');
  // The button spans 800 to 900 by 400 to 450, well inside the tab, which spans 400 to 1000 by 100
  // to 500. Its middle, 850, 425, is 450, 325 in the tab's page.
  await cover();
  await page.pointAtTab(window, 500, 200);
  await hub.until('the Hub page below the pointer', async () => {
    await hub.ask('pointerMove', window, 850, 425);
    return (await hub.ask('pageAt', window, 850, 425)) === page.id;
  });
  // Once the tab knows that the pointer has left, both logs are emptied, so that what follows
  // comes from the click alone.
  await heard(guest, 'mouseout');
  await logOf(guest);
  await heardByHub();
  await hub.ask('click', window, 850, 425);
  // The last number is the buttons held: 1 during the press, 0 from the release on. Moves may come
  // before these three, so only the end of the list is compared.
  assert.deepEqual((await heardByHub()).slice(-3), [
    'mousedown 850 425 1',
    'mouseup 850 425 0',
    'click 850 425 0',
  ]);
  assert.deepEqual(await logOf(guest, CLICKS), []);
});

test('a tab that appears below a resting pointer gets it at once', async () => {
  await showTab('before');
  await page.pointAtTab(window, 500, 200);
  // The tab is loaded and painted before it is shown. The pointer doesn't move after that, so the
  // 'mousemove' at 500 - 400, 200 - 100 can come only from showing the tab.
  const { webContentsId: guest } = await page.acquire('after', url);
  await page.painted(guest);
  await page.call('show', 'after', SLOT);
  await heard(guest, 'mousemove 100 100');

  await hub.ask('evaluate', guest, 'document.body.requestFullscreen()', true);
  const onTop = () => hub.ask('pageAt', window, 500, 200);
  await hub.until('the whole window for the tab', async () => (await onTop()) === guest);
  await hub.evaluate(guest, 'document.exitFullscreen()');
  // The test has no id for the catcher and knows it as the page on top that is neither the tab nor
  // the Hub page.
  await hub.until('the catcher over the tab', async () => {
    const id = await onTop();
    return id !== guest && id !== page.id;
  });
});

test('a press on a button that has just appeared over the tab is repeated in the Hub page', async () => {
  const guest = await showTab('replayed');
  await cover();
  // An animation doesn't change the document: the Hub page notices the button only when it is asked.
  await hub.evaluate(
    page.id,
    `void (window.hiding = over.animate({ visibility: ['hidden', 'hidden'] }, 1e9))`,
  );
  // Both keyframes hide the button and the animation lasts 1e9 ms, over eleven days: playing it
  // hides the button for the whole test, and cancelling it shows the button at once.
  const hide = (isHidden: boolean) =>
    hub.evaluate(page.id, `void hiding.${isHidden ? 'play' : 'cancel'}()`);
  // On a busy machine the Hub page may answer too late: then the tab gets the press.
  await hub.until('a press in the Hub page', async () => {
    // The button has to be hidden while the pointer comes to rest over it, and the tab must have
    // seen that move. Only then does the button appear, just before the press and with no move
    // between.
    await hide(true);
    await logOf(guest);
    await page.pointAtTab(window, 840, 425);
    await hub.ask('pointerMove', window, 850, 425);
    await heard(guest, 'mousemove 450 325');
    await heardByHub();
    await hide(false);
    await hub.ask('pointerDown', window, 850, 425);
    await hub.ask('pointerMove', window, 860, 430);
    await hub.ask('pointerUp', 860, 430);
    const isIn = (id: number, log: string, type: string) =>
      hub.evaluate<boolean>(id, `${log}.some((line) => line.startsWith('${type}'))`);
    const isInHub = () => isIn(page.id, 'heard', 'click');
    // One of the two pages gets the press. Waiting for either keeps a round that the tab won from
    // running into the time limit; the round then counts as failed and a new one begins with
    // emptied logs.
    await hub.until('a click', async () => (await isInHub()) || isIn(guest, 'log', 'mouseup'));
    return isInHub();
  });
  // The move and the release after the press go to the Hub page too, so the click is whole there.
  assert.deepEqual((await heardByHub()).slice(-4), [
    'mousedown 850 425 1',
    'mousemove 860 430 1',
    'mouseup 860 430 0',
    'click 860 430 0',
  ]);
  assert.deepEqual(await logOf(guest, CLICKS), []);
  assert.equal(await hub.ask('pageAt', window, 860, 430), page.id);
});

test('over a tab the wheel scrolls, or zooms with Ctrl held, and the back button goes back', async () => {
  const guest = await showTab('wheel');
  // The second page gives the tab a history, so that the back button has somewhere to go.
  await page.call('navigate', 'wheel', `${url}two`);
  await page.painted(guest);
  await page.pointAtTab(window, 500, 200);
  await hub.ask('wheel', window, 500, 200, 0, 200);
  await hub.until('the tab to scroll', () => hub.evaluate(guest, 'scrollY === 200'));
  await hub.ask('wheel', window, 500, 200, 0, -50, 'Control');
  await hub.until('a larger page', () => hub.evaluate(guest, 'visualViewport.scale > 1.1'));
  // Zooming changes the scale of the visual viewport; the unchanged scrollY shows that the wheel
  // didn't scroll as well.
  assert.equal(await hub.evaluate(guest, 'scrollY'), 200);
  await hub.ask('click', window, 500, 200, 'back');
  // An evaluation can fail while one page replaces the other, which counts as not yet back.
  const isBack = () => hub.evaluate(guest, 'location.pathname === "/"').catch(() => false);
  await hub.until('the first page', isBack);
});

/** Begins to drag the page's source element, and moves it over the target. */
async function beginDrag(guest: number): Promise<void> {
  // 480, 170 is 80, 70 in the page, inside the source, which spans 50 to 150 by 50 to 100. The
  // drag ends at 740, 170, which is 340, 70 and inside the target from 300 to 400.
  await page.pointAtTab(window, 480, 170);
  await hub.ask('pointerDown', window, 480, 170);
  for (const x of [490, 500, 600]) await hub.ask('pointerMove', window, x, 170);
  // On a busy machine the drag may begin only after these moves.
  await hub.until('the drag over its target', async () => {
    // Two points one pixel apart make each round a real move, even if the pointer is there
    // already.
    for (const x of [739, 740]) await hub.ask('pointerMove', window, x, 170);
    return hub.evaluate(guest, `log.includes('drag enters')`);
  });
}

test('a drag within the tab ends with a drop or with Escape, and then clicks work again', async () => {
  const guest = await showTab('dragged');
  await beginDrag(guest);
  await hub.ask('pointerUp', 740, 170);
  await heard(guest, 'drop word');
  await heard(guest, 'dragend');
  await logOf(guest);

  await beginDrag(guest);
  await hub.ask('press', 'Escape');
  await heard(guest, 'drag leaves');
  await heard(guest, 'dragend');
  // Escape ends the drag but the button is still held, so it must be released before the next
  // click.
  await hub.ask('pointerUp', 740, 170);
  await hub.ask('click', window, 510, 210);
  await heard(guest, 'mouseup 110 110');
  // The first line is the press that began the second drag. That drag leaves no release, no drop
  // and no key in the page; the other two lines are the click after it.
  assert.deepEqual(await logOf(guest, /drop|key|up|down/), [
    'mousedown 80 70 1',
    'mousedown 110 110 1',
    'mouseup 110 110 1',
  ]);
});

test('a drag out of a frame of another site ends in that frame, too', async () => {
  const guest = await showTab('framed');
  // The frame comes from other.test instead of site.test and lies exactly over the source element,
  // so beginDrag works unchanged. It reports to the page by messages, which the page writes into
  // its log.
  await hub.evaluate(
    guest,
    `new Promise((done) => {
      const frame = document.createElement('iframe');
      Object.assign(frame, { src: '${url.replace('site', 'other')}source', onload: () => done() });
      frame.style = 'position:absolute;left:50px;top:50px;width:100px;height:50px;border:0';
      document.body.append(frame);
    })`,
  );
  // Chromium may take a moment to pass on the pointer's events to a new frame.
  await hub.until('the pointer in the frame', async () => {
    for (const x of [470, 471]) await page.pointAtTab(window, x, 170);
    return hub.evaluate(guest, `log.includes('the frame gets the pointer')`);
  });
  await beginDrag(guest);
  await hub.ask('pointerUp', 740, 170);
  // The text is the one that the frame set when the drag began, so the data has crossed from one
  // site to the other.
  await heard(guest, 'drop from outside');
  await heard(guest, 'the frame is free');
});

test('a file can be dropped on the tab', async () => {
  const guest = await showTab('file');
  const file = join(hub.userData, 'note.txt');
  writeFileSync(file, 'written');
  // The Hub page may still be on top at the first move, so the drag is repeated until another page
  // is there.
  await hub.until('the tab below the file', async () => {
    await hub.ask('dragOver', window, 740, 170, { files: [file] });
    return (await hub.ask('pageAt', window, 740, 170)) !== page.id;
  });
  await hub.ask('dragOver', window, 745, 170);
  await hub.ask('drop');
  await heard(guest, 'file note.txt written');
});

test('a drag from outside goes from the tab to a button of the Hub page over it, and back', async () => {
  const guest = await showTab('passed');
  await cover();
  // Sends the drag again in each round and gives isThere the id of the page now on top at that
  // point.
  const dragTo = (what: string, x: number, y: number, isThere: (id?: number) => boolean) =>
    hub.until(what, async () => {
      await hub.ask('dragOver', window, x, y, { text: 'word' });
      return isThere(await hub.ask('pageAt', window, x, y));
    });
  // A round goes from the tab to the button, so the second one begins with the way back from the
  // button to the tab.
  for (const _way of ['there', 'back']) {
    await dragTo('the tab below the drag', 740, 170, (id) => id !== page.id);
    await hub.ask('dragOver', window, 741, 170);
    await heard(guest, 'drag enters');
    await dragTo('the Hub page below the drag', 850, 425, (id) => id === page.id);
    await heard(guest, 'drag leaves');
    // Without this, 'drag enters' from the first round would satisfy the second.
    await logOf(guest);
  }
  await hub.ask('drop');
});

test('a press in a tab that is hidden meanwhile is no click', async () => {
  const guest = await showTab('cut');
  // The page logs no clicks by itself, so the source gets a handler for this test.
  await hub.evaluate(guest, 'void (source.onclick = () => note("click"))');
  await page.pointAtTab(window, 480, 170);
  await hub.ask('pointerDown', window, 480, 170);
  await heard(guest, 'mousedown');
  await page.call('hide', 'cut');
  // The pointer is still down here: the release that the page sees comes from hiding the tab, and
  // it must not make a click.
  await heard(guest, 'mouseup');
  await hub.ask('pointerUp', 480, 170);
  assert.deepEqual(await logOf(guest, /click/), []);
});

test('a press ends when the tab navigates', async () => {
  const guest = await showTab('left');
  await page.pointAtTab(window, 500, 200);
  await hub.ask('pointerDown', window, 500, 200);
  await heard(guest, 'mousedown');
  await page.call('navigate', 'left', `${url}two`);
  await page.painted(guest);
  await hub.ask('pointerUp', 500, 200);
  await hub.ask('click', window, 510, 210);
  await heard(guest, 'mouseup');
  // The new page starts with an empty log, so the old press would show up here as a release
  // without its 'mousedown'. Only the later click may appear.
  assert.deepEqual(await logOf(guest, CLICKS), ['mousedown 110 110 1', 'mouseup 110 110 1']);
});

test('a busy Hub page does not hold up a press in the tab', async () => {
  const guest = await showTab('impatient');
  await page.pointAtTab(window, 500, 200);
  // Meanwhile the page stands still.
  const busy = hub.evaluate(
    page.id,
    `const request = new XMLHttpRequest();
    request.open('GET', '${url.replace('site.test', '127.0.0.1')}endless', false);
    try { request.send(); } catch {}`,
  );
  // No earlier test asks for '/endless', so a value here means that this request has arrived and
  // the page stands still.
  const response = await hub.until('the request', () => endless);
  await hub.ask('click', window, 500, 200);
  await heard(guest, 'mousedown');
  // Comes only after the tab has its 'mousedown', which proves that the press didn't wait for the
  // Hub page.
  response.end();
  await busy;
});

test('a page lays out once while its pane slides open', async () => {
  const guest = await showTab('slide');
  await hub.until('the tab to settle', () => hub.evaluate(guest, 'innerWidth === 600'));
  await page.painted(guest);
  // Drops the widths from showing the tab, so that only the slide's are counted.
  await hub.evaluate(guest, 'void widths.splice(0)');
  // All at once, as a slide is over when its next step takes a second.
  await hub.evaluate(
    page.id,
    `for (let width = 600; width <= 900; width += 10) {
      const slot = { ...${JSON.stringify(SLOT)}, width };
      const options = { contentWidth: 900, contentHeight: 400, isTransitioning: width < 900 };
      void electronNative.wcvBrowser.setBounds('slide', slot, options);
    }`,
  );
  await hub.until('the last size', () => hub.evaluate(guest, 'widths.includes(900)'));
  // One entry means one resize: none of the widths between reached the page.
  assert.deepEqual(await hub.evaluate(guest, 'widths'), [900]);
});

test("a page keeps its size during an agent's step", async () => {
  const guest = await showTab('frozen');
  const width = () => hub.evaluate<number>(guest, 'innerWidth');
  await hub.until('the size of the pane', async () => (await width()) === 600);
  await page.call('setAgentControlling', 'frozen', true);
  // The pane shrinks to 450 while the agent has control, but the picture and the page both stay at
  // 600. The new width applies once control ends.
  await page.call('setBounds', 'frozen', { ...SLOT, width: 450 });
  const picture = await loadImage(await page.call<string>('capturePage', 'frozen'));
  assert.deepEqual([picture.width, await width()], [600, 600]);
  await page.call('setAgentControlling', 'frozen', false);
  await hub.until('the size of the pane', async () => (await width()) === 450);
});

test('a screenshot of a tab that was never shown has the size of the pane', async () => {
  // Showing another tab first gives the pane its size; the unseen tab gets none of its own.
  await showTab('shown');
  await page.acquire('unseen', url);
  const { width, height } = await loadImage(await page.call<string>('capturePage', 'unseen'));
  assert.deepEqual([width, height], [SLOT.width, SLOT.height]);
});

/** Waits until the Hub page is told that the tab is on the layer, and returns the reason. */
const layerOf = async (key: string, zOrder: number) => {
  // Looks only at the tab's latest order. If that has another layer, find gives undefined and the
  // wait goes on, so an older order for the same layer doesn't count. In these tests 1 means shown
  // and 0 hidden.
  const order = await hub.until(`${key} at ${zOrder}`, () =>
    hub.evaluate<{ zOrder: number; reason: string } | undefined>(
      page.id,
      `[orders.findLast(({ tabKey }) => tabKey === '${key}')].find((order) => order?.zOrder === ${zOrder})`,
    ),
  );
  return order.reason;
};

test('a tab that has crashed or failed to load is hidden until it has a page again', async () => {
  const { webContentsId: guest } = await page.acquire('faulty', url);
  // A tab that still loads would be shown only after that, for another reason.
  await page.event('did-stop-loading', ({ tabKey }) => tabKey === 'faulty');
  await page.show('faulty', SLOT);
  assert.equal(await layerOf('faulty', 1), 'tab-shown');
  // This load fails, and the tab must go down to 0 for that reason, not because it was asked to
  // hide.
  await page.call('navigate', 'faulty', 'http://127.0.0.1:1/');
  assert.equal(await layerOf('faulty', 0), 'guest-load-failed');
  await page.call('navigate', 'faulty', url);
  await layerOf('faulty', 1);
  await hub.ask('crash', guest);
  assert.equal(await layerOf('faulty', 0), 'guest-render-process-gone');
  // The crashed tab has no page until the reload gives it one, and only then may it return to
  // layer 1.
  await page.call('control', 'faulty', 'reload');
  await layerOf('faulty', 1);
});

test('a tab that is shown while it loads gets the size of the pane', async () => {
  const { webContentsId: guest } = await page.acquire('late', url);
  // void keeps evaluate from waiting for the navigation, which can't finish while the response is
  // open.
  await hub.evaluate(page.id, `void electronNative.wcvBrowser.navigate('late', '${url}endless')`);
  // By now the server has written the page and kept this response, so endless is the right one to
  // end below.
  await page.event('did-navigate', (event) => event.url === `${url}endless`);
  await page.call('show', 'late', SLOT);
  await layerOf('late', 1);
  endless?.end();
  await page.event('did-stop-loading', ({ tabKey }) => tabKey === 'late');
  // A screenshot waits until the page has its size.
  await page.call('capturePage', 'late');
  assert.equal(await hub.evaluate(guest, 'innerWidth'), SLOT.width);
  await page.call('dispose', 'late');
});

test('a page that never finishes loading is shown all the same', async () => {
  // Calls acquire without waiting for its promise, as this page never finishes loading.
  await hub.evaluate(
    page.id,
    `void electronNative.wcvBrowser.acquire({
    tabKey: 'endless', partition: 'persist:hub-browser-test', initialUrl: '${url}endless' })`,
  );
  await page.event('did-navigate', ({ tabKey }) => tabKey === 'endless');
  await page.call('show', 'endless', SLOT);
  // The response is never ended, so a time limit is all that can bring the tab up, and the reason
  // says so.
  assert.equal(await layerOf('endless', 1), 'load-settled-timeout');
  await page.call('dispose', 'endless');
});

test('a window whose catcher keeps crashing shows its tab above the Hub page', async () => {
  await hub.ask('press', 'CmdOrCtrl+Shift+N');
  const other = await BrowserPage.of(hub, 1);
  // The window just opened has the highest id. The test crashes catchers in a window of its own,
  // so that the shared one keeps its catcher.
  const { id } = (await hub.ask('windows')).reduce((a, b) => (a.id > b.id ? a : b));
  const { webContentsId: guest } = await other.acquire('alone', url);
  await other.show('alone', SLOT);
  const onTop = () => hub.ask('pageAt', id, 500, 200);
  await other.pointAtTab(id, 500, 200);
  const catcher = await onTop();
  assert.ok(catcher && catcher !== guest);
  // The catcher comes back after each crash but the last, maybe before the test has seen it go.
  for (; (await onTop()) === catcher; await other.pointAtTab(id, 500, 200)) {
    // Marks the present page of the catcher. A reloaded one has no isOld, so reading it throws,
    // and a crashed one can't answer; the catch takes both as a sign of the crash.
    await hub.evaluate(catcher, 'void (window.isOld = true)');
    await hub.ask('crash', catcher);
    await hub.until('the crash', () => hub.evaluate(catcher, '!isOld').catch(() => true));
  }
  await hub.until('the tab on top', async () => (await onTop()) === guest);
  // With no catcher left, the click must reach the tab directly, at 510 - 400, 210 - 100.
  await hub.ask('click', id, 510, 210);
  await heard(guest, 'mouseup 110 110');
  await hub.ask('act', id, 'close');
});
