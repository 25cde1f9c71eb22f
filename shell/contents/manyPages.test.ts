/*
 * Opens and closes pages in batches and compares what is left in the shell, the engine and the
 * server with what a single page left. `open` makes a page with a preload script and a frame,
 * `count` takes the numbers, and `settled` repeats `count` until they no longer change. All pages
 * share one session partition, so listeners left on it would add up.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { nativeTheme, session, WebContentsView, webContents } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { state } from '../testing/index.ts';

/**
 * Pages opened after the baseline: with 20, the loop opens one batch of 10 and the final
 * comparison opens the other 10.
 */
const PAGES = 20;

let shell: Awaited<ReturnType<typeof startShell>>;
let preload: string;
let url: string;
const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  // Only the main page gets a frame, as `/frame` would otherwise nest without end.
  const frame = request.url === '/' ? '<iframe src="/frame"></iframe>' : '';
  response.end(`<link rel="icon" href="data:,"><p>Page</p>${frame}`);
});

before(async () => {
  shell = await startShell();
  preload = join(shell.userData, 'preload.js');
  writeFileSync(preload, `require('electron').ipcRenderer.send('hello')`);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  url = `http://one.test:${(server.address() as AddressInfo).port}/`;
});
after(async () => {
  server.close().closeAllConnections();
  await shell.stop();
});

async function open(): Promise<Electron.WebContents> {
  const webPreferences = { preload, partition: 'many', nodeIntegrationInSubFrames: true };
  const page = new WebContentsView({ webPreferences }).webContents;
  await page.loadURL(url);
  return page;
}

/** Counts everything that a page could leave behind. */
async function count() {
  const { engine } = state;
  assert.ok(engine);
  const { targetInfos } = await engine.browser.send('Target.getTargets', {});
  const { length: sockets } = await new Promise<{ length: number }>((resolve) => {
    server.getConnections((_error, length) => resolve({ length }));
  });
  return {
    targets: targetInfos.filter(({ type }) => type === 'page').length,
    sockets,
    contents: webContents.getAllWebContents().length,
    pages: engine.pages.size,
    frames: engine.interceptor.frames.size,
    sessions: engine.browser.sessionCount,
    themed: nativeTheme.listenerCount('updated'),
    partition: session.fromPartition('many').eventNames().length,
  };
}

/** Chromium takes a moment to close the pages. */
async function settled(): Promise<object> {
  // Only these three must reach zero. The other numbers may keep a remainder, which the baseline
  // has too.
  await until('the pages to close', async () => {
    const { contents, pages, sockets } = await count();
    return contents + pages + sockets === 0;
  });
  const seen = await count();
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Two equal counts 100 ms apart are taken as final, otherwise the wait starts over.
  return isDeepStrictEqual(seen, await count()) ? seen : settled();
}

test('pages that were opened and closed leave no objects behind', async () => {
  const close = async (pages: Electron.WebContents[]) => {
    for (const page of pages) page.close();
    // Kept-alive connections can outlast their pages, and `settled` waits for zero sockets.
    await session.fromPartition('many').closeAllConnections();
    return settled();
  };
  // The first page creates what is made once and kept, such as the session, so that this isn't
  // taken for a leak.
  const before = await close([await open()]);
  for (let opened = 10; opened < PAGES; opened += 10) {
    // Nothing waits for these pages to be gone, so the next batch opens while they may still be
    // closing.
    for (const page of await Promise.all(Array.from({ length: 10 }, open))) page.close();
  }
  assert.deepEqual(await close(await Promise.all(Array.from({ length: 10 }, open))), before);
});
