/*
 * Loads pages with nested frames from a local HTTP server and checks what `WebFrameMain`, the
 * navigation events and IPC report about them. `before` starts the shell, the server and one
 * window whose preload script also runs in subframes. Several tests share that window through
 * `contents`, so each begins with its own `loadURL`, while others open separate pages.
 * `runInWorld` asks a frame's preload script to run code. Its answer also proves that the script
 * has got past its first messages, so many tests call it with '0' just to wait.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import {
  BrowserWindow,
  ipcMain,
  type WebContents,
  WebContentsView,
  type WebFrameMain,
} from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { WebContents as ShellContents, state } from '../testing/index.ts';

/** Runs in every frame: reports the frame, and runs code in an isolated world for the test. */
const PRELOAD = `
const { ipcRenderer, webFrame } = require('electron');
ipcRenderer.on('run', async (event, id, code) => {
  ipcRenderer.send('ran', id, await webFrame.executeJavaScriptInIsolatedWorld(7, [{ code }]));
});
ipcRenderer.send('hello', process.isMainFrame);
const answer = ipcRenderer.sendSync('ask');
if (answer !== location.href) ipcRenderer.send('wrong answer', [location.href, answer]);
`;

/**
 * The page's own script logs "early: true" only if preload code has set the global before it, and
 * "early: undefined" otherwise.
 */
const SCRIPT = '<script>console.log("early: " + globalThis.isEarly)</script>';

/** The documents by path. Their policies forbid everything, but don't apply to the application. */
const PAGES: Record<string, (port: number) => string> = {
  '/': (port) => `<title>Top</title><iframe src="http://middle.test:${port}/middle"></iframe>`,
  '/middle': (port) =>
    `<iframe sandbox="allow-scripts" src="http://middle.test:${port}/boxed"></iframe>
     <iframe sandbox="allow-scripts" srcdoc="<p>Own markup</p>"></iframe>`,
  '/boxed': (port) => `<iframe name="deep" src="http://deep.test:${port}/deep"></iframe>`,
  '/deep': () => '<p>Deep</p>',
  '/scripted': (port) =>
    `${SCRIPT}<iframe src="http://one.test:${port}/script"></iframe>
     <iframe src="http://two.test:${port}/script"></iframe>`,
  '/script': () => SCRIPT,
  '/twins': (port) =>
    `<iframe src="http://twin.test:${port}/deep"></iframe><iframe src="/deep"></iframe>`.repeat(3),
};

let shell: Awaited<ReturnType<typeof startShell>>;
let contents: WebContents;
/**
 * Known only once the server listens, so the functions in `PAGES` get it at each request.
 */
let port: number;
/**
 * Only the path selects the document. The host is ignored, so `/deep` is the same page on every
 * site.
 */
const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  // The two exceptions let the nested frames load and let the inline script of `SCRIPT` run.
  // Without 'unsafe-eval', pages may not evaluate strings themselves.
  response.setHeader(
    'Content-Security-Policy',
    "default-src 'none'; frame-src *; script-src 'unsafe-inline'",
  );
  // An unlisted path gets an empty body, as `end(undefined)` writes nothing.
  response.end(PAGES[request.url ?? '']?.(port));
});

before(async () => {
  shell = await startShell();
  const preload = join(shell.userData, 'preload.js');
  writeFileSync(preload, PRELOAD);
  // Port 0 makes the system choose a free port, which `address()` can tell only after the
  // 'listening' event.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
  // The address is read at once, but the answer is put off by a turn of the event loop, so that
  // questions from several frames can be open together. Each asking script is blocked in
  // `sendSync` until then.
  ipcMain.on('ask', (event) => {
    const { url } = event.senderFrame as WebFrameMain;
    setImmediate(() => {
      event.returnValue = url;
    });
  });
  // Without `nodeIntegrationInSubFrames`, the preload script would run in the main frame only, and
  // `runInWorld` would wait forever for any other frame.
  const window = new BrowserWindow({
    webPreferences: { preload, nodeIntegrationInSubFrames: true },
  });
  contents = window.webContents;
});

after(async () => {
  // `close` alone only refuses new connections, and the browser may keep idle ones open.
  server.close().closeAllConnections();
  await shell.stop();
});

