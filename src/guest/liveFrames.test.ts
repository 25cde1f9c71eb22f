/*
 * Checks that a guest page can be asked for its frames around a crash, when its main frame may be
 * gone. The first test crashes and reloads a real page; the second uses a stub to hold the short
 * moment before a new document exists.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { GuestFrameBridgeController } from './frames/guestFrameBridge.ts';
import { liveFramesOf } from './liveFrames.ts';
import { GuestWebMcpController } from './pageTools/guestWebMcpController.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('frames of a page can be listed at any moment while it reloads after a crash', async () => {
  const page = new WebContentsView().webContents;
  await page.loadURL('data:text/html,<iframe srcdoc="<p>"></iframe>');
  // The main frame and the `srcdoc` frame within it.
  assert.equal(liveFramesOf(page).length, 2);
  const crashed = once(page, 'render-process-gone');
  page.forcefullyCrashRenderer();
  await crashed;
  assert.deepEqual(liveFramesOf(page), []);
  const loaded = once(page, 'did-finish-load');
  page.reload();
  // Looks as often as the timer allows, to hit the moments between two documents. If a look
  // throws, nothing here catches it.
  const look = setInterval(() => liveFramesOf(page));
  await loaded;
  clearInterval(look);
  assert.equal(liveFramesOf(page).length, 2);
  page.close();
});

test('a page that has no document yet after a crash shows no frames and offers no tools', async () => {
  const throws = () => assert.fail('Render frame was disposed');
  // The page counts as alive while its main frame is destroyed. Reading the frame's address or
  // origin fails the test, so callers must check the frame first.
  const mainFrame = Object.defineProperties(
    { isDestroyed: () => true },
    { url: { get: throws }, origin: { get: throws } },
  );
  const page = {
    isDestroyed: () => false,
    isCrashed: () => false,
    getURL: () => 'http://localhost/',
    mainFrame,
  } as unknown as WebContents;
  assert.equal((await new GuestFrameBridgeController().listFrames(page)).mainFrameId, '');
  const pageTools = new GuestWebMcpController();
  pageTools.setEnabled(true);
  assert.partialDeepStrictEqual(await pageTools.listTools(page, 'http://localhost'), {
    errorCode: 'GUEST_UNAVAILABLE',
  });
});
