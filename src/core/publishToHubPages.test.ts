/*
 * Checks which changes `publishToHubPages` sends to which window under the main store's scope.
 * Fake windows stand in for real ones, and their pages add each message to `sent`, together with
 * the page's name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BaseWindow, WebContents } from 'electron';
import { mainStoreScope } from './mainStoreScope.ts';
import { publishToHubPages } from './publishToHubPages.ts';

test('each open page gets the changes meant for its window, even if another page fails', (t) => {
  t.mock.method(console, 'error', () => {});
  const sent: unknown[] = [];
  const page = (name: string, destroyed = false) => ({
    isDestroyed: () => destroyed,
    send: (...message: unknown[]) => sent.push([name, ...message]),
  });
  // The page that throws comes before the two that must be reached: a loop that ended at the first
  // error would leave `sent` empty.
  const fakes = [
    { page: null },
    { page: page('gone', true) },
    { page: { ...page('broken'), send: () => assert.fail('no renderer') } },
    { page: page('local') },
    { page: page('remote'), webContents: { isDestroyed: () => false, session: 'another' } },
  ].map((window) => ({ ...window, isDestroyed: () => false }));
  const publish = publishToHubPages(
    {
      getHubWindows: () => fakes as unknown as BaseWindow[],
      getHubWebContents: (window) => (window as unknown as { page: WebContents | null }).page,
    },
    mainStoreScope,
  );
  publish({ zoomLevel: null, keepComputerAwake: 'true' });
  // The scope leaves `remote` nothing of this change, so it must get no message, not even an empty
  // one.
  publish({ zoomLevel: '1' });
  assert.deepEqual(sent, [
    ['local', 'storage:changed', { zoomLevel: null, keepComputerAwake: 'true' }],
    ['remote', 'storage:changed', { keepComputerAwake: 'true' }],
    ['local', 'storage:changed', { zoomLevel: '1' }],
  ]);
});
