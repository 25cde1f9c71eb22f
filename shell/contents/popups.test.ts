/*
 * Tests windows that a page opens by `window.open` or a link, from the question to the application
 * up to the window's end. One `opener` page serves all tests but one and is loaded anew before
 * each, with `requests` emptied first, but a handler set on it stays until a later test sets
 * another. A local server records each request with its referrer, and answers with a page that
 * reports to the tests through globals such as `seen` and `heard`. Tests listen for a new window
 * before they open it, since the event may come while the script is still running.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import {
  BrowserWindow,
  type DidCreateWindowDetails,
  type HandlerDetails,
  ipcMain,
  type WebContents,
  WebContentsView,
  webContents,
} from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';

let shell: Awaited<ReturnType<typeof startShell>>;
let preload: string;
let port: number;
let opener: WebContents;
let requests: string[];
/**
 * The icon is a data URL so that the browser doesn't ask for one, which would add an entry to
 * `requests`. `seen` is set while the page is parsed, and so tells whether the preload script had
 * exposed `api` by then.
 */
const server = createServer((request, response) => {
  requests.push(`${request.url} ${request.headers.referer ?? ''}`);
  response.setHeader('Content-Type', 'text/html');
  response.end(`<title>${request.url}</title><link rel="icon" href="data:,">
<script>addEventListener('message', ({ data, source }) => { heard = data; source.postMessage('back', '*') })
seen = typeof api</script><a href="/linked" target="_blank">link</a>`);
});
/**
 * The hosts `one` and `two` share a port but are different origins, which decides how much of the
 * referrer is sent.
 */
const at = (path: string, host = 'one') => `http://${host}.test:${port}${path}`;

