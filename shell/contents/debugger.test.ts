/*
 * Checks which events the application's debugger hears, what detaches it and how its pending
 * commands end, and then which user agent a page sends and shows. A local server answers with a
 * titled page or, at `/agent`, with the user agent header that it has received. Every test makes a
 * page of its own and closes it, and shares only the shell and the server.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';

const server = createServer(({ url, headers }, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(url === '/agent' ? headers['user-agent'] : '<title>A page</title>');
});
let stop: () => Promise<void>;
let url: string;

before(async () => {
  ({ stop } = await startShell());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  url = `http://a.test:${(server.address() as AddressInfo).port}/`;
});
after(async () => {
  server.close().closeAllConnections();
  await stop();
});

test("the application's debugger works from the first document on, with its own events", async () => {
  const { webContents: page } = new WebContentsView();
  const { debugger: connection } = page;
  const seen: string[] = [];
  connection.on('message', (_event, method) => seen.push(method));
  // A command before `attach` is refused, not kept for later.
  await assert.rejects(connection.sendCommand('Page.enable'), { message: 'No target available' });
  connection.attach('1.3');
  assert.throws(() => connection.attach());
  // Sent without waiting, right before the load, so that the response for the first document is
  // already seen.
  connection.sendCommand('Network.enable');
  await page.loadURL(url);
  assert.ok(seen.includes('Network.responseReceived'));
  assert.ok(seen.every((method) => method.startsWith('Network.')));

  // Set up before the tools open, because `detach` emits its event within that very call.
  const ended = once(connection, 'detach');
  page.openDevTools();
  await ended;
  assert.equal(connection.isAttached(), false);
  connection.attach();
  await connection.sendCommand('Network.enable');
  const closed = once(connection, 'detach');
  page.close();
  await closed;
});

test("a detached debugger's commands for workers fail", async () => {
  const { webContents: page } = new WebContentsView();
  const { debugger: connection } = page;
  await page.loadURL(url);
  connection.attach();
  const attached = once(connection, 'message');
  await connection.sendCommand('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  // `void` keeps the worker out of the script's result, and the global property keeps it from
  // being collected.
  await page.executeJavaScript('void (self.worker = new Worker("data:,"))');
  const [, , { sessionId }] = await attached;
  const endless = { expression: 'new Promise(() => {})', awaitPromise: true };
  const command = connection.sendCommand('Runtime.evaluate', endless, sessionId);
  // The answer to this later command shows that the worker has received the endless one before the
  // debugger detaches.
  await connection.sendCommand('Runtime.evaluate', { expression: '0' }, sessionId);
  connection.detach();
  await assert.rejects(command, /The session was closed/);
  page.close();
});

test('servers and scripts see the user agent that the application has set for a page', async () => {
  const { webContents: page } = new WebContentsView();
  const own = page.getUserAgent();
  assert.equal(own, page.session.getUserAgent());
  // The first item is what the server received, the second what scripts read.
  const told = async () => {
    await page.loadURL(`${url}agent`);
    return page.executeJavaScript('[document.body.innerText, navigator.userAgent]');
  };
  assert.deepEqual(await told(), [own, own]);
  page.setUserAgent('Mine/1');
  assert.deepEqual(await told(), ['Mine/1', 'Mine/1']);
  page.close();
});
