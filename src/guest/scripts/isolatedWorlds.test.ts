/*
 * Runs scripts in real guest pages and checks which world they reach, how long they wait and how
 * they fail. The first test walks three nested frames, the second uses a page whose load never
 * ends, and the third crashes a page, loads it again and closes it. The tests share one shell, and
 * the first two also share a local HTTP server.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { WebContentsView } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { configureSessionFrameScript } from './frameScript.ts';
import {
  executeScriptInIsolatedWorldWhenReady,
  executeScriptWhenReady,
  runInFrame,
} from './isolatedWorlds.ts';

/** A page that embeds another site, whose page embeds a sandboxed one. None may run scripts of its own. */
const site = createServer(({ url, headers }, response) => {
  if (url === '/never') return;
  const port = headers.host?.split(':')[1];
  response.setHeader('content-type', 'text/html');
  response.setHeader('content-security-policy', "script-src 'none'");
  if (url === '/picture') return response.end('<img src="/never">');
  // The page at / embeds /b from another host on the same port, and /b embeds a sandboxed srcdoc
  // frame, where the nesting ends.
  const inner = url === '/' ? `src="http://b.test:${port}/b"` : 'sandbox srcdoc="<p>"';
  response.end(`<iframe ${inner}></iframe>`);
});

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
  await once(site.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  site.close();
  // `close` alone would leave the unanswered request for /never open.
  site.closeAllConnections();
  await stop();
});

test('scripts run in all frames of a guest, in isolated worlds that last as long as the document', async () => {
  const webPreferences = { partition: 'frames', nodeIntegrationInSubFrames: true };
  const guest = new WebContentsView({ webPreferences }).webContents;
  configureSessionFrameScript(guest.session);
  // A second call for the same session must add nothing, as the count below shows.
  configureSessionFrameScript(guest.session);
  assert.equal(guest.session.getPreloadScripts().length, 1);
  await guest.loadURL(`http://a.test:${(site.address() as AddressInfo).port}/`);

  const frames = guest.mainFrame.framesInSubtree;
  assert.equal(frames.length, 3);
  const run = (index: number, ...scripts: string[]) =>
    runInFrame(frames[index] as Electron.WebFrameMain, {
      worldId: 9_000,
      scripts: scripts.map((code) => ({ code })),
    });
  for (const index of frames.keys()) {
    // A frame in a process of its own may be ready only after its page has loaded.
    const mark = () => run(index, `globalThis.mark = ${index}`).catch(() => undefined);
    await until(`frame ${index}`, async () => (await mark()) === index);
    // Only the last script's value comes back, once its promise has resolved. An earlier run has
    // set `mark`, so finding it shows that the world outlives a run.
    const marked = await run(index, '0', 'Promise.resolve([mark, location.pathname])');
    assert.deepEqual(marked, [index, ['/', '/b', 'srcdoc'][index]]);
  }
  // The page has loaded by now, so this uses the engine's own call instead of `runInFrame`. Both
  // must reach the same world.
  const inMain = (world: number) =>
    executeScriptInIsolatedWorldWhenReady(guest, world, [{ code: 'globalThis.mark' }]);
  assert.equal(await inMain(9_000), 0, 'the main frame has one world of that number');
  assert.equal(await inMain(9_001), undefined);

  // The rejection is awaited from before the frame is removed, so that it never goes unhandled.
  const interrupted = assert.rejects(run(1, 'new Promise(() => {})'), {
    message: 'The frame went away before its script had run',
  });
  await run(0, 'document.querySelector("iframe").remove()');
  await interrupted;
  guest.close();
});

test('a picture that never loads delays scripts for ten seconds, and only once', async (t) => {
  const webPreferences = { partition: 'frames', nodeIntegrationInSubFrames: true };
  const guest = new WebContentsView({ webPreferences }).webContents;
  // The page still counts as loading when the scripts run, which sends the isolated one through
  // `runInFrame` and so through this preload script.
  configureSessionFrameScript(guest.session);
  const ready = once(guest, 'dom-ready');
  guest.loadURL(`http://a.test:${(site.address() as AddressInfo).port}/picture`).catch(() => {});
  await ready;
  // Must come before the scripts, as their wait has to take its timer from the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const run = () =>
    Promise.all([
      executeScriptInIsolatedWorldWhenReady(guest, 9_000, [{ code: 'location.pathname' }]),
      executeScriptWhenReady(guest, 'location.pathname'),
    ]);
  const first = run();
  t.mock.timers.tick(10_000);
  assert.deepEqual(await first, ['/picture', '/picture']);
  // No tick follows: a second wait would hang on the mocked clock, so an answer shows that the
  // document is remembered as slow.
  assert.deepEqual(await run(), ['/picture', '/picture']);
  t.mock.timers.reset();
  guest.close();
});

test('scripts of a page that crashes or closes are rejected', async () => {
  const guest = new WebContentsView().webContents;
  const load = async () => {
    await guest.loadURL('data:text/html,');
    // A script that still waits for the load's end would be rejected with another reason.
    await until('the end of the load', () => !guest.isLoadingMainFrame());
  };
  await load();
  // Never settles by itself, so that only the crash or the close can end it.
  const endless = () =>
    executeScriptInIsolatedWorldWhenReady(guest, 9_000, [{ code: 'new Promise(() => {})' }]);
  const gone = { message: 'Inspected target navigated or closed' };
  const crashed = assert.rejects(endless(), gone);
  guest.forcefullyCrashRenderer();
  await crashed;
  await load();
  const closed = assert.rejects(endless(), gone);
  guest.close();
  await closed;
});
