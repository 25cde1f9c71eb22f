import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { session, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';

let stop: () => Promise<void>;
let url: string;
const server = createServer((_request, response) => response.end('<title>A page</title>'));

before(async () => {
  ({ stop } = await startShell());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
});
after(async () => {
  server.close();
  server.closeAllConnections();
  await stop();
});

async function open(partition?: string) {
  const { webContents } = new WebContentsView({ webPreferences: { partition } });
  await webContents.loadURL(url);
  return webContents;
}

test('pages share their cookies with those of their own session only', async () => {
  const pages = await Promise.all([undefined, 'a', 'a', 'persist:b'].map((name) => open(name)));
  const [first, second] = pages;
  assert.equal(second?.session, session.fromPartition('a'));
  await first?.executeJavaScript('document.cookie = "whose=default"');
  await second?.executeJavaScript('document.cookie = "whose=a"');
  const cookies = () => Promise.all(pages.map((page) => page.executeJavaScript('document.cookie')));
  // Another page of the session hears of a cookie a moment later.
  while (!(await cookies())[2]) await setTimeout(10);
  assert.deepEqual(await cookies(), ['whose=default', 'whose=a', 'whose=a', '']);
  for (const page of pages) page.close();
});