/** Number of the last call of `runInWorld`, which runs code in an isolated world by the frame's preload script. */
let lastRun = 0;
async function runInWorld(frame: WebFrameMain, code: string): Promise<unknown> {
  lastRun += 1;
  const id = lastRun;
  // The promise's function runs synchronously, so the listener is in place before the message is
  // sent below.
  const ran = new Promise((resolve) => {
    const hear = (event: Electron.IpcMainEvent, about: number, result: unknown) => {
      // All runs share one channel, so answers to other calls are skipped by their number.
      if (about !== id) return;
      assert.equal(event.senderFrame, frame);
      ipcMain.off('ran', hear);
      resolve(result);
    };
    ipcMain.on('ran', hear);
  });
  frame.send('run', id, code);
  return ran;
}

test('the event of a navigation names the frame that has started it', async () => {
  const page: WebContents = new WebContentsView().webContents;
  const begun: [frame: string, by: string | undefined][] = [];
  page.on('will-frame-navigate', ({ url, initiator }) => {
    begun.push([new URL(url).pathname, initiator?.url]);
  });
  const url = `http://top.test:${port}/`;
  await page.loadURL(`${url}twins`);
  const [other] = page.mainFrame.frames;
  const by = `http://twin.test:${port}/deep`;
  // Listens before the script runs, as the navigation may be over before the call returns. The
  // call's `true` stands for a user gesture, which a frame of another site needs to navigate the
  // top page.
  const moved = once(page, 'did-navigate');
  // The frame may be gone before it has answered.
  await other?.executeJavaScript('void (top.location = "/script")', true).catch(() => {});
  await moved;
  // The six frames' first loads count as started by the page that contains them, and the last
  // navigation by the frame itself. The `loadURL` call adds no entry, since the application made
  // it.
  assert.deepEqual(begun, [...Array(6).fill(['/deep', `${url}twins`]), ['/script', by]]);
  page.close();
});

test('a frame loads though its page is still busy with earlier events', async () => {
  const page: WebContents = new WebContentsView().webContents;
  await page.loadURL('about:blank');
  const url = `http://deep.test:${port}/deep`;
  // The page's own timer adds the frame after 20 ms, when the hold of 200 ms below should already
  // have begun. `void` keeps the call from returning the timer's id.
  await page.executeJavaScript(`void setTimeout(() => {
    document.body.appendChild(document.createElement('iframe')).src = '${url}';
  }, 20)`);
  // The newest page is the last in the list, so this is the event order of the page made above.
  const { order } = [...(state.engine?.pages ?? [])].at(-1)!.sessions;
  await order.hold(setTimeout(200));
  await until("the frame's document", () => page.mainFrame.frames[0]?.url === url);
  page.close();
});

test('frames load though a debugger asks for them just as a document arrives', async () => {
  const params = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
  // Delays of 0 to 9 ms make the command meet the arriving document at different moments.
  for (let delay = 0; delay < 10; delay += 1) {
    const page: WebContents = new WebContentsView({
      webPreferences: { partition: 'asked' },
    }).webContents;
    page.debugger.attach();
    page.session.webRequest.onHeadersReceived(async ({ url }, answer) => {
      // Lets the response continue first. The command then follows while the document is on its
      // way.
      answer({});
      if (!url.endsWith('/middle')) return;
      await setTimeout(delay);
      await page.debugger.sendCommand('Target.setAutoAttach', params);
    });
    await page.loadURL(`http://top.test:${port}/`);
    // The five are the top page, `/middle`, `/boxed`, `/deep` and the `srcdoc` frame.
    assert.equal(page.mainFrame.framesInSubtree.length, 5);
    page.close();
  }
});

