/*
 * Follows one zoom level through a fake page, a fake store and the zoom functions. The store's
 * writes wait for a promise that the test resolves, which holds a save open while the page loads
 * again. After that the same page and store serve to test the limits and the number of writes.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { BaseWindow, WebContents } from 'electron';
import type { StorageManager } from '../store/storageManager.ts';
import { setMainStore } from './mainStore.ts';
import { applyHubWindowZoom, keepHubZoom } from './zoom.ts';

test('a page that finishes loading keeps a zoom level that is still being saved, and levels are limited', async () => {
  let level = 0;
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    getZoomLevel: () => level,
    setZoomLevel(to: number) {
      level = to;
    },
  });
  const window = { isDestroyed: () => false, webContents: page } as unknown as BaseWindow;
  const disk = Promise.withResolvers<void>();
  const stored = { zoomLevel: '-1' };
  let writes = 0;
  // `stored` changes only once `disk` is resolved, so until then a reader still gets the old
  // level.
  const updateItems = (changes: typeof stored) => {
    writes++;
    return disk.promise.then(() => void Object.assign(stored, changes));
  };
  setMainStore({ getItemsSync: () => stored, updateItems } as unknown as StorageManager);
  keepHubZoom(page as unknown as WebContents);

  page.emit('did-finish-load');
  assert.equal(level, -1);
  const zoomed = applyHubWindowZoom(window, 'in');
  // The store still says '-1' here, so a load that trusted it alone would undo the zoom to -0.5.
  page.emit('did-finish-load');
  assert.equal(level, -0.5);
  disk.resolve();
  await zoomed;
  assert.equal(stored.zoomLevel, '-0.5');
  page.emit('did-finish-load');
  assert.equal(level, -0.5);

  // As when the user holds the key for some seconds.
  for (let i = 0; i < 60; i++) await applyHubWindowZoom(window, 'out');
  const smallest = level;
  assert.ok(smallest > -8);
  writes = 0;
  // The calls overlap, and at most two writes may serve all 1000. The stored level must still
  // equal the page's final one.
  await Promise.all(Array.from({ length: 1000 }, () => applyHubWindowZoom(window, 'in')));
  assert.equal(stored.zoomLevel, String(level));
  assert.ok(level > 8 && level < 9 && writes <= 2);
});
