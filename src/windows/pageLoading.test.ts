/*
 * Checks how Hub pages load, recover and navigate, in a running shell and against a local HTTP
 * server that the tests share. The server answers nearly every path with the same small page, and
 * breaks off certain script requests on purpose. Tests that open windows end with `closeAll`, as
 * windows left over would disturb later counts.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { BaseWindow, type WebContents, WebContentsView } from 'electron';
import { opened } from '../../shell/testing/index.ts';
import { checkNoPageIsLeft, startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { setActiveLanguageServerAuth } from '../languageServer/endpoint.ts';
import { createWindow } from './hubWindow.ts';
import { loadHubWindowUrl } from './pageLoading.ts';
import { makeReloadable } from './pageRecovery.ts';
import { getHubWebContents, hubWindowRecord } from './registry.ts';

/**
 * Loads of `/with-scripts` so far, by which the server knows whether to break off `/script`.
 */
let visits = 0;
const server = createServer(({ url }, response) => {
  if (url === '/blocked-script') return void response.destroy();
  if (url === '/script') {
    // The script is lost on the first visit only. On the second it sets the title, by which the
    // test sees that the page is complete.
    if (visits === 1) response.destroy();
    else response.end('document.title = "complete"');
    return;
  }
  const hasScript = url === '/with-scripts';
  if (hasScript) visits++;
  // The first script has another host name, hence another origin than the page, and its request
  // never gets an answer.
  const script = hasScript
    ? `<script src="${address.replace('127.0.0.1', 'elsewhere.test')}blocked-script"></script>
      <script src=/script></script>`
    : '';
  response
    .writeHead(200, { 'content-type': 'text/html' })
    .end(`<a href=/linked>a link</a>${script}`);
});
let address: string;
let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system pick a free port, so the address is known only after this.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
});
after(async () => {
  // Connections that pages keep open would otherwise delay the end of the server.
  server.closeAllConnections();
  server.close();
  await stop();
});

async function closeAll(): Promise<void> {
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  await checkNoPageIsLeft();
}

/** Opens a window on a local server whose first loads are broken off. */
function openUnlucky(t: TestContext, failures: number) {
  t.mock.method(console, 'log', () => {});
  t.mock.method(console, 'error', () => {});
  // Same port as in the window's address below. It is global state, so it is reset after the test.
  setActiveLanguageServerAuth({ port: 1234 });
  t.after(() => setActiveLanguageServerAuth({ port: 0 }));
  const window = createWindow('https://127.0.0.1:1234/');
  const contents = getHubWebContents(window) as WebContents;
  // Replaces the real load, so nothing has to listen on port 1234.
  const { mock } = t.mock.method(contents, 'loadURL', async () => {
    const error = Object.assign(new Error(), { code: 'ERR_NETWORK_CHANGED', errno: -21 });
    // A call is counted only once it has ended: with 2 failures, the calls that see counts 0 and 1
    // throw, and the third, which sees 2, succeeds.
    if (mock.callCount() < failures) throw error;
  });
  return { window, loads: mock };
}

/** Waits for the server's page. `navigate` may load a blank page before it. */
async function untilLoaded(page: WebContents): Promise<void> {
  do await once(page, 'did-finish-load');
  while (page.getURL() !== address);
}

test('a load that a change of network has broken off is repeated', async (t) => {
  const { window, loads } = openUnlucky(t, 2);
  await until('the load to settle', () => !hubWindowRecord(window)?.isBootstrapping);
  assert.equal(loads.callCount(), 3);
  await closeAll();
});

test('a closed window repeats no load', async (t) => {
  const { window, loads } = openUnlucky(t, 99);
  await until('the first load', () => loads.callCount() === 1);
  window.destroy();
  // Time in which a repeated load would show up.
  await pause(400);
  assert.equal(loads.callCount(), 1);
  await closeAll();
});

test('a reload before the sign-in, or after the server has moved, loads the page with a new token', async () => {
  const page = new WebContentsView().webContents;
  const loaded: string[] = [];
  let isOutdated = false;
  // The second argument collects the addresses that are loaded anew instead of reloaded, and the
  // third says whether the server has moved.
  const reload = makeReloadable(
    page,
    (url) => loaded.push(url),
    () => isOutdated,
  );
  // Reloads from within the page, as opposed to a call of `reload`. The listener comes first, or
  // the event could be missed.
  const reloadItself = async () => {
    const navigates = once(page, 'will-navigate');
    await page.executeJavaScript('location.reload()');
    await navigates;
  };
  const unsigned = `${address}#line=1&t=token`;
  await page.loadURL(unsigned);
  reload(false);
  await reloadItself();
  await until('both loads', () => loaded.length > 1);
  // One entry comes from `reload`, one from the page's own reload. `splice` also empties the list
  // for the next step.
  assert.deepEqual(loaded.splice(0), [unsigned, unsigned]);

  // Drops the token from the address without a load, as after a sign-in.
  await page.executeJavaScript('history.replaceState(null, "", "/signed/in")');
  const finished = once(page, 'did-finish-load');
  reload(true);
  await finished;
  const finishedAgain = once(page, 'did-finish-load');
  await reloadItself();
  // Both reloads after the sign-in were ordinary ones that loaded no new address.
  assert.deepEqual(loaded, []);
  await finishedAgain;

  isOutdated = true;
  reload(false);
  await reloadItself();
  await until('both loads', () => loaded.length > 1);
  assert.deepEqual(loaded, [`${address}signed/in`, `${address}signed/in`]);
  page.close();
  await checkNoPageIsLeft();
});

