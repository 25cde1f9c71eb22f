/*
 * Uploads bodies from a real page to a local server, which answers a POST with the number of bytes
 * it got. In each kind of worker, a script's body above the limit must fail with an ordinary fetch
 * error, while a small one still arrives. A form's file of the same size must pass. The tests
 * share one shell, server and page, which `before` sets up.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { session, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';

/**
 * Above the limit of 134,217,728 bytes (128 MiB) for scripts' bodies.
 */
const TOO_LARGE = 150_000_000;

/**
 * Replies over the port that came with the message: the server's count, or the error as text,
 * since `String` handles the rejection. A shared worker gets messages through the port of
 * `onconnect`, the other kinds directly.
 */
const WORKER = `
onmessage = async ({ data, ports: [reply] }) => {
  const sent = fetch('/upload', { method: 'POST', body: new Uint8Array(data) });
  reply.postMessage(await sent.then((answer) => answer.text(), String));
};
onconnect = ({ ports: [port] }) => { port.onmessage = onmessage };`;
const FORM = `<form method="post" enctype="multipart/form-data" action="/upload">
<input type="file" name="file"></form>`;

const server = createServer(async (request, response) => {
  let length = 0;
  for await (const chunk of request) length += chunk.length;
  received = Math.max(received, length);
  const isScript = request.url === '/worker.js';
  response.setHeader('content-type', isScript ? 'text/javascript' : 'text/html');
  response.end(isScript ? WORKER : request.method === 'POST' ? `${length}` : FORM);
});
/** Length of the longest request body so far. A page may ask for its icon at any time. */
let received = 0;
let stop: () => Promise<void>;
let userData: string;
let page: WebContents;

before(async () => {
  ({ stop, userData } = await startShell());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Without a hook, Chromium sends no events of workers' requests.
  session.defaultSession.webRequest.onBeforeRequest((_details, answer) => answer({}));
  page = new WebContentsView().webContents;
});
after(async () => {
  server.close().closeAllConnections();
  await stop();
});

const open = () => page.loadURL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);

const WORKERS = {
  dedicated: `new Worker('/worker.js')`,
  shared: `new SharedWorker('/worker.js').port`,
  service: `(await navigator.serviceWorker.register('/worker.js'), await navigator.serviceWorker.ready).active`,
};
for (const [kind, worker] of Object.entries(WORKERS)) {
  test(`a request of a ${kind} worker fails alone if its body is too large for Chromium's events`, async () => {
    await open();
    // The 3 bytes are sent only after the large upload has failed, so the answer '3' shows that
    // the worker still runs.
    const answers = await page.executeJavaScript(`(async () => {
      const worker = ${worker};
      const upload = (bytes) => new Promise((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = ({ data }) => resolve(data);
        worker.postMessage(bytes, [port2]);
      });
      return [await upload(${TOO_LARGE}), await upload(3)];
    })()`);
    assert.deepEqual(answers, ['TypeError: Failed to fetch', '3']);
  });
}

test('a form sends a file of any size from the disk', async () => {
  await open();
  const path = join(userData, 'large');
  writeFileSync(path, '');
  // Sets the file's length without writing 150 MB of content.
  truncateSync(path, TOO_LARGE);
  page.debugger.attach();
  // The result names the input element by `objectId`, which the next command needs. A page's
  // script can't put a path into a file input.
  const { result } = await page.debugger.sendCommand('Runtime.evaluate', {
    expression: 'document.forms[0].file',
  });
  const { objectId } = result;
  await page.debugger.sendCommand('DOM.setFileInputFiles', { objectId, files: [path] });
  page.debugger.detach();
  await page.executeJavaScript('document.forms[0].submit()');
  // Multipart boundaries and part headers add to the file's bytes, so the whole body is longer
  // than `TOO_LARGE`.
  await until('the large file', () => received > TOO_LARGE);
});
