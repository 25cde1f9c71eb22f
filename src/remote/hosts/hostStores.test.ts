/*
 * Drives one `HostStores` through the store that it gives a fake SSH page, with a plain object as
 * the main store and a temporary folder for the host's file. The steps build on each other:
 * refused updates must leave no file behind, later ones create it, and at the end a folder takes
 * its place to make saving fail. The page makes 12 storage calls in all, which stays within the
 * burst of 20.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { BrowserWindow, WebContents } from 'electron';
import type { Changes, Items } from '../../store/storageManager.ts';
import { registerRemoteWindow } from '../../windows/backends.ts';
import type { PageStore } from '../../windows/ipc/storageHandlers.ts';
import { HostStores } from './hostStores.ts';

let lastId = 0;
/**
 * Registers a fake window as an SSH window, since `forSender` finds the host through that
 * registration. Ids start at 1, so 0 stays free for a page that was never registered.
 */
function hostPage(hostId: string): WebContents {
  const webContents = { id: ++lastId, session: {}, isDestroyed: () => false, once() {} };
  registerRemoteWindow({ webContents, once() {} } as unknown as BrowserWindow, {
    kind: 'ssh',
    hostId,
    label: 'box',
  });
  return webContents as unknown as WebContents;
}

test("an invalid update of a host's page changes neither its own store nor the main one", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'host-stores-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const main: Items = { runInBackground: 'false', secret: 'local' };
  const mainStore = {
    getItems: async () => main,
    updateItems: async (changes: Changes) => void Object.assign(main, changes),
  };
  const stores = new HostStores({ folder, mainStore });
  const page = hostPage('0123456789ab');
  const store = stores.forSender(page) as PageStore;
  const file = join(folder, 'app_storage.ssh-0123456789ab.json');
  // 300 KiB, above the limit of 256 KiB for one entry.
  const large = 'x'.repeat(300 * 1024);

  // In the second case each entry fits, but the sum doesn't: five make 1,000,005 bytes with their
  // keys, and the sixth exceeds 1,048,576. The deletions in the last case count as 0 bytes, so
  // only the limit of 10,000 changes stops them.
  const refused: [changes: unknown, message: string][] = [
    [{ keepComputerAwake: 'true', large }, 'Storage is full'],
    [
      Object.fromEntries([1, 2, 3, 4, 5, 6].map((key) => [key, large.slice(0, 2e5)])),
      'Storage is full',
    ],
    [{ keepComputerAwake: 'true', own: 7 }, 'Invalid storage value'],
    ['text', 'Invalid storage value'],
    [
      Object.fromEntries(Array.from({ length: 1e5 }, (_, key) => [key, null])),
      'Too many storage changes',
    ],
  ];
  for (const [changes, message] of refused) {
    await assert.rejects(store.updateItems(changes), { message });
  }
  // Neither entry is an error: a value other than 'true', 'false' or null, and a shared setting
  // that pages may not change, are dropped silently. Both parts are then empty, so no store is
  // called.
  await store.updateItems({ keepComputerAwake: 'yes', autoCheckForUpdates: 'false' });
  assert.deepEqual([main.keepComputerAwake, existsSync(file)], [undefined, false]);

  await store.updateItems({ own: 'a', runInBackground: 'true' });
  // `secret` of the main store must not appear here.
  assert.deepEqual({ ...(await store.getItems()) }, { own: 'a', runInBackground: 'true' });
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { own: 'a' });

  // The application waits for `saved` when it quits.
  for (const own of ['b', 'c', 'd']) void store.updateItems({ own });
  // The three calls above aren't awaited, but each reaches the host's store before its first
  // `await`, so `saved` covers them.
  await stores.saved();
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { own: 'd' });

  // If one store fails, the other still saves its part. The error shows the page no path.
  t.mock.method(console, 'error', () => {});
  // A folder at the file's path makes the host's own save fail, while the main store still works.
  rmSync(file);
  mkdirSync(file);
  await assert.rejects(store.updateItems({ own: 'b', runInBackground: 'false' }), {
    message: "Couldn't save",
  });
  assert.equal(main.runInBackground, 'false');
  // The id is checked inside the async `getItems`, so a bad one rejects the promise and
  // `forSender` itself doesn't throw.
  const stranger = stores.forSender(hostPage('../main'))?.getItems();
  await assert.rejects(stranger as Promise<Items>, { message: /^Invalid SSH host id: / });
  assert.equal(stores.forSender({ id: 0, isDestroyed: () => false } as WebContents), undefined);
});
