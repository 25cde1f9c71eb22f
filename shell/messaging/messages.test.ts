/*
 * Runs real pages in the shell and checks how their preload script exchanges messages, answers,
 * files and ports with the application. `before` starts the shell, a local server and one window,
 * which many tests drive through `inPage`. They share its document and the global `ipcMain`, so
 * order matters: the `echo` handler registered by the second test serves later ones, and changes
 * to the page last until a test reloads it. Tests that block, close or navigate a page open
 * windows of their own.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { BrowserWindow, ipcMain, MessageChannelMain } from 'electron';
import { startShell } from '../../test/shell.ts';

/** Gives the page access to everything that a preload script can do. */
const PRELOAD = `
const { contextBridge, ipcRenderer, webFrame, webUtils } = require('electron');
webFrame.executeJavaScript('window.early = true');
contextBridge.exposeInMainWorld('api', {
  argument: process.argv.at(-1),
  invoke: (...message) => ipcRenderer.invoke(...message),
  sendSync: (...message) => ipcRenderer.sendSync(...message),
  on(channel, callback) {
    const listener = (event, ...args) => callback(...args);
    ipcRenderer.on(channel, listener);
    return () => ipcRenderer.removeListener(channel, listener);
  },
  run: (code) => void webFrame.executeJavaScript(code),
  pathOf: (file) => webUtils.getPathForFile(file),
  nested: {
    twice: (callback) => callback(2) * 2,
    async fail() { throw new RangeError('Too far') },
  },
});`;

/**
 * The first script records what exists when it runs, so a late preload script would show up as
 * 'undefined'. The inner frame gets no preload script, and its window serves as the baseline for
 * the global names.
 */
const PAGE = `<!doctype html><script>first = [typeof api, window.early]</script>
<input type="file"><iframe srcdoc="<p>frame</p>"></iframe>`;

let shell: Awaited<ReturnType<typeof startShell>>;
let window: BrowserWindow;
/**
 * Every address gets the same page, so a test can load `?first` and `?second` as different
 * documents.
 */
const server = createServer((_request, response) => {
  response.setHeader('Content-Type', 'text/html');
  // Preload scripts must work under the strictest policy that allows the page's own scripts.
  response.setHeader('Content-Security-Policy', "default-src 'none'; script-src 'unsafe-inline'");
  response.end(PAGE);
});

const inPage = (code: string): Promise<unknown> => window.webContents.executeJavaScript(code);

before(async () => {
  // The shell comes first, because its `userData` folder holds the preload scripts that the tests
  // write.
  shell = await startShell();
  const preload = join(shell.userData, 'preload.js');
  writeFileSync(preload, PRELOAD);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  window = new BrowserWindow({ webPreferences: { preload, additionalArguments: ['--extra'] } });
  await window.loadURL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
});

after(async () => {
  server.close().closeAllConnections();
  await shell.stop();
});

test("a preload script runs before the page's first script, and shows the page only its API", async () => {
  assert.deepEqual(await inPage('first'), ['object', true]);
  assert.equal(await inPage('api.argument'), '--extra');
  assert.equal(await inPage('Object.isFrozen(api.nested)'), true);
  const names = 'Object.getOwnPropertyNames(window)';
  const bare = 'Object.getOwnPropertyNames(frames[0])';
  // Index keys come first, then names in the order of their creation: '0' is the inner frame,
  // `early` is set before the bridge exposes `api`, and the page's script adds `first` last.
  assert.deepEqual(
    await inPage(`{ const plain = new Set(${bare}); ${names}.filter((name) => !plain.has(name)) }`),
    ['0', 'early', 'api', 'first'],
  );
});

test('messages that a handler sends arrive before its reply', async () => {
  // A failed assertion in here rejects the page's `invoke`, and so fails the test that called it.
  ipcMain.handle('echo', (event, ...args) => {
    assert.equal(event.sender, window.webContents);
    assert.equal(event.senderFrame, window.webContents.mainFrame);
    event.sender.send('push', 'first');
    return args;
  });
  // The listener is removed before the second call, whose push must not be counted. Thus `seen`
  // holds one 'first', the reply has both arguments despite the leading `undefined`, and the
  // copied map still gives 2 for 1.
  const seen = await inPage(`(async () => {
    const seen = [];
    const stop = api.on('push', (text) => seen.push(text));
    const reply = await api.invoke('echo', undefined, new Map([[1, 2]]));
    stop();
    await api.invoke('echo');
    return [...seen, reply.length, reply[1].get(1)];
  })()`);
  assert.deepEqual(seen, ['first', 2, 2]);
});

