/*
 * Publishes two changes to fake windows, whose pages note in one shared list what they are sent,
 * in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BaseWindow, session } from 'electron';
import { mainStoreScope, publishToHubPages } from './publishToHubPages.ts';

test('each open page gets the changes meant for its window, even if another page fails', (t) => {
  t.mock.method(console, 'error', () => {});
  const sent: unknown[] = [];
  const page = (name: string, overrides = {}) => ({
    session: session.defaultSession,
    isDestroyed: () => false,
    send: (...message: unknown[]) => sent.push([name, ...message]),
    ...overrides,
  });
  // The pages that get nothing come first, so a loop that stopped at one of them would leave
  // `sent` empty. The publisher catches what `assert.fail` throws, so here it only stands for a
  // failing `send`.
  const pages = [
    undefined,
    page('gone', { isDestroyed: () => true }),
    page('broken', { send: () => assert.fail('no renderer') }),
    page('local'),
    page('remote', { session: 'another' }),
  ];
  const windows = pages.map((webContents) => ({ webContents, isDestroyed: () => false }));
  t.mock.method(BaseWindow, 'getAllWindows', () => windows);
  const publish = publishToHubPages(mainStoreScope);
  publish({ zoomLevel: null, keepComputerAwake: 'true' });
  publish({ zoomLevel: '1' });
  // Without `zoomLevel`, the second change is empty for the remote page and isn't sent: three
  // messages, not four.
  assert.deepEqual(sent, [
    ['local', 'storage:changed', { zoomLevel: null, keepComputerAwake: 'true' }],
    ['remote', 'storage:changed', { keepComputerAwake: 'true' }],
    ['local', 'storage:changed', { zoomLevel: '1' }],
  ]);
});
