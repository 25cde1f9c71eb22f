import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import {
  CUSTOM_FLAG_OVERRIDES_STORAGE_KEY,
  WCV_THREE_LAYER_STACK_FLAG,
} from '../src/util/product.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

/** Notes what the pointer does on it, beside the size that it was laid out at. */
const PAGE = `<title>Guest</title><body style="margin:0;height:5000px"><script>
  window.log = []; window.sizes = [];
  for (const type of ['mousedown', 'mouseup', 'mousemove', 'mouseout', 'wheel'])
    addEventListener(type, ({ clientX, clientY, detail }) => log.push([type, clientX, clientY, detail]));
  addEventListener('resize', () => sizes.push(innerWidth));
</script>`;

/** What the Hub page has in its pane: a hole for the tab, and a button that covers part of it. */
const PANE = `<div data-browser-hole="true"
  style="position:fixed;left:400px;top:100px;width:600px;height:400px;z-index:9"></div>
<button id="over" onclick="document.title = 'Hub button'"
  style="position:fixed;left:800px;top:400px;width:100px;height:50px;z-index:10"></button>`;

const SLOT = { x: 400, y: 100, width: 600, height: 400 };

const site = createServer((request, response) => {
  response.setHeader('content-type', 'text/html');
  response.write(PAGE);
  if (request.url !== '/endless') response.end();
});
const userData = mkdtempSync(join(tmpdir(), 'hub-layers-'));
let url: string;
let hub: Hub;
let page: BrowserPage;
let window: number;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  url = `http://site.test:${(site.address() as AddressInfo).port}/`;
  const overrides = JSON.stringify({ [WCV_THREE_LAYER_STACK_FLAG]: true });
  const items = { [CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]: overrides };
  writeFileSync(join(userData, 'app_storage.json'), JSON.stringify(items));
  hub = await Hub.start({ userData });
  page = await BrowserPage.of(hub);
  window = (await hub.ask('windows'))[0]!.id;
  await hub.evaluate(
    page.id,
    `void document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(PANE)})`,
  );
});
after(async () => {
  await hub.quit();
  site.closeAllConnections();
  site.close();
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
});
beforeEach(() => page.forgetEvents());

type Entry = [type: string, x: number, y: number, detail: number];

async function showTab(key: string, path = ''): Promise<number> {
  const { webContentsId } = await page.acquire(key, url + path);
  await page.call('show', key, SLOT);
  return webContentsId;
}
const logOf = (guest: number) => hub.evaluate<Entry[]>(guest, 'log.splice(0)');
const heard = (guest: number, type: string) =>
  hub.until(`${type} in the tab`, () =>
    hub.evaluate<Entry | undefined>(guest, `log.find(([name]) => name === '${type}')`),
  );

test('the pointer reaches the tab below a hole, and the Hub page where something covers it', async () => {
  const guest = await showTab('pointer');
  await hub.ask('pointerMove', window, 500, 200);
  await heard(guest, 'mousemove');
  await logOf(guest);
  await hub.ask('click', window, 510, 210);
  await heard(guest, 'mouseup');
  const clicks = (await logOf(guest)).filter(([type]) => /down|up/.test(type));
  assert.deepEqual(clicks, [
    ['mousedown', 110, 110, 1],
    ['mouseup', 110, 110, 1],
  ]);
  await hub.ask('press', 'x');

  await hub.ask('wheel', window, 510, 210, 0, 200);
  await hub.until('the tab to scroll', () => hub.evaluate(guest, 'scrollY > 0'));

  // As a hand does it: there first, and pressed only then.
  await hub.until('the pointer over the Hub page', async () => {
    await hub.ask('pointerMove', window, 850, 425);
    return hub.evaluate(page.id, `document.querySelector('#over').matches(':hover')`);
  });
  await hub.ask('click', window, 850, 425);
  await hub.until('a click on the Hub page', () =>
    hub.evaluate(page.id, 'document.title === "Hub button"'),
  );
  const pressed = (await logOf(guest)).filter(([type]) => /down|up/.test(type));
  assert.deepEqual(pressed, [], 'what covers the tab keeps the press');
});

test('a pane that slides open lays its page out once', async () => {
  const guest = await showTab('slide');
  await hub.until('the tab to settle', () => hub.evaluate(guest, 'innerWidth === 600'));
  await hub.evaluate(guest, 'void sizes.splice(0)');
  const steps = Array.from({ length: 30 }, (_, step) => ({ ...SLOT, width: 600 + 10 * step }));
  const options = { contentWidth: 900, contentHeight: 400 };
  for (const slot of steps) {
    await page.call('setBounds', 'slide', slot, { ...options, isTransitioning: true });
  }
  await page.call('setBounds', 'slide', { ...SLOT, width: 900 }, options);
  await hub.until('the last size', () => hub.evaluate(guest, 'innerWidth === 900'));
  assert.deepEqual(await hub.evaluate(guest, 'sizes'), [900]);
});

test('a page that never finishes is shown all the same', async () => {
  await hub.evaluate(
    page.id,
    `void (window.orders = [], electronNative.wcvBrowser.onZOrderChanged((order) => orders.push(order)))`,
  );
  await hub.evaluate(
    page.id,
    `void electronNative.wcvBrowser.acquire({
    tabKey: 'endless', partition: 'persist:hub-browser-test', initialUrl: '${url}endless' })`,
  );
  await page.event('did-navigate', ({ tabKey }) => tabKey === 'endless');
  await page.call('show', 'endless', SLOT);
  const order = await hub.until('the tab to be shown', () =>
    hub.evaluate<{ reason: string } | undefined>(
      page.id,
      `orders.find(({ tabKey, zOrder }) => tabKey === 'endless' && zOrder === 1)`,
    ),
  );
  assert.equal(order.reason, 'load-settled-timeout');
  await page.call('dispose', 'endless');
});