before(async () => {
  shell = await startShell();
  preload = join(shell.userData, 'preload.js');
  writeFileSync(
    preload,
    `require('electron').contextBridge.exposeInMainWorld('api', {});
     require('electron').webFrame.executeJavaScript('early = true');
     require('electron').ipcRenderer.send('preloaded', location.pathname)`,
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
  opener = new BrowserWindow().webContents;
});
after(async () => {
  // Connections that are kept alive would otherwise delay the server's end.
  server.close().closeAllConnections();
  await shell.stop();
});
beforeEach(async () => {
  requests = [];
  await opener.loadURL(at('/opener'));
});

/**
 * The second argument runs the code as if by a user's gesture, without which Chromium may block
 * popups.
 */
const run = (code: string, contents = opener) => contents.executeJavaScript(code, true);
/** Opens a popup, and waits until it has loaded. */
async function nextPopup(open: () => unknown): Promise<[BrowserWindow, DidCreateWindowDetails]> {
  const loaded = once(opener, 'did-create-window').then(async ([window, details]) => {
    await once(window.webContents, 'did-finish-load');
    return [window, details] as [BrowserWindow, DidCreateWindowDetails];
  });
  await open();
  return loaded;
}

test('window.open returns null if the application refuses the window, which sends no request', async () => {
  const asked: HandlerDetails[] = [];
  opener.setWindowOpenHandler((details) => {
    asked.push(details);
    return { action: 'deny' };
  });
  assert.equal(await run(`open('/refused', 'name', 'width=300, noopener') === null`), true);
  await run(`document.querySelector('a').click()`);
  await until('both questions', () => asked.length >= 2);
  const referrer = { url: at('/opener'), policy: 'strict-origin-when-cross-origin' };
  const [script, link] = asked;
  const details = { frameName: 'name', features: 'width=300, noopener', disposition: 'new-window' };
  assert.deepEqual(script, { url: at('/refused'), ...details, referrer });
  assert.deepEqual([link?.url, link?.disposition], [at('/linked'), 'foreground-tab']);
  assert.equal(await run('1 + 1'), 2);
  // The entry ends in a space as the first load has no referrer. A request of a refused window
  // would add `/refused` or `/linked`.
  assert.deepEqual(requests, ['/opener ']);

  const loaded = new Promise<void>((resolve) => {
    opener.on('did-frame-finish-load', (_event, isMainFrame) => isMainFrame || resolve());
  });
  const embedded = `Object.assign(document.createElement('iframe'), { src: '${at('/frame', 'two')}' })`;
  await run(`void document.body.append(${embedded})`);
  await loaded;
  const [frame] = opener.mainFrame.frames;
  // The iframe of `two` opens an address of `one`, so only its origin is passed on, without the
  // path `/frame`, and `noreferrer` withholds even that.
  for (const features of ['', 'noreferrer']) {
    await frame?.executeJavaScript(`open('${at('/window')}', '', '${features}')`, true);
  }
  assert.deepEqual(
    asked.slice(2).map((each) => each.referrer.url),
    [at('/', 'two'), ''],
  );
});

test("a popup's address may be longer than the text of a dialog", async () => {
  const asked: string[] = [];
  opener.setWindowOpenHandler(({ url }) => {
    asked.push(url);
    return { action: 'deny' };
  });
  // Makes 4 × 5000 + 1 = 20,001 characters.
  const path = `/${'long'.repeat(5000)}`;
  assert.equal(await run(`open('${path}')`), null);
  assert.deepEqual(asked, [at(path)]);
});

test('the application is asked about a new window that shows a document of its opener', async () => {
  opener.setWindowOpenHandler(() => ({ action: 'allow' }));
  const asked = new Promise<string>((resolve) =>
    opener.once('did-create-window', (window) => {
      // The window is destroyed as soon as it is about to navigate, since only the address matters
      // here.
      window.webContents.once('will-frame-navigate', ({ url }) => {
        resolve(url);
        window.destroy();
      });
    }),
  );
  // The block keeps `url` out of the global scope, and its last expression is the result.
  const url = await run(`{ const url = URL.createObjectURL(new Blob(['made'])); open(url); url }`);
  assert.equal(await asked, url);
});

test('without a handler every window opens, and closes with its opener', async () => {
  // This needs a window of its own, because `opener` still has the handler of an earlier test.
  const { webContents: contents } = new BrowserWindow();
  await contents.loadURL(at('/opener'));
  const created = once(contents, 'did-create-window');
  assert.equal(await run(`typeof open('/popup')`, contents), 'object');
  const [window] = await created;
  const closed = once(window, 'closed');
  contents.close();
  await closed;
});

test('an allowed window and its opener can reach each other', async () => {
  // The features ask for a height of 200, but the override wins, so the bounds below have 250,
  // with `left=40` as x.
  opener.setWindowOpenHandler(() => ({
    action: 'allow',
    overrideBrowserWindowOptions: { webPreferences: { preload }, height: 250 },
  }));
  const preloaded: string[] = [];
  ipcMain.on('preloaded', (_event, path) => preloaded.push(path));
  const [window, details] = await nextPopup(() =>
    run(`void (popup = open('/popup', 'friend', 'width=300,height=200,left=40,resizable=no'))`),
  );
  const popup = window.webContents;
  const { x, width, height } = window.getBounds();
  assert.deepEqual([x, width, height], [40, 300, 250]);
  assert.deepEqual([details.url, details.frameName], [at('/popup'), 'friend']);
  assert.equal(preloaded.at(-1), '/popup');
  assert.equal(popup.session, opener.session);
  assert.equal(popup.opener, opener.mainFrame);
  assert.deepEqual(await run('[seen, name, opener.location.pathname, innerWidth]', popup), [
    'object',
    'friend',
    '/opener',
    300,
  ]);
  // The popup keeps `there` in `heard` and answers `back`. The opener then reads `heard` straight
  // from the popup, which works as both have one origin.
  assert.equal(
    await run(`new Promise((resolve) => { onmessage = ({ data }) => resolve(data + popup.heard);
      popup.postMessage('there', '*') })`),
    'backthere',
  );
  // The window exists already, so the application isn't asked again.
  opener.setWindowOpenHandler(() => ({ action: 'deny' }));
  // `mayOpen` finds `friend` among the named popups and returns before it gets to the handler.
  const moved = once(popup, 'did-finish-load');
  assert.equal(await run(`open('/moved', 'friend') === popup`), true);
  await moved;
  assert.equal(popup.getURL(), at('/moved'));
  const closed = once(window, 'closed');
  // The page may be gone before it can answer, so a rejection is ignored.
  await run('void close()', popup).catch(() => {});
  await closed;
  await until('the opener to hear of the end', () => run('popup.closed'));
});

test('a page can write into a blank window that it has opened', async () => {
  opener.setWindowOpenHandler(() => ({ action: 'allow' }));
  const created = once(opener, 'did-create-window');
  // The text is written at once into the blank document, and would be lost if another document
  // replaced that one later.
  await run(`void (popup = open()); popup.document.body.textContent = 'written'`);
  const [window] = await created;
  assert.equal(await run('document.body.textContent', window.webContents), 'written');
  window.close();
});

test('a link opens a page of its own, and the first page stays visible', async () => {
  opener.setWindowOpenHandler(() => ({ action: 'allow' }));
  const [window] = await nextPopup(() => run(`document.querySelector('a').click()`));
  assert.equal(window.webContents.getURL(), at('/linked'));
  assert.deepEqual(requests, ['/opener ', `/linked ${at('/opener')}`]);
  assert.deepEqual(await run('[document.visibilityState, typeof opener]', window.webContents), [
    'visible',
    'object',
  ]);
  assert.equal(await run('document.visibilityState'), 'visible');
  window.close();
});

test("the application can show a popup's contents in its own window", async () => {
  const loaded = new Promise<WebContents>((resolve) => {
    // With `createWindow` no `did-create-window` is emitted, so `nextPopup` can't serve here.
    opener.setWindowOpenHandler(() => ({
      action: 'allow',
      // Must return the contents it is given, or `Popups` throws. The address loads only after
      // this function has returned, so the listener can't be late.
      createWindow(options) {
        const { webContents: given } = options as unknown as { webContents: WebContents };
        given.once('did-finish-load', () => resolve(given));
        return new WebContentsView(options as Electron.WebContentsViewConstructorOptions)
          .webContents;
      },
    }));
  });
  await run(`void (popup = open('${at('/other', 'two')}'))`);
  const contents = await loaded;
  assert.equal(contents.getURL(), at('/other', 'two'));
  assert.ok(webContents.fromId(contents.id));
  const gone = once(contents, 'destroyed');
  contents.close();
  await gone;
  await until('the opener to hear of the end', () => run('popup.closed'));
});
