/*
 * Tests how a page's process lives and dies: its id and memory, crashes during a load, a wait or a
 * close, and what a debugger session notices of them. The tests make their own pages in one shared
 * shell. They start to listen for `render-process-gone` before they cause a crash, because `once`
 * misses events of the past. Loads that a crash may break have their rejection caught, so that it
 * doesn't fail the run.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { app, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { WebContents as ShellContents } from '../testing/index.ts';

let userData: string;
let stop: () => Promise<void>;
before(async () => {
  ({ userData, stop } = await startShell());
});
after(() => stop());

test("a page's process id and memory are known, and the next load after a crash has a new process", async () => {
  const preload = join(userData, 'preload.js');
  writeFileSync(preload, `require('electron').webFrame.executeJavaScript('early = true')`);
  const webPreferences = { partition: 'measured', preload };
  const page = new WebContentsView({ webPreferences }).webContents;
  const load = async () => {
    await page.loadURL('data:text/html,<p>text');
    // The id may not be known yet when the load ends, so this waits for it.
    return until('the id of the process', () => page.getOSProcessId());
  };
  // Call it before the crash, as it adds its listener at once and then waits. At the event the
  // page must already count as crashed and have 0 for an id.
  const gone = async () => {
    const [, { reason }] = await once(page, 'render-process-gone');
    assert.deepEqual([page.isCrashed(), page.getOSProcessId()], [true, 0]);
    return reason;
  };
  const pid = await load();
  const metrics = app.getAppMetrics().find((metric) => metric.pid === pid);
  assert.equal(metrics?.type, 'Tab');
  assert.ok((metrics?.memory.workingSetSize ?? 0) > 1_000);

  const killed = gone();
  process.kill(pid, 'SIGKILL');
  assert.equal(await killed, 'killed');
  assert.notEqual(await load(), pid);
  assert.equal(page.isCrashed(), false);

  const crashed = gone();
  page.forcefullyCrashRenderer();
  assert.equal(await crashed, 'crashed');
  page.reload();
  await once(page, 'did-finish-load');
  // `early` is set by the preload script, so that has run again in the new process.
  assert.equal(await page.executeJavaScript('early'), true);
  page.close();
});

test('a command to a page that closes before it has opened is rejected', async () => {
  const page = new WebContentsView().webContents;
  page.debugger.attach();
  // No `await` comes between these commands and `close`, so they are still waiting when the page
  // closes.
  const asked = [
    page.capturePage(),
    page.loadURL('data:text/html,text'),
    page.debugger.sendCommand('Page.enable'),
  ];
  page.close();
  const answers = await Promise.allSettled(asked);
  assert.ok(answers.every(({ status }) => status === 'rejected'));
  const { targetId } = ShellContents.pageOf(page as unknown as ShellContents);
  assert.equal(targetId, undefined, 'else a page of Chromium stays open');
});

test('a page that crashes at any moment of its first load can load the next address', async () => {
  const pages = Array.from({ length: 12 }, () => new WebContentsView().webContents);
  const loaded = pages.map(async (page, index) => {
    const first = page.loadURL('data:text/html,first').catch(() => {});
    // The delays run from 0 to 55 ms in steps of 5, so that the crashes hit different stages of
    // the load.
    await setTimeout(5 * index);
    const gone = once(page, 'render-process-gone');
    page.forcefullyCrashRenderer();
    // Waits for the first load to settle too, so that the second starts after it.
    await Promise.all([gone, first]);
    await page.loadURL('data:text/html,second');
    return page.executeJavaScript('document.body.textContent');
  });
  assert.deepEqual(await Promise.all(loaded), Array(12).fill('second'));
  for (const page of pages) page.close();
});

test('a page can crash while it waits for a server', async () => {
  // Accepts connections but never answers, so the navigation is still pending at the crash.
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const page = new WebContentsView().webContents;
  await page.loadURL('data:text/html,text');
  page.loadURL(`http://127.0.0.1:${port}`).catch(() => {});
  const [connection] = await once(silent, 'connection');
  const gone = once(page, 'render-process-gone');
  page.forcefullyCrashRenderer();
  await gone;
  page.close();
  connection.destroy();
  silent.close();
});

test('a page that is closed while it crashes stays closed', async () => {
  const page: WebContents = new WebContentsView().webContents;
  await page.loadURL('data:text/html,text');
  const destroyed = once(page, 'destroyed');
  // This reload competes with `close`, and `destroyed` must still come.
  page.on('render-process-gone', () => page.reload());
  page.forcefullyCrashRenderer();
  page.close();
  await destroyed;
});

test('a page can navigate while its first, blank document loads', async () => {
  const preload = join(userData, 'synchronous.js');
  // `sendSync` blocks the page in its preload script, which lengthens the time in which the second
  // load can interrupt the blank document.
  writeFileSync(
    preload,
    `const { ipcRenderer, webFrame } = require('electron');
    ipcRenderer.sendSync('nobody');
    webFrame.executeJavaScript('early = true');`,
  );
  const loaded = Array.from({ length: 12 }, async (_, index) => {
    const page = new WebContentsView({ webPreferences: { preload } }).webContents;
    page.loadURL('about:blank').catch(() => {});
    await setTimeout(5 * index);
    await page.loadURL('data:text/html,text');
    const early = await page.executeJavaScript('early');
    page.close();
    return early;
  });
  assert.deepEqual(await Promise.all(loaded), Array(12).fill(true));
});

test('a crashed page keeps its debugger session, and has no frames until it loads again', async () => {
  const page: WebContents = new WebContentsView().webContents;
  await page.loadURL('data:text/html,<p>text');
  const { debugger: connection, mainFrame } = page;
  connection.attach();
  const news: string[] = [];
  connection.on('detach', () => news.push('detached'));
  page.once('render-process-gone', () => news.push('gone'));
  // The promise never resolves, so the command is still unanswered at the crash.
  const asked = connection
    .sendCommand('Runtime.evaluate', { expression: 'new Promise(() => {})', awaitPromise: true })
    .catch(() => news.push('failed'));
  const gone = once(page, 'render-process-gone');
  page.forcefullyCrashRenderer();
  // This short wait lets the crash get going before the loop below blocks this process for 300 ms,
  // so that the news piles up unread.
  await setTimeout(1);
  // A busy process reads of the new debugger session and of the crash at once.
  for (const end = performance.now() + 300; performance.now() < end; );
  await gone;
  // On a slow machine the session opens only now, and must not wait until the page is back.
  await connection.sendCommand('Page.getNavigationHistory');
  assert.throws(() => mainFrame.url, /disposed/);
  assert.ok(mainFrame.isDestroyed());
  page.reload();
  await Promise.all([once(page, 'did-finish-load'), asked]);
  assert.deepEqual(news, ['gone', 'failed']);
  // The same frame object serves again after the reload, though it threw while the page was
  // crashed.
  assert.equal(page.mainFrame, mainFrame);
  assert.equal(mainFrame.url, page.getURL());
  page.close();
  // The session detaches only with the end of the page.
  await once(page, 'destroyed');
  assert.deepEqual(news, ['gone', 'failed', 'detached']);
});

test('a script fails that a debugger sends to a page which had crashed before', async () => {
  const page: WebContents = new WebContentsView().webContents;
  await page.loadURL('data:text/html,<p>text');
  const gone = once(page, 'render-process-gone');
  page.forcefullyCrashRenderer();
  await gone;
  const { debugger: connection } = page;
  connection.attach();
  // This gets an answer although the page has crashed, so the session is open before the script is
  // sent.
  await connection.sendCommand('Target.getTargetInfo');
  const asked = connection.sendCommand('Runtime.evaluate', { expression: '1' });
  // The check is set up before the reload, so that the rejection has a handler when it comes.
  const failed = assert.rejects(asked, /The page crashed/);
  page.reload();
  await failed;
  page.close();
});
