/*
 * Checks through the public `WebContents` how loads of a page begin, replace each other, fail and
 * end. A local server plays the difficult cases by path, such as an answer that never comes, and
 * `failure` turns each outcome into a string that can be compared. One shell and one server serve
 * all tests, while each test opens and closes a page of its own. Listeners are mostly attached
 * before the step that triggers their event, as a late one would wait forever.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { WebContents as ShellContents } from '../testing/index.ts';

let stop: () => Promise<void>;
let site: string;
const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  // The request stays open without an answer, so the load has no document until something stops or
  // replaces it.
  if (request.url === '/held') return;
  if (request.url === '/file') response.setHeader('Content-Disposition', 'attachment');
  if (request.url === '/redirect') response.writeHead(302, { location: '/' });
  if (request.url === '/empty') response.statusCode = 204;
  // Headers and a first chunk go out, so a document arrives, but the response never ends and the
  // page keeps loading.
  if (request.url === '/endless') return void response.write('<p>');
  // The unanswered image keeps this document from finishing before its script has moved on to
  // `/there`.
  const moves = '<script>location = "/there"</script><img src="/held">';
  response.end(request.url === '/moves' ? moves : '<p>');
});

before(async () => {
  ({ stop } = await startShell());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(async () => {
  // The held and endless responses are still open, and `close` alone would wait for them.
  server.close().closeAllConnections();
  await stop();
});

/**
 * Attaches both handlers at once, so a rejection that comes before the test awaits it is handled.
 * The address is cut out because the port differs in each run.
 */
const failure = (loading: Promise<void>) =>
  loading.then(
    () => 'none',
    ({ message }) => message.replaceAll(site, ''),
  );

test("a page's address is that of the running load, then that of its document", async () => {
  const page: WebContents = new WebContentsView().webContents;
  assert.equal(page.getURL(), '');
  const first = page.loadURL(site);
  assert.equal(page.getURL(), `${site}/`);
  await first;
  const held = failure(page.loadURL(`${site}/held#part`));
  assert.equal(page.getURL(), `${site}/held#part`);
  assert.equal(page.mainFrame.url, `${site}/`);
  // A stop fails only a load that has begun, which is noted just before this event is emitted.
  await once(page, 'did-start-navigation');
  page.stop();
  assert.equal(await held, "ERR_FAILED (-2) loading '/held#part'");
  assert.equal(page.getURL(), `${site}/`);

  // Chromium refuses port 1 itself. Its error page counts as the document, so the address stays,
  // unlike after the stopped load above.
  const nobody = 'http://127.0.0.1:1/#part';
  assert.match(await failure(page.loadURL(nobody)), /^ERR_UNSAFE_PORT/);
  assert.equal(page.getURL(), nobody);
  assert.equal(page.mainFrame.url, nobody);
  assert.equal(page.getTitle(), nobody);
  page.close();
});

test("the application can't start a load in the event of another one", async () => {
  const page: WebContents = new WebContentsView().webContents;
  for (const event of ['did-start-loading', 'did-redirect-navigation']) {
    const within = new Promise((resolve) => {
      // The inner load is rejected at once and doesn't replace the outer one, which still ends at
      // `/`.
      page.once(event as 'did-start-loading', () => resolve(failure(page.loadURL(`${site}/x`))));
    });
    await page.loadURL(`${site}/redirect`);
    assert.equal(await within, "ERR_FAILED (-2) loading '/x'");
    assert.equal(page.getURL(), `${site}/`);
  }
  page.close();
});

test('reloading a page without a document does nothing', async () => {
  const page: WebContents = new WebContentsView().webContents;
  const begun: string[] = [];
  page.on('did-start-navigation', ({ url }) => begun.push(url));
  const first = page.loadURL(site);
  page.reload();
  await first;
  // A reload before the first document is dropped, so only the first load has begun.
  assert.deepEqual(begun, [`${site}/`]);
  page.close();
});

test('a script that is run after a reload runs in the new document', async () => {
  const page: WebContents = new WebContentsView().webContents;
  await page.loadURL(site);
  await page.executeJavaScript('void (globalThis.isOld = true)');
  page.reload();
  // The reload counts as loading from the moment of the call, so the script waits for the new
  // document, where `isOld` is unknown.
  assert.equal(await page.executeJavaScript('typeof isOld'), 'undefined');
  const gone = once(page, 'render-process-gone');
  page.forcefullyCrashRenderer();
  await gone;
  page.reload();
  assert.equal(await page.executeJavaScript('1'), 1);
  page.close();
});

test("a load's promise settles also if the page navigates elsewhere or its document never comes", async () => {
  const page: WebContents = new WebContentsView().webContents;
  // The error names the address that took over, not the one that was asked for.
  assert.equal(await failure(page.loadURL(`${site}/moves`)), "ERR_ABORTED (-3) loading '/there'");
  // The promise settles when the next navigation starts, so `/there` may still be loading here.
  if (page.isLoading()) await once(page, 'did-stop-loading');
  assert.equal(page.getURL(), `${site}/there`);
  // A 204 and a download both end without a document, hence `ERR_FAILED` instead of `ERR_ABORTED`.
  for (const path of ['/empty', '/file']) {
    assert.equal(await failure(page.loadURL(site + path)), `ERR_FAILED (-2) loading '${path}'`);
  }
  const endless = failure(page.loadURL(`${site}/endless`));
  // Once the document has arrived, stopping the load gives `ERR_ABORTED`.
  await once(page, 'did-navigate');
  const states = once(page, 'did-stop-loading').then(() => page.isLoading());
  page.stop();
  assert.equal(await endless, "ERR_ABORTED (-3) loading '/endless'");
  assert.equal(await states, false);
  assert.equal(await page.executeJavaScript('1'), 1);
  const [first, second] = [page.loadURL(`${site}/held`), page.loadURL(`${site}/x`)];
  assert.equal(await failure(first), "ERR_ABORTED (-3) loading '/x'");
  await second;
  page.close();
});

test("a frame that starts to load after its document is gone doesn't keep the page loading", async () => {
  const page: WebContents = new WebContentsView().webContents;
  const stopped = once(page, 'did-stop-loading');
  await page.loadURL(site);
  await stopped;
  const { sessions } = ShellContents.pageOf(page as unknown as ShellContents);
  sessions.page?.receive({ method: 'Page.frameStartedLoading', params: { frameId: 'gone' } });
  // Queued behind the message above, so the check runs after that has been handled.
  await new Promise<void>((resolve) => sessions.order.run(resolve));
  assert.equal(page.isLoading(), false);
  page.close();
});
