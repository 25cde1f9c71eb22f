/*
 * Calls the handlers that `registerIpcHandlers` installs as pages of an SSH host would, and checks
 * what they get back and what they can cause. The setup runs once on loading: it ties a window and
 * its page to the host, then registers the handlers with a host store and a main store that can be
 * told apart. Effects are noted in `done`, which the last test compares and empties step by step.
 * `refreshFailure` is read at each refresh, so a test can change the outcome midway.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BrowserWindow, ipcMain, session, type WebContents } from 'electron';
import { type IpcReceiver, shownNotifications } from '../../../shell/testing/index.ts';
import type { StorageManager } from '../../store/storageManager.ts';
import { registerRemoteWindow } from '../backends.ts';
import { setMainStore } from '../mainStore.ts';
import { registerWindowWebContents } from '../registry.ts';
import { type IpcHandlerDeps, registerIpcHandlers } from './registerIpcHandlers.ts';

const done: unknown[] = [];
/**
 * Keeps only the first argument, so a `send` is noted with its channel but without its payload.
 */
const note = (name: string) => (value: unknown) => void done.push([name, value]);

/**
 * Both pages use the same partition and so count as the host's, but only the first is registered
 * with a window.
 */
function page(id: number) {
  const contents = {
    id,
    mainFrame: {},
    session: session.fromPartition('persist:ssh-0123456789ab'),
    getType: () => 'window',
    isDestroyed: () => false,
    // Just below the highest zoom, so one step in has to stop at the limit.
    getZoomLevel: () => 8.5,
    setZoomLevel: note('zoom'),
    send: note('send'),
    once() {},
  };
  return contents as unknown as WebContents;
}

const sshPage = page(1);
/** Another page in the host's browsing session, which isn't the page of any window. */
const furtherPage = page(2);
const window = {
  webContents: sshPage,
  isDestroyed: () => false,
  isMinimized: () => false,
  // Without focus, `mic:open-system-preferences` rejects and `window:show-context-menu` answers
  // null.
  isFocused: () => false,
  show() {},
  focus: note('focus'),
  once() {},
} as unknown as BrowserWindow;
registerRemoteWindow(window, { kind: 'ssh', hostId: '0123456789ab', label: 'server' });
registerWindowWebContents(window, sshPage);

const hostStore = { getItems: async () => ({ own: 'item' }), updateItems: async () => {} };
/**
 * The secret shows up in an answer if a page of the host is ever served from this store.
 */
const mainStore = { updateItems: note('main store'), getItemsSync: () => ({ secret: 'local' }) };
let refreshFailure: string | undefined;
setMainStore(mainStore as unknown as StorageManager);
registerIpcHandlers({
  storage: mainStore as unknown as StorageManager,
  updater: {} as IpcHandlerDeps['updater'],
  takeDeepLink: () => 'hub://link',
  appLogPath: () => '',
  ideInstallPath: () => '',
  remote: () => ({
    hostQuestionBusy: () => true,
    resolveStorage: (sender) => (sender === sshPage ? hostStore : undefined),
    sidecarRoutesFor: (sender) =>
      sender === sshPage ? { refresh: async () => refreshFailure } : undefined,
    openRemoteUrl: (_sender, url) => (url === 'https://docs.example/' ? 'opened' : 'blocked'),
  }),
});

async function call(sender: WebContents, channel: string, ...args: unknown[]): Promise<unknown> {
  const handler = (ipcMain as unknown as IpcReceiver).handlerOf(channel);
  assert.ok(handler, channel);
  // The frame has to be the very object in `mainFrame`, as the microphone handlers compare the two
  // by identity.
  return handler({ sender, senderFrame: sender.mainFrame }, ...args);
}