test('frames of other sites load, run scripts and get messages', async () => {
  const greetings: [string, boolean][] = [];
  ipcMain.on('hello', (event, isMainFrame) => {
    greetings.push([new URL((event.senderFrame as WebFrameMain).url).pathname, isMainFrame]);
  });
  await contents.loadURL(`http://top.test:${port}/`);
  // Asks first, because an event that has already passed would never end the wait.
  if (contents.isLoading()) await once(contents, 'did-stop-loading');
  const frames = contents.mainFrame.framesInSubtree;
  // Parents come before their children, so `/deep` precedes `srcdoc`. A sandbox without
  // `allow-same-origin` makes the origin opaque, and `/deep` inherits that from `/boxed` despite
  // its own host.
  assert.deepEqual(
    frames.map(({ url, origin, name }) => [new URL(url).pathname, origin, name]),
    [
      ['/', `http://top.test:${port}`, ''],
      ['/middle', `http://middle.test:${port}`, ''],
      ['/boxed', 'null', ''],
      ['/deep', 'null', 'deep'],
      ['srcdoc', 'null', ''],
    ],
  );
  const [top, middle] = frames;
  assert.notEqual(top?.processId, middle?.processId);
  // Sorted, as frames in different processes greet in no fixed order.
  assert.deepEqual(greetings.sort(), [
    ['/', true],
    ['/boxed', false],
    ['/deep', false],
    ['/middle', false],
    ['srcdoc', false],
  ]);
  // Leaves a different number in each frame's isolated world and checks that neither `require` is
  // visible there nor `kept` in the page's own world.
  for (const [index, frame] of frames.entries()) {
    assert.equal(
      await runInWorld(frame, `globalThis.kept = ${index}; typeof require`),
      'undefined',
    );
    assert.equal(await frame.executeJavaScript('typeof kept'), 'undefined');
  }
  // A second loop, after all the numbers are set: if frames shared a world, the earlier ones would
  // now show a later index.
  for (const [index, frame] of frames.entries()) {
    assert.deepEqual(await runInWorld(frame, '[kept, location.pathname]'), [
      index,
      new URL(frame.url).pathname,
    ]);
  }
});

test('a frame stays the same object when it navigates between sites', async () => {
  await contents.loadURL(`http://top.test:${port}/`);
  const [frame] = contents.mainFrame.frames;
  assert.ok(frame);
  // The steps cover a move to another site, into the parent's own site, back out, and the same
  // address twice in a row.
  const hosts = ['one', 'top', 'two', 'two', 'top', 'top', 'one', 'middle'];
  for (const host of hosts) {
    const url = `http://${host}.test:${port}/deep`;
    if (contents.isLoading()) await once(contents, 'did-stop-loading');
    const stopped = once(contents, 'did-stop-loading');
    await contents.executeJavaScript(
      `void (document.querySelector('iframe').src = ${JSON.stringify(url)})`,
    );
    await stopped;
    assert.equal(contents.isLoading(), false);
    assert.deepEqual(contents.mainFrame.frames, [frame]);
    // The empty list shows that the two children of `/middle` went with their document.
    assert.deepEqual([frame.url, frame.frames], [url, []]);
    assert.equal(await runInWorld(frame, 'location.href'), url);
  }
  await contents.executeJavaScript(`document.querySelector('iframe').remove()`);
  await runInWorld(contents.mainFrame, '0');
  assert.deepEqual([contents.mainFrame.frames, frame.isDestroyed()], [[], true]);
});

test('the application can stop a frame of another site from navigating the page', async () => {
  await contents.loadURL(`http://top.test:${port}/`);
  const asked: [string, boolean][] = [];
  const keep = (event: Electron.Event<Electron.WebContentsWillNavigateEventParams>) => {
    asked.push([new URL(event.url).pathname, event.isMainFrame]);
    event.preventDefault();
  };
  contents.on('will-navigate', keep);
  const [frame] = contents.mainFrame.frames;
  if (contents.isLoading()) await once(contents, 'did-stop-loading');
  for (let round = 1; round <= 10; round += 1) {
    // A refused navigation must still end the loading state, or this wait would never finish.
    const stopped = once(contents, 'did-stop-loading');
    await frame?.executeJavaScript(`void (top.location = 'http://top.test:${port}/deep')`, true);
    await stopped;
    // Exactly one event for each attempt: after round 3, the list holds three equal entries.
    assert.deepEqual(asked, Array(round).fill(['/deep', true]));
  }
  contents.off('will-navigate', keep);
  assert.equal(contents.getURL(), `http://top.test:${port}/`);
});

