import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

const PAGE = `<title>Form</title>
<style>body { margin: 0; background: #20a040; height: 5000px } input { display: block }</style>
<button style="width:100px;height:40px" onclick="document.title = 'clicked'">Press</button>
<input id="text" style="width:100px;height:40px">
<label style="display:block;height:40px">Colour <input id="colour" type="color"></label>
<video id="video" style="width:100px;height:40px"></video>`;

const SLOT = { x: 400, y: 100, width: 600, height: 400 };

const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(PAGE);
});
let url: string;
let hub: Hub;
let page: BrowserPage;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  url = `http://site.test:${(site.address() as AddressInfo).port}/`;
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
  await hub.evaluate(
    page.id,
    `void (window.orders = [], electronNative.wcvBrowser.onZOrderChanged((order) => orders.push(order)))`,
  );
});
after(async () => {
  await hub.quit();
  site.close();
});
beforeEach(() => page.forgetEvents());

const mouse = (type: string, x: number, y: number, more = {}) => ({
  ...{ type, x, y, button: 'left', clickCount: 1, modifiers: 0 },
  ...more,
});

async function click(key: string, x: number, y: number): Promise<void> {
  await page.call('sendMouse', key, mouse('mousePressed', x, y));
  await page.call('sendMouse', key, mouse('mouseReleased', x, y));
}

const orders = () =>
  hub.evaluate<{ tabKey: string; zOrder: number; reason: string }[]>(page.id, 'orders.splice(0)');

test('an agent clicks, types, scrolls and looks in a tab that nobody sees', async () => {
  const { webContentsId: guest } = await page.acquire('hidden', url);
  await click('hidden', 50, 20);
  assert.equal(await hub.evaluate(guest, 'document.title'), 'clicked');
  await click('hidden', 50, 60);
  await page.call('insertText', 'hidden', 'wor');
  const key = { key: 'd', code: 'KeyD', text: 'd', windowsVirtualKeyCode: 68 };
  await page.call('sendKey', 'hidden', { type: 'keyDown', ...key });
  await page.call('sendKey', 'hidden', { type: 'keyUp', ...key });
  assert.equal(await hub.evaluate(guest, 'document.querySelector("#text").value'), 'word');
  const wheel = mouse('mouseWheel', 50, 300, { button: 'none', deltaX: 0, deltaY: 500 });
  await page.call('sendMouse', 'hidden', wheel);
  await hub.until('the page to scroll', () => hub.evaluate(guest, 'scrollY === 500'));

  const picture = await page.call<string>('capturePage', 'hidden');
  const image = await loadImage(picture);
  assert.ok(Math.max(image.width, image.height) <= 1024);
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);
  assert.deepEqual([...context.getImageData(300, 300, 1, 1).data], [0x20, 0xa0, 0x40, 255]);
});

test("a step of an agent takes the tab from the user's hands, and gives it back", async () => {
  await page.acquire('stepped', url);
  await page.call('show', 'stepped', SLOT);
  await page.call('elevate', 'stepped');
  await orders();
  const during = await page.call<{ zOrder: number; userElevationLatch: boolean }>(
    ...['setAgentControlling', 'stepped', true],
  );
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

test('a page gets the size that a step asks for, and its own one back', async () => {
  const { webContentsId: guest } = await page.acquire('sized', url);
  const width = () => hub.evaluate<number>(guest, 'innerWidth');
  const before = await width();
  await page.call('setAgentControlling', 'sized', true);
  assert.equal(await page.call('setViewportSize', 'sized', { width: 400, height: 300 }), true);
  assert.equal(await width(), 400);
  await page.call('setAgentControlling', 'sized', false);
  await hub.until('the old size', async () => (await width()) === before);
});

test('no picker of the system opens for a tab below the Hub page', async () => {
  const { webContentsId: guest } = await page.acquire('picker', url);
  const isPrevented = (selector: string) =>
    hub.evaluate<boolean>(
      guest,
      `!document.querySelector('${selector}').dispatchEvent(
        new MouseEvent('click', { bubbles: true, cancelable: true }))`,
    );
  await hub.until('the guard', () => isPrevented('#colour'));
  assert.equal(await isPrevented('label'), true);
  await page.call('show', 'picker', SLOT);
  await hub.until('a free picker', async () => !(await isPrevented('#colour')));
  await page.call('hide', 'picker');
});

test('after the end of its renderer the next click lands again', async () => {
  const { webContentsId: guest } = await page.acquire('ended', url);
  await click('ended', 50, 20);
  await hub.ask('crash', guest);
  await page.event('render-process-gone');
  await page.call('control', 'ended', 'reload');
  await page.event('did-stop-loading');
  assert.equal(await hub.evaluate(guest, 'document.title'), 'Form');
  await click('ended', 50, 20);
  assert.equal(await hub.evaluate(guest, 'document.title'), 'clicked');
});

test("a shortcut of the Hub never reaches the tab that has the user's keys", async () => {
  const { webContentsId: guest } = await page.acquire('keys', url);
  await page.call('show', 'keys', SLOT);
  await hub.evaluate(
    page.id,
    `void (window.keys = [], electronNative.wcvBrowser.onShortcutForwarded((event) => keys.push(event)))`,
  );
  await hub.evaluate(guest, `void (window.keys = [], onkeydown = ({ key }) => keys.push(key))`);
  const [window] = await hub.ask('windows');
  assert.ok(window);
  await hub.ask('click', window.id, SLOT.x + 300, SLOT.y + 300);
  await hub.ask('press', 'x');
  await hub.until('a key in the tab', () => hub.evaluate(guest, 'keys.length === 1'));
  await hub.ask('press', 'Control+l');
  const forwarded = await hub.until('the shortcut', () =>
    hub.evaluate<{ key: string; control: boolean }[]>(page.id, 'keys.length > 0 && keys'),
  );
  assert.deepEqual(
    forwarded.map(({ key, control }) => [key, control]),
    [['l', true]],
  );
  assert.deepEqual(await hub.evaluate(guest, 'keys.filter((key) => key !== "Control")'), ['x']);
  await page.call('hide', 'keys');
});

test('a reload of the Hub page hides its tabs and ends all steps', async () => {
  const { webContentsId: guest } = await page.acquire('reloaded', url);
  await page.call('show', 'reloaded', SLOT);
  await page.call('setAgentControlling', 'reloaded', true);
  await hub.evaluate(page.id, 'void location.reload()');
  await hub.until('a new document', () => hub.evaluate(page.id, 'typeof events === "undefined"'));
  page = await BrowserPage.of(hub);
  const tab = await page.acquire('reloaded');
  assert.deepEqual([tab.webContentsId, tab.visible], [guest, false]);
  const state = await page.call<{ isAgentStepActive: boolean }>('setDragOver', 'reloaded', false);
  assert.equal(state.isAgentStepActive, false);
});