test('a reply may be longer than one command to Chromium', async () => {
  const length = 101 * 2 ** 20;
  // 101 Mi characters take 13 parts of at most 8 Mi (101 / 8 = 12.6). The page returns only the
  // length, so the text needn't travel back.
  ipcMain.handle('long', () => 'a'.repeat(length));
  assert.equal(await inPage(`api.invoke('long').then((text) => text.length)`), length);
});

test("a page's call fails with the handler's error, or because there is no handler", async () => {
  ipcMain.handle('fail', () => {
    throw new TypeError('Not so');
  });
  const failures: [string, string][] = [
    [`api.invoke('fail')`, "Error: Error invoking remote method 'fail': TypeError: Not so"],
    [
      `api.invoke('none')`,
      "Error: Error invoking remote method 'none': Error: No handler registered for 'none'",
    ],
    [`api.invoke('echo', window)`, 'TypeError: An object could not be cloned.'],
    [`api.nested.fail()`, 'RangeError: Too far'],
  ];
  for (const [call, text] of failures) {
    // The async wrapper turns an error thrown at once into a rejection, so `catch` sees both
    // kinds.
    assert.equal(await inPage(`(async () => ${call})().catch(String)`), text);
  }
});

test('a synchronous call blocks the page, and other messages wait until it has ended', async () => {
  ipcMain.on('ask', (event, question) => {
    event.sender.send('push', 'meanwhile');
    // Answers only after `emit` has returned. The question stays open because the channel has a
    // listener; without one it would end at once with `undefined`.
    setImmediate(() => {
      event.returnValue = { question, answer: 42n };
    });
  });
  const order = await inPage(`(async () => {
    const order = [];
    const pushed = new Promise((resolve) => api.on('push', resolve)).then((text) => order.push(text));
    const { question, answer } = api.sendSync('ask', 'What?');
    order.push(question, String(answer));
    await pushed;
    return order;
  })()`);
  assert.deepEqual(order, ['What?', '42', 'meanwhile']);
});

test('a synchronous call ends as soon as it is answered', async () => {
  ipcMain.on('late', async (event) => {
    await setTimeout(20);
    event.returnValue = true;
  });
  // Once Chromium has optimised the loop in which the page waits, it must still notice the answer.
  const longest = `Math.max(...Array.from({ length: 10 }, () => {
    const start = performance.now();
    api.sendSync('late');
    return performance.now() - start;
  }))`;
  const times: number[] = [];
  for (let i = 0; i < 3; i++) times.push((await inPage(longest)) as number);
  // Takes the middle of three sorted times, each the longest of ten calls. With 30, 40 and 1500 it
  // is 40, so one slow round doesn't fail the test, but two do.
  const [, median = 0] = times.toSorted((a, b) => a - b);
  assert.ok(median < 1000, `${times} ms`);
});

test('a page can call functions of its preload script, and pass files to it', async () => {
  // The preload script calls the page's function with 2, gets 3, and doubles it to 6.
  assert.equal(await inPage('api.nested.twice((value) => value + 1)'), 6);
  assert.equal(await inPage(`api.pathOf(new File(['text'], 'memory.txt'))`), '');
});

test('the context bridge works when the page has replaced built-in functions', async () => {
  const call = `api.invoke('echo', [1, 2]).then((reply) => reply[0][1])`;
  // With an inherited `get`, an ordinary property descriptor that has a `value` makes
  // `Object.defineProperty` throw.
  const poison = `Array.prototype[Symbol.iterator] = null;
    Object.prototype.get = () => 1;
    Function.prototype.call = Function.prototype.apply = null;`;
  assert.equal(await inPage(`${poison} ${call}`), 2);
});

test("a page's own debugger statement doesn't pause it", async () => {
  // The debugger is enabled for messaging, so the statement does pause the page; `#paused` finds a
  // function other than `STOP` and resumes it.
  assert.equal(await inPage('debugger; 7'), 7);
});

test("a message port is closed if the page it is sent to doesn't listen", async () => {
  const { port1, port2 } = new MessageChannelMain();
  const closed = new Promise<void>((resolve) => port1.once('close', () => resolve()));
  const deaf = new BrowserWindow();
  await deaf.loadURL('about:blank');
  deaf.webContents.postMessage('port', null, [port2]);
  await closed;
  deaf.destroy();
});

