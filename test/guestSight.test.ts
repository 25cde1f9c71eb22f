/*
 * Checks what a Hub page can learn of a tab through its native calls: child frames, tools that the
 * page registers, and network requests. The server's main page embeds a frame from another origin
 * and registers the tool `add`. One test walks through all three, and its listener for requests is
 * installed before the tab exists.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { GuestFrameTree } from '../src/guest/frames/frameListing.ts';
import type { GuestNetworkEntry } from '../src/guest/network/networkEntry.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

const site = createServer(({ url = '', headers }, response) => {
  const { port } = site.address() as AddressInfo;
  response.setHeader('content-type', 'text/html');
  // The frame shows the host it was requested from, so its text proves in which frame the code
  // ran.
  if (url !== '/') return response.end(headers.host);
  response.end(`<iframe src="http://b.test:${port}/frame"></iframe><script>
    document.modelContext.registerTool({ name: 'add', description: 'Adds', execute: ({ a }) => a + 1 });
  </script>`);
});
let hub: Hub;
let page: BrowserPage;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
});
after(async () => {
  await hub.quit();
  site.close().closeAllConnections();
});

test("a Hub page can read its tab's requests, frames and tools", async () => {
  await hub.evaluate(
    page.id,
    'void (window.requests = [], electronNative.onWebviewNetworkRequest((news) => requests.push(news)))',
  );
  // Comes before the tab is acquired, because the page's script uses `document.modelContext` while
  // it loads.
  assert.equal(await page.native('setWebviewWebMcpEnabled', true), true);
  const { port } = site.address() as AddressInfo;
  const url = `http://localhost:${port}/`;
  const { webContentsId: tab } = await page.acquire('tab', url);
  await page.event('did-stop-loading', (event) => event.url === url);

  // The main frame isn't listed, so the embedded one is at index 0.
  const { frames } = await page.native<GuestFrameTree>('listWebviewFrames', tab);
  assert.deepEqual(
    frames.map((frame) => frame.origin),
    [`http://b.test:${port}`],
  );
  const code = [frames[0]?.frameId, 'document.body.textContent', frames[0]?.origin];
  assert.equal(
    await page.native('executeJavaScriptInFrameIsolatedWorld', tab, ...code),
    `b.test:${port}`,
  );

  // Arguments and result travel as JSON text: `{"a":1}` makes the tool return 2, which arrives as
  // `'2'`.
  const call = { callId: '1', name: 'add', argsJson: '{"a":1}' };
  const result = await page.native('callWebviewWebMcpTool', tab, url, call);
  assert.deepEqual(result, { ok: true, resultJson: '2' });

  await page.call('control', 'tab', 'reload');
  const { entry } = await hub.until('the page’s own request', () =>
    hub.evaluate<{ entry: GuestNetworkEntry } | undefined>(
      page.id,
      `requests.find(({ webContentsId, entry }) => webContentsId === ${tab} && entry.url === '${url}')`,
    ),
  );
  assert.deepEqual([entry.status, entry.resourceType, entry.finished], [200, 'document', true]);
  // The stored list must hold the same entry that the listener was sent, matched by `seq`.
  const entries = await page.native<GuestNetworkEntry[]>('getWebviewNetworkRequests', tab);
  assert.deepEqual(
    entries.find(({ seq }) => seq === entry.seq),
    entry,
  );
  assert.equal(await page.native('clearWebviewNetworkRequests', tab), true);
});