test("an SSH host's page gets an error, its host's data or nothing", async () => {
  const cases: [channel: string, args: unknown[], answer: unknown][] = [
    ['updater:get-state', [], /^updater:get-state is not available in SSH windows$/],
    ['mic:request-access', [], /^mic:request-access is not available in SSH windows$/],
    ['mic:open-system-preferences', [], /is only available while the window is focused$/],
    ['wcv:set-theme-color', ['#000000'], /^Unauthorized WCV IPC caller: SSH window$/],
    ['storage:get-items', [], { own: 'item' }],
    ['deep-link:get-stored', [], null],
    ['window:show-context-menu', [[{ id: 'a' }]], null],
  ];
  for (const [channel, args, expected] of cases) {
    const answer = call(sshPage, channel, ...args);
    // `call` is async, so an error thrown by a guard and one thrown by a handler both arrive as
    // rejections.
    if (expected instanceof RegExp) await assert.rejects(answer, { message: expected });
    else assert.deepEqual(await answer, expected, channel);
  }
  const request = { sender: sshPage, senderFrame: sshPage.mainFrame, returnValue: undefined };
  ipcMain.emit('storage:get-items-sync', request);
  // A synchronous message can't reject, so its refusal is null rather than the main store's items.
  assert.equal(request.returnValue, null);
});

test('another page of the host can read neither store', async () => {
  // These channels let SSH pages past the guard, so it is the handlers that refuse a page without
  // a store or backend of its own.
  const cases: [channel: string, refusal: RegExp][] = [
    ['storage:get-items', /^Storage is not available in this SSH window$/],
    ['mic:get-access-status', /^mic:get-access-status is not available in SSH windows$/],
    ['extensions:send-authorities', /is not available in this SSH window$/],
  ];
  for (const [channel, message] of cases) {
    await assert.rejects(call(furtherPage, channel), { message });
  }
});

test("zoom, notifications, links and log lines of an SSH host's page are limited", async (t) => {
  const logged = ['warn', 'error'].map((level) =>
    t.mock.method(console, level as 'warn', () => {}),
  );
  // Drops whatever was noted before, which would spoil the first comparison.
  done.length = 0;
  await call(sshPage, 'window:zoom-in');
  // Electron scales a page by 1.2 to the power of its level, so this level, about 8.83, is a zoom
  // of 500%. The start of 8.5 is about 471%.
  const level = Math.log(5) / Math.log(1.2);
  assert.deepEqual(done.splice(0), [
    ['zoom', level],
    ['main store', { zoomLevel: String(level) }],
  ]);

  // The payload has to be truthy, or a click would focus the window without sending anything to
  // the page.
  await call(sshPage, 'notification:send', { title: 'Done', payload: 7 });
  assert.equal(shownNotifications[0]?.title, 'server: Done');
  shownNotifications[0]?.emit('click', {});
  assert.deepEqual(done.splice(0), [
    ['focus', undefined],
    ['send', 'notification:clicked'],
  ]);

  // Twice the 65,536 bytes that a payload may have, so the whole notification is dropped and the
  // count stays at one.
  await call(sshPage, 'notification:send', { payload: 'x'.repeat(2 ** 17) });
  assert.equal(shownNotifications.length, 1);

  await call(sshPage, 'shell:open-external', 'https://docs.example/');
  // The addresses that the page passes are ignored: for an SSH page, the call only refreshes the
  // list of its own host. Neither this call nor the opened link logs anything.
  await call(sshPage, 'extensions:send-authorities', { any: 'http://127.0.0.1:1' });
  refreshFailure = 'no answer';
  await call(sshPage, 'shell:open-external', 'http://127.0.0.1/');
  await call(sshPage, 'extensions:send-authorities');
  const lines = () => logged.flatMap(({ mock }) => mock.calls.flatMap((entry) => entry.arguments));
  assert.deepEqual(lines(), [
    '[SSH] Not opening a link from server: blocked.',
    '[SSH] server: listing its sidecars failed: no answer',
  ]);
  for (let i = 0; i < 100; i++) await call(sshPage, 'shell:open-external', 'mailto:a');
  // Both kinds of warning share one limit of 20 a minute, so the two lines above count towards it
  // and at most 18 of the 100 blocked links are logged.
  assert.ok(lines().length <= 20);
});
