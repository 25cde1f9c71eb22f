/*
 * Drives `loadSession` with a hand-made host, link and window, whose first load fails with a
 * change of network. `loads` records each address, and the count in `tokens` shows whether the
 * retry minted a new token or reused the old one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserWindow } from 'electron';
import type { HostEntry, UpLink } from '../hostEntry.ts';
import { SshWindows } from './sshWindows.ts';

test("a host's page whose load a change of network has interrupted loads again with a new token", async (t) => {
  t.mock.method(console, 'warn', () => {});
  let tokens = 0;
  const connection = { mintUiBootstrapToken: async () => `token-${++tokens}` };
  const link = { state: 'up', connection, session: { url: 'https://127.0.0.1:1/' } };
  const loads: string[] = [];
  const webContents = {
    navigationHistory: { clear() {} },
    // The retry only goes ahead if the window still has the address that failed.
    getURL: () => loads.at(-1) ?? '',
    isCrashed: () => false,
    isDestroyed: () => false,
    once() {},
    off() {},
    mainFrame: { executeJavaScript: async () => 0 },
    async loadURL(url: string) {
      loads.push(url);
      if (loads.length === 1) throw { code: 'ERR_NETWORK_CHANGED' };
    },
  };
  const window = { webContents, isDestroyed: () => false } as unknown as BrowserWindow;
  // Must hold the same `link` object that is passed below: `loadSession` gives up once they
  // differ.
  const host = { label: 'box', link } as unknown as HostEntry;
  const windows = new SshWindows({} as ConstructorParameters<typeof SshWindows>[0]);
  // Also waits for the pause and the second load, since the retry is part of the returned promise.
  await windows.loadSession(host, link as unknown as UpLink, window);
  assert.deepEqual(
    loads.filter((url) => url !== 'about:blank'),
    ['https://127.0.0.1:1/#t=token-1', 'https://127.0.0.1:1/#t=token-2'],
  );
});
