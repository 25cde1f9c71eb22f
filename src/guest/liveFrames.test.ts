import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { liveFramesOf } from './liveFrames.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('a page that comes back after a crash can be asked for its frames at any moment', async () => {
  const page = new WebContentsView().webContents;
  await page.loadURL('data:text/html,<iframe srcdoc="<p>"></iframe>');
  assert.equal(liveFramesOf(page).length, 2);
  const crashed = once(page, 'render-process-gone');
  page.forcefullyCrashRenderer();
  await crashed;
  assert.deepEqual(liveFramesOf(page), []);
  const loaded = once(page, 'did-finish-load');
  page.reload();
  const look = setInterval(() => liveFramesOf(page));
  await loaded;
  clearInterval(look);
  assert.equal(liveFramesOf(page).length, 2);
  page.close();
});
