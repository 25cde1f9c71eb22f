/*
 * Checks in a running shell that the loading overlay covers its window, follows its size and goes
 * away together with its own page. The tests count child views and web contents, so each has to
 * leave none behind for the next.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { BrowserWindow, webContents } from 'electron';
import { checkNoPageIsLeft, startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { attachLoadingOverlay } from './loadingOverlay.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

const limited = { timeout: 60_000 };

function openWindow() {
  const window = new BrowserWindow({ width: 900, height: 600 });
  attachLoadingOverlay(window, '#FAFAFA', '#131313');
  const { children } = window.contentView;
  // The overlay was added last, so it is the last child, and `views` counts it.
  return { window, overlay: children.at(-1), page: window.webContents, views: children.length };
}

test(
  'the loading animation covers the window until the first successful load',
  limited,
  async () => {
    const { window, overlay, page, views } = openWindow();
    // Chromium's error page also emits "did-finish-load".
    const finished = once(page, 'did-finish-load');
    // Nothing is expected to listen on port 1, so the load fails.
    await assert.rejects(page.loadURL('http://127.0.0.1:1/'));
    await finished;
    await page.loadURL('about:blank');
    // Neither the error page nor the blank page counts as loaded, so the overlay is still there.
    assert.equal(window.contentView.children.length, views);
    window.setBounds({ width: 1000, height: 700 });
    await once(window, 'resize');
    assert.deepEqual(overlay?.getBounds(), { x: 0, y: 0, width: 1000, height: 700 });

    await page.loadURL('data:text/html,ready');
    assert.equal(window.contentView.children.length, views - 1);
    // The overlay's own page must be closed, too.
    await until('its end', () => webContents.getAllWebContents().length === 1);
    // The overlay is gone by now, so neither another load nor the end of the window may touch it
    // again.
    await page.loadURL('data:text/html,again');
    window.destroy();
    await checkNoPageIsLeft();
  },
);

test('a window that closes during its load leaves no page behind', async () => {
  const { window } = openWindow();
  window.destroy();
  await checkNoPageIsLeft();
});
