/*
 * Runs downloads against a local server and compares the events, the item and the file on disk.
 * `download` is the shared driver: it listens for `will-download`, starts the action it is given,
 * and resolves at `done`. The tests share one server, session and page, and the cookie that the
 * first page load sets shows up in the saved text. The count in `broken` carries over between
 * tests, so they depend on their order.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type DownloadItem, session, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';

/**
 * `/report` answers with the cookies it received, so a saved `mine=1` proves that the request
 * carried them.
 */
const answers: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/': (_request, response) =>
    response
      .writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'mine=1' })
      .end('<a id="link">'),
  '/moved': (_request, response) => response.writeHead(302, { location: '/report' }).end(),
  '/report': (request, response) =>
    response
      .writeHead(200, {
        'content-type': 'application/pdf',
        'content-disposition': 'attachment; filename="report.pdf"',
      })
      .end(request.headers.cookie),
  '/missing': (_request, response) => response.writeHead(404).end(),
  '/broken': (_request, response) => {
    // Promises 100 bytes, sends 4 and drops the connection, so the download breaks in the middle.
    response.writeHead(200, { 'content-type': 'application/zip', 'content-length': 100 });
    response.write('half', () => response.destroy());
  },
};
const server = createServer((request, response) => answers[request.url ?? '']?.(request, response));
/**
 * Looked up at each call, so nothing asks for the session until `before` has started the shell.
 */
const browsing = () => session.fromPartition('downloads');
let stop: () => Promise<void>;
let userData: string;
let origin: string;
let page: WebContents;

before(async () => {
  ({ stop, userData } = await startShell());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  ({ webContents: page } = new WebContentsView({ webPreferences: { session: browsing() } }));
  await page.loadURL(`${origin}/`);
});
after(async () => {
  server.close().closeAllConnections();
  await stop();
});

/** Names of interrupted downloads. */
const broken: string[] = [];

/** Starts a download, saves it under the name or cancels it, and waits for its end. */
async function download(begin: () => unknown, name?: string) {
  const path = join(userData, name ?? 'refused');
  // Listens before `begin` runs, as the event may come at once.
  const ended = new Promise<[DownloadItem, WebContents | undefined, string]>((resolve) => {
    browsing().once('will-download', (event, item, contents) => {
      if (name) item.setSavePath(path);
      else event.preventDefault();
      item.on('updated', (_event, state) => {
        // The data is gathered elsewhere and moved at the end, so nothing may exist under the
        // chosen path yet.
        assert.ok(!existsSync(path));
        if (state !== 'interrupted') return;
        assert.equal(item.getState(), 'interrupted');
        broken.push(item.getFilename());
        // An interruption emits no `done`, so without this the promise would stay pending.
        item.cancel();
      });
      item.on('done', (_event, state) => resolve([item, contents, state]));
    });
  });
  begin();
  const [item, contents, state] = await ended;
  return { item, contents, state, text: existsSync(path) ? readFileSync(path, 'utf8') : undefined };
}

/**
 * Changes the page's link and clicks it with a simulated user gesture. The result is a function,
 * so nothing happens until `download` listens.
 */
const click = (attributes: string) => () =>
  page.executeJavaScript(`Object.assign(document.querySelector('a'), ${attributes}).click()`, true);

test("a page's download is saved under its name, and a refused one leaves no file", async () => {
  const { item, contents, state, text } = await download(click(`{ href: '/moved' }`), 'a.pdf');
  assert.deepEqual([state, text, contents], ['completed', 'mine=1', page]);
  assert.deepEqual(item.getURLChain(), [`${origin}/moved`, `${origin}/report`]);
  assert.deepEqual([item.getFilename(), item.getMimeType()], ['report.pdf', 'application/pdf']);
  // The saved text `mine=1` has 6 bytes.
  assert.deepEqual([item.getReceivedBytes(), item.getSavePath()], [6, join(userData, 'a.pdf')]);

  // The blob has no type, so `text/plain` has to come from the extension of `made.txt`.
  const blob = `{ href: URL.createObjectURL(new Blob(['made'])), download: 'made.txt' }`;
  const made = await download(click(blob), 'b.txt');
  assert.deepEqual([made.text, made.item.getMimeType()], ['made', 'text/plain']);

  const refused = await download(click(`{ href: '/report', download: '' }`));
  assert.deepEqual([refused.state, refused.text], ['cancelled', undefined]);
  const cut = await download(click(`{ href: '/broken', download: '' }`), 'c.zip');
  // `splice(0)` also empties the list, so the last test counts from 0.
  assert.deepEqual([cut.state, cut.text, broken.splice(0).length], ['cancelled', undefined, 1]);
});

test('a download of a popup names the popup', async () => {
  page.setWindowOpenHandler(() => ({ action: 'allow' }));
  const popups: WebContents[] = [];
  page.once('did-create-window', ({ webContents }) => popups.push(webContents));
  // `void` drops the window that `open` returns, as it can't be sent back as a result.
  const open = () => page.executeJavaScript(`void window.open('/report')`, true);
  const { contents, state, text } = await download(open, 'popup.pdf');
  assert.deepEqual([contents, state, text], [popups[0], 'completed', 'mine=1']);
});

test("the application downloads an address with the session's cookies, without a page", async () => {
  const { item, contents, state, text } = await download(
    () => browsing().downloadURL(`${origin}/moved`),
    'd.pdf',
  );
  assert.deepEqual([state, text, contents], ['completed', 'mine=1', undefined]);
  assert.deepEqual([item.getURL(), item.getFilename()], [`${origin}/report`, 'report.pdf']);
  const asked = await download(() => page.downloadURL(`${origin}/report`), 'g.pdf');
  assert.deepEqual([asked.text, asked.contents], ['mine=1', page]);
  const cut = await download(() => browsing().downloadURL(`${origin}/broken`), 'e.zip');
  assert.deepEqual([cut.state, cut.text], ['cancelled', undefined]);
  // Nothing is expected to listen on this port, so no response comes. That counts as the second
  // interruption after `/broken`.
  const gone = await download(() => browsing().downloadURL('http://127.0.0.1:9/'), 'f.zip');
  assert.deepEqual([gone.state, gone.text, broken.length], ['cancelled', undefined, 2]);
  // An error status ends the item directly as interrupted, without `updated`, so the count stays
  // at 2.
  const missing = await download(() => browsing().downloadURL(`${origin}/missing`), 'h.zip');
  assert.deepEqual([missing.state, missing.text, broken.length], ['interrupted', undefined, 2]);
  const kept = () => readdirSync(join(userData, 'Chromium', 'Downloading'));
  // Partial files may be removed only after `done`, so the folder can need a moment to empty.
  await until('the end of all partial files', () => kept().length === 0);
});