test('a page reloads for a lost script of its own, but not for one that a firewall blocks', async () => {
  const window = createWindow(`${address}with-scripts`);
  const page = getHubWebContents(window) as WebContents;
  await until('the script', () => page.getTitle() === 'complete');
  // The title changes while the page still loads, but a lost script causes a reload only at the
  // end of the load.
  await until('the end of the load', () => !page.isLoading());
  await pause(300);
  // One load that lost the script and one reload. A reload for the blocked script would have made
  // it more.
  assert.equal(visits, 2);
  await closeAll();
});

test('a page that hangs gives way to a reload and to the next load, a busy one may finish', {
  timeout: 60_000,
}, async (t) => {
  t.mock.method(console, 'error', () => {});
  const replacements = [
    (window: BaseWindow) => hubWindowRecord(window)?.reload?.(false),
    (window: BaseWindow) => void loadHubWindowUrl(window, address),
  ];
  // Gives four cases: each way to replace the page, once with work that ends after 5 seconds and
  // once with work of 1e9 ms, over 11 days, which counts as a hang.
  const cases = replacements.flatMap((replace) => [
    { replace, busyMs: 5_000, isEnded: false },
    { replace, busyMs: 1e9, isEnded: true },
  ]);
  // Run side by side, so that the waits don't add up against the time limit.
  await Promise.all(
    cases.map(async ({ replace, busyMs, isEnded }) => {
      const window = createWindow(address);
      const page = getHubWebContents(window) as WebContents;
      await once(page, 'did-finish-load');
      let hasEnded = false;
      page.once('render-process-gone', () => {
        hasEnded = true;
      });
      const work = `console.log('busy'); for (const end = Date.now() + ${busyMs}; Date.now() < end; );`;
      const isBusy = once(page, 'console-message');
      // The timer lets this call return before the loop blocks the page. The console message then
      // shows that the work has begun.
      await page.executeJavaScript(`void setTimeout(() => { ${work} })`);
      await isBusy;
      replace(window);
      await untilLoaded(page);
      assert.match(await page.executeJavaScript('document.body.innerText'), /a link/);
      // Only the process of the hanging page may be ended; the busy one finishes its work and then
      // gives way.
      assert.equal(hasEnded, isEnded);
    }),
  );
  await closeAll();
});

test("embedded frames of a Hub page can't start programs of this computer", async () => {
  const window = createWindow(address);
  const page = getHubWebContents(window) as WebContents;
  await once(page, 'did-finish-load');
  const frame = `<iframe src="${address}"></iframe>`;
  await page.executeJavaScript(
    `new Promise((loaded) => {
      document.body.innerHTML = '${frame}';
      document.querySelector('iframe').onload = () => loaded();
    })`,
  );
  for (const [url, mayGo] of [
    ['ms-msdt:/id', false],
    ['mailto:a@b.example', false],
    [`${address}frame`, true],
  ] as const) {
    const asked = once(page, 'will-frame-navigate');
    // Runs inside the frame, so that the frame itself starts the navigation.
    await page.executeJavaScript(`void frames[0].setTimeout("location = '${url}'")`);
    const [{ defaultPrevented }] = await asked;
    assert.equal(defaultPrevented, !mayGo, url);
  }
  // Both foreign schemes were stopped in the frame, but only the mail address was passed on to the
  // system. `splice` empties the shared record, which the next test expects to be empty.
  assert.deepEqual(
    opened.splice(0).map(({ target }) => target),
    ['mailto:a@b.example'],
  );
  await closeAll();
});

test("links to the Hub's own pages open a window, others the system's browser, and their number is limited", async () => {
  const window = createWindow(address);
  const page = getHubWebContents(window) as WebContents;
  await once(page, 'did-finish-load');
  await page.executeJavaScript('document.querySelector("a").target = "_blank"');
  // The link is on the page's own origin, so it opens a Hub window and nothing outside.
  await page.executeJavaScript('document.querySelector("a").click()');
  await until('a second window', () => BaseWindow.getAllWindows().length === 2);
  const second = BaseWindow.getAllWindows().find((each) => each !== window);
  await until('its page', () => getHubWebContents(second)?.getURL() === `${address}linked`);
  assert.deepEqual(opened, []);

  const long = `https://elsewhere.example/${'a'.repeat(20_000)}`;
  await page.executeJavaScript(`for (let i = 0; i < 30; i++) open('${long}')`);
  // Of 30 attempts some get through, but no more than 10. The long address must arrive uncut.
  assert.ok(opened.length > 0 && opened.length <= 10);
  assert.ok(opened.every(({ target }) => target === long));
  await closeAll();
});