test('a page can be closed while its code runs', async () => {
  const busy = new BrowserWindow({
    webPreferences: { preload: join(shell.userData, 'preload.js') },
  });
  await busy.loadURL('about:blank');
  // `api.run` discards its promise, so this call can return although the loop never ends.
  await busy.webContents.executeJavaScript(`api.run('for (;;);')`);
  busy.destroy();
  // Gives a rejection caused by the closing a turn to surface within this test.
  await new Promise(setImmediate);
});

test("a reply to an old document doesn't reach the new one", async () => {
  const late = Promise.withResolvers<void>();
  const frames: unknown[] = [];
  // The listener for 'late' from an earlier test doesn't interfere, as handlers are kept apart
  // from listeners.
  ipcMain.handle('late', async (event) => {
    frames.push(event.senderFrame);
    await late.promise;
    frames.push(event.senderFrame);
    return 'too late';
  });
  await inPage(`void api.invoke('late')`);
  const loaded = new Promise<void>((resolve) =>
    window.webContents.once('did-finish-load', () => resolve()),
  );
  window.webContents.reload();
  await loaded;
  // The first call of the new document has the same number as that of the old one.
  const reply = inPage(`api.invoke('echo', 'new')`);
  // The old handler finishes only while the new call is pending. If its reply got through, the
  // equal number would settle that call with 'too late'.
  late.resolve();
  assert.deepEqual(await reply, ['new']);
  assert.deepEqual(frames, [window.webContents.mainFrame, null]);
});

test('a page can navigate while its preload script waits for a synchronous answer', async () => {
  const preload = join(shell.userData, 'waiting.js');
  writeFileSync(preload, `require('electron').ipcRenderer.sendSync('where to')`);
  const { webContents: page } = new BrowserWindow({ webPreferences: { preload } });
  const [url] = window.webContents.getURL().split('?');
  const asked = () => once(ipcMain, 'where to') as Promise<[Electron.IpcMainEvent]>;
  const first = asked();
  // The second load interrupts this one, so its failure is expected.
  page.loadURL(`${url}?first`).catch(() => {});
  const [waiting] = await first;
  // Listens only now that the first question has arrived, so it catches the one from the second
  // document.
  const second = asked().then(([event]) => {
    event.returnValue = '';
  });
  const loaded = page.loadURL(`${url}?second`);
  // Leaves the navigation time to begin while the old document is still blocked.
  await setTimeout(100);
  waiting.returnValue = '';
  await Promise.all([loaded, second]);
  assert.equal(page.getURL(), `${url}?second`);
  page.close();
});

test('a page gets all messages of other processes while frames run preload scripts and ask the application', async (t) => {
  // The talker sends 1 to 100 within about 300 ms from another site. Each tenth message adds a
  // frame to the top page, ten in all, whose preload script blocks with a question while more
  // messages arrive.
  const pages: Record<string, string> = {
    '/talker': `<script>
      for (let i = 1; i <= 100; i++) setTimeout(() => parent.postMessage(i, '*'), 3 * i);
    </script>`,
    '/top': `<body><script>
      const add = (src) => document.body.append(Object.assign(document.createElement('iframe'), { src }));
      let count = 0;
      const heard = new Promise((resolve) => {
        onmessage = ({ data }) => {
          count += 1;
          if (data % 10 === 0) add('/inner');
          if (data === 100) setTimeout(() => resolve(count), 100);
        };
      });
      add(location.href.replace('a.test', 'b.test').replace('top', 'talker'));
    </script>`,
  };
  // '/inner' has no entry, so its frames are empty pages that only run the preload script.
  const site = createServer(({ url = '' }, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(pages[url]);
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const preload = join(shell.userData, 'frames.js');
  const code = `const { ipcRenderer, webFrame } = require('electron');
    webFrame.executeJavaScript('window.known = true');
    ipcRenderer.sendSync('a quick question');`;
  writeFileSync(preload, code);
  ipcMain.on('a quick question', (event) => {
    event.returnValue = 'an answer';
  });
  const framed = new BrowserWindow({
    webPreferences: { preload, nodeIntegrationInSubFrames: true },
  });
  t.after(() => {
    framed.destroy();
    site.close().closeAllConnections();
  });
  await framed.loadURL(`http://a.test:${(site.address() as AddressInfo).port}/top`);
  assert.equal(await framed.webContents.executeJavaScript('heard'), 100);
});