test('frames in several processes can wait for synchronous answers at once', async () => {
  const wrong: unknown[] = [];
  ipcMain.on('wrong answer', (_event, answer) => wrong.push(answer));
  for (let round = 0; round < 3; round += 1) {
    await contents.loadURL(`http://top.test:${port}/twins`);
    // A wrong answer is reported before the preload script can handle 'run', so after these calls
    // it would have been heard.
    for (const frame of contents.mainFrame.framesInSubtree) await runInWorld(frame, '0');
  }
  assert.deepEqual(wrong, []);
});

test("a frame whose process crashes stays in its page's tree until the next document", async () => {
  await contents.loadURL(`http://top.test:${port}/`);
  if (contents.isLoading()) await once(contents, 'did-stop-loading');
  const [frame] = contents.mainFrame.frames;
  const { sessions } = ShellContents.pageOf(contents as unknown as ShellContents);
  // The second session belongs to the process of the `/middle` frame. Crashing it leaves the
  // page's own process running.
  sessions.all[1]?.post('Page.crash');
  await until('the end of the frame', () => frame?.isDestroyed());
  assert.throws(() => frame?.url, /disposed/);
  // A lost frame is listed without its descendants, so two entries remain of the five.
  assert.deepEqual(contents.mainFrame.framesInSubtree, [contents.mainFrame, frame]);
  await contents.loadURL(`http://top.test:${port}/`);
  assert.equal(contents.mainFrame.frames.length, 1);
});

test("code of a preload script runs before each frame's own, and a reload meanwhile does no harm", async () => {
  const script = join(shell.userData, 'early.js');
  writeFileSync(
    script,
    `require('electron').webFrame.executeJavaScript('globalThis.isEarly = true')`,
  );
  const id = contents.session.registerPreloadScript({ type: 'frame', filePath: script });
  const told: string[] = [];
  const hear = ({ message }: { message: string }) => told.push(message);
  contents.on('console-message', hear);
  await contents.loadURL(`http://top.test:${port}/scripted`);
  for (const frame of contents.mainFrame.framesInSubtree) await runInWorld(frame, '0');
  // One message each from the page and its two frames.
  assert.deepEqual(told, ['early: true', 'early: true', 'early: true']);
  contents.off('console-message', hear);
  // Frames of the same sites share a renderer process, which the reloads keep busy for a long time.
  await contents.loadURL('about:blank');

  const webPreferences = { nodeIntegrationInSubFrames: true };
  const open = () => new WebContentsView({ webPreferences }).webContents;
  const pages = Array.from({ length: 5 }, open);
  // One after the other, as Chromium can lose a frame that is added while another frame of its process is paused.
  for (const page of pages) await page.loadURL(`http://top.test:${port}/scripted`);
  for (let round = 0; round < 24; round += 1) {
    // The reloads aren't awaited, so a round can interrupt the loads of the one before. The pauses
    // grow from 0 to 115 ms.
    for (const page of pages) page.reload();
    // Each round reloads the pages at another moment of their load.
    await setTimeout(round * 5);
  }
  // Each page must still be able to load a document and run code in it.
  for (const page of pages) {
    await page.loadURL(`http://top.test:${port}/deep`);
    assert.equal(await page.executeJavaScript('1'), 1);
    page.close();
  }
  contents.session.unregisterPreloadScript(id);
});

test('preload scripts that a session adds or removes count from the next document', async () => {
  const script = join(shell.userData, 'frameScript.js');
  writeFileSync(script, `require('electron').ipcRenderer.send('frame script', location.pathname)`);
  const heard: string[] = [];
  ipcMain.on('frame script', (_event, path) => heard.push(path));
  const id = contents.session.registerPreloadScript({ type: 'frame', filePath: script });
  await contents.loadURL(`http://top.test:${port}/middle`);
  contents.session.unregisterPreloadScript(id);
  await contents.loadURL(`http://top.test:${port}/`);
  for (const frame of contents.mainFrame.framesInSubtree) await runInWorld(frame, '0');
  // These are the four frames of the first load, each once. Had the removed script run again, '/'
  // and a second '/middle' would be listed too.
  assert.deepEqual(heard.sort(), ['/boxed', '/deep', '/middle', 'srcdoc']);
});
