import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { BaseWindow, BrowserWindow, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import {
  isLocalAppWindow,
  isRemoteContents,
  registerRemoteWindow,
  remoteBackendOf,
} from './backends.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('an SSH window, and all pages of its session, count as remote', async () => {
  const info = { kind: 'ssh', hostId: '0123456789ab', label: 'build server' } as const;
  const webPreferences = { partition: 'persist:ssh-0123456789ab' };
  const local = new BrowserWindow();
  const remote = new BrowserWindow({ webPreferences });
  registerRemoteWindow(remote, info);
  const contents = remote.webContents;
  assert.equal(remoteBackendOf(contents), info);
  assert.deepEqual([isRemoteContents(contents), isLocalAppWindow(remote)], [true, false]);
  const { webContents: further } = new WebContentsView({ webPreferences });
  assert.deepEqual([isRemoteContents(further), remoteBackendOf(further)], [true, undefined]);
  assert.deepEqual([isRemoteContents(local.webContents), isLocalAppWindow(local)], [false, true]);
  assert.ok(isLocalAppWindow(new BaseWindow()), 'a window without a page of its own');

  further.close();
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  assert.deepEqual([isRemoteContents(contents), remoteBackendOf(contents)], [true, undefined]);
  assert.deepEqual([isLocalAppWindow(remote), isLocalAppWindow(local)], [false, false]);
});
