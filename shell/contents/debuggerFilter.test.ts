/*
 * Starts the shell with a page from a local server, attaches the application's debugger and checks
 * which protocol events and commands get through. The tests share one page and one growing list of
 * messages, so their order matters: the first leaves the debugger attached, the second uses that
 * session and then detaches, and the third attaches anew.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { BrowserWindow, ipcMain, type WebContents } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { openBoxes } from '../testing/index.ts';

// biome-ignore lint/suspicious/noExplicitAny: the protocol's events, as Electron types them
type Message = [method: string, params: any, sessionId: string];

let shell: Awaited<ReturnType<typeof startShell>>;
let page: WebContents;
let port: number;
const messages: Message[] = [];
/**
 * Only the path / embeds a frame, so the nesting ends after one level. The port is read on each
 * request, when the setup has already stored it.
 */
const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  const frame =
    request.url === '/' ? `<iframe src="http://frame.test:${port}/frame"></iframe>` : '';
  response.end(`<title>Page</title>${frame}<script>console.log(location.pathname)</script>`);
});
const send = (method: string, params?: object, sessionId?: string) =>
  page.debugger.sendCommand(method, params, sessionId);
const heard = (name: string) => messages.filter(([method]) => method === name);

before(async () => {
  shell = await startShell();
  // The preload script logs, runs code through webFrame and offers a synchronous question, so that
  // several kinds of the shell's own activity are there to be hidden.
  const preload = join(shell.userData, 'preload.js');
  writeFileSync(
    preload,
    `const { contextBridge, ipcRenderer, webFrame } = require('electron');
     console.log('preload');
     webFrame.executeJavaScript('early = true');
     contextBridge.exposeInMainWorld('ask', () => ipcRenderer.sendSync('ask'));`,
  );
  // The page stays blocked in sendSync until returnValue is set.
  ipcMain.on('ask', (event) => {
    event.returnValue = 'answer';
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
  page = new BrowserWindow({ webPreferences: { preload } }).webContents;
  page.debugger.on('message', (_event, method, params, sessionId) => {
    messages.push([method, params, sessionId]);
  });
});
after(async () => {
  // Connections kept alive would otherwise hold the server open after close.
  server.close().closeAllConnections();
  await shell.stop();
});

test("the application's debugger sees the page and its frames, but not the shell's scripts", async () => {
  page.debugger.attach('1.3');
  // The domains are enabled before the page loads, so that events from the very start of the load
  // are recorded.
  for (const domain of ['Page', 'Runtime', 'Debugger', 'Network']) void send(`${domain}.enable`);
  // With flatten, messages of child targets arrive on this same connection and are told apart by
  // their session id.
  void send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  await page.loadURL(`http://top.test:${port}/`);
  // The call isn't awaited yet: the handler that denies the window is set in the same turn, and
  // null is what open returns for a refused window.
  const refused = page.executeJavaScript(`open('about:blank')`);
  page.setWindowOpenHandler(() => ({ action: 'deny' }));
  assert.equal(await refused, null);
  assert.equal(await page.executeJavaScript('ask()'), 'answer');
  await page.executeJavaScriptInIsolatedWorld(7, [{ code: 'kept = 1' }]);
  await send('Runtime.evaluate', { expression: '1' });

  const [attached] = heard('Target.attachedToTarget');
  const child = attached?.[1].sessionId;
  // The child's session id directs the command to the frame, hence /frame and not /.
  const { result } = await send('Runtime.evaluate', { expression: 'location.pathname' }, child);
  assert.equal(result.value, '/frame');

  // The whole message is searched as JSON, so names, URLs and stack traces are all covered.
  const own = messages.filter((message) => /shell-|preload|world-/.test(JSON.stringify(message)));
  assert.deepEqual(own, []);
  for (const name of ['Debugger.paused', 'Debugger.resumed', 'Page.javascriptDialogOpening']) {
    assert.deepEqual(heard(name), []);
  }
  // The preload script's own log must be missing here. Runtime was enabled for the main session
  // only, so the frame's log isn't expected either.
  assert.deepEqual(
    heard('Runtime.consoleAPICalled').map(([, { args }]) => args[0].value),
    ['/'],
  );
});

test("the application's debugger answers a page's dialogs and file choosers while it is attached, else the user", async () => {
  const opening = new Promise((resolve) => {
    page.debugger.on('message', (_event, method, { message }) => {
      if (method === 'Page.javascriptDialogOpening') resolve(message);
    });
  });
  // Awaiting this here would hang, as confirm blocks the page until the dialog is answered below.
  const confirmed = page.executeJavaScript(`confirm('Really?')`);
  assert.equal(await opening, 'Really?');
  await send('Page.handleJavaScriptDialog', { accept: true });
  assert.equal(await confirmed, true);
  page.emit('-cancel-dialogs');

  const paused = page.executeJavaScript('debugger; 8');
  // Messages of the first test are still in the list, but it asserted that there was no pause, so
  // a pause found here is a new one.
  await until('the stop', () => heard('Debugger.paused').length > 0);
  await send('Debugger.resume');
  assert.equal(await paused, 8);

  page.debugger.detach();
  const answer = page.executeJavaScript(`confirm('And now?')`);
  const box = await until('a message box', () => openBoxes[0]);
  assert.equal(box.options.message, 'And now?');
  // Button 1 declines, so confirm returns false.
  box.answer(1);
  assert.equal(await answer, false);
  // Without a debugger the statement doesn't stop the script, so the result comes with no resume.
  assert.equal(await page.executeJavaScript('debugger; 9'), 9);
});

test("overrides of the application's debugger end when it detaches, and the shell's own return", async () => {
  page.setZoomFactor(1.5);
  const seen = () => page.executeJavaScript('[innerWidth, devicePixelRatio]');
  /** A new size takes effect a moment later. */
  const becomes = (wanted: unknown) =>
    until(`the size ${wanted}`, async () => isDeepStrictEqual(await seen(), wanted));
  // 800 / 1.5 is 533.33, so the page reports a width of 533.
  const width = Math.round(800 / 1.5);
  await becomes([width, 1.5]);
  page.debugger.attach();
  const metrics = { width: 333, height: 222, deviceScaleFactor: 3, mobile: false };
  await send('Emulation.setDeviceMetricsOverride', metrics);
  await becomes([333, 3]);
  await send('Emulation.clearDeviceMetricsOverride');
  await becomes([width, 1.5]);
  // The override is set a second time because it must also end by detaching, not just by the
  // command that clears it.
  await send('Emulation.setDeviceMetricsOverride', metrics);
  await becomes([333, 3]);
  page.debugger.detach();
  await becomes([width, 1.5]);
});
