/*
 * Registers the tab handlers once on a shared registry and controller, then calls their channels
 * the way Hub pages do, with stubs for pages and windows. The pages stand for the owner of tab
 * `a`, another local page and a page in an SSH window. The tests cover refused callers and
 * arguments, the conversion of a slot's pixels, and agents' steps that are overtaken while their
 * tab returns. Since the registry is shared, the entry for `a` must keep its owner throughout.
 * Methods are mocked through the test context, which restores them when a test ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BrowserWindow, ipcMain, session, type WebContents } from 'electron';
import type { IpcReceiver } from '../../../shell/testing/index.ts';
import { registerRemoteWindow } from '../../windows/backends.ts';
import { registerWindowWebContents } from '../../windows/registry.ts';
import { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import { WcvZOrderController } from '../zOrderController.ts';
import { registerWcvIpcHandlers } from './registerWcvIpcHandlers.ts';

/** A Hub page in a window of its own. */
function hubPage(id: number, partition = 'persist:local') {
  const webContents = {
    id,
    mainFrame: {},
    session: session.fromPartition(partition),
    getType: () => 'window',
    // A factor other than 1 makes a skipped conversion show in the numbers, because `hubCssToDip`
    // hands back the slot itself at 1.
    getZoomFactor: () => 1.25,
    isDestroyed: () => false,
    once() {},
  } as unknown as WebContents;
  const listening = { on() {}, once() {} };
  const window = {
    webContents,
    isDestroyed: () => false,
    isFullScreen: () => false,
    ...listening,
  } as unknown as BrowserWindow;
  // `windowOf` relies on finding a window for the sender, so a page has to be registered before it
  // makes calls.
  registerWindowWebContents(window, webContents);
  return { page: webContents, window };
}

const owner = hubPage(1);
const other = hubPage(2);
const ssh = hubPage(3, 'persist:ssh-0123456789ab');
registerRemoteWindow(ssh.window, { kind: 'ssh', hostId: '0123456789ab', label: 'server' });

const registry = new WcvBrowserRegistry();
const controller = new WcvZOrderController(registry);
registerWcvIpcHandlers(registry, controller);
// The entry has just what the handlers under test read: `mayName` compares `hubSenderId` with the
// id of the sender.
registry.entries.set('a', {
  tabKey: 'a',
  hubSenderId: owner.page.id,
  parentWindow: owner.window,
} as unknown as WcvTabEntry);

/**
 * Being async, this turns an error that a handler throws synchronously into a rejection, so
 * `assert.rejects` works for plain handlers and async ones alike. The sender's main frame is
 * passed as the calling frame.
 */
async function call(sender: WebContents, channel: string, ...args: unknown[]): Promise<unknown> {
  const handler = (ipcMain as unknown as IpcReceiver).handlerOf(channel);
  assert.ok(handler, channel);
  return handler({ sender, senderFrame: sender.mainFrame }, ...args);
}

test('calls for tabs of other Hub pages, from SSH windows or from subframes are refused', async () => {
  const notOwned = 'WCV tab a is not owned by calling renderer';
  const remote = 'Unauthorized WCV IPC caller: SSH window';
  // Ownership is checked before the other arguments, so the empty search text still gives the
  // message about the owner. A key of 300 characters is over the limit of 256 and counts as
  // malformed, not as another page's tab.
  const cases: [sender: WebContents, channel: string, args: unknown[], message: string][] = [
    [other.page, 'wcv:show', ['a', null], notOwned],
    [other.page, 'wcv:find', ['a', ''], notOwned],
    [other.page, 'wcv:acquire', [{ tabKey: 'a' }], notOwned],
    [ssh.page, 'wcv:show', ['b', null], remote],
    [ssh.page, 'wcv:remote-control-command-ack', [null], remote],
    [owner.page, 'wcv:find', ['a'.repeat(300), 'text'], 'Invalid WCV find request'],
    [owner.page, 'wcv:stop-find', ['a', 'clear'], 'Invalid WCV stop-find request'],
    [owner.page, 'wcv:focus-hub', [7], 'Invalid WCV focus-hub request'],
    [owner.page, 'wcv:set-viewport-size', ['a', { width: 1 }], 'Invalid WCV viewport size'],
    [owner.page, 'wcv:show', ['a', 'slot'], 'Invalid WCV bounds'],
  ];
  for (const [sender, channel, args, message] of cases) {
    await assert.rejects(call(sender, channel, ...args), { message }, `${channel} ${args}`);
  }
  // The copy keeps the owner's id and session, but its main frame has a parent, and `call` passes
  // that frame on as the sender's.
  const subframe = { ...owner.page, mainFrame: { parent: {} } } as unknown as WebContents;
  await assert.rejects(call(subframe, 'wcv:hide', 'a'), { message: 'Unauthorized WCV IPC caller' });
  // Here the frame is the owner's own, but no window is registered for a page with id 9.
  const stray = { ...owner.page, id: 9 } as unknown as WebContents;
  await assert.rejects(call(stray, 'wcv:hide', 'a'), {
    message: 'Unauthorized WCV IPC window sender',
  });
});

test("a tab's slot is converted from the Hub page's pixels to DIP", async (t) => {
  t.mock.method(controller, 'reconcileWindow', () => {});
  // With null from `show`, the handler asks whether `new` is evicted. It isn't, so null is the
  // answer of the call.
  const show = t.mock.method(registry, 'show', () => null);
  const setBounds = t.mock.method(registry, 'setBounds', () => {});
  const slot = { x: 10.3, y: 0, width: 100.4, height: 8 };
  const options = { contentWidth: 500 };
  // At 1.25 the left edge 10.3 becomes 12.875 and rounds to 13, the right edge 110.7 becomes
  // 138.375 and rounds to 138, which leaves a width of 125. The height is 8 * 1.25 = 10.
  const inWindow = { x: 13, y: 0, width: 125, height: 10 };
  assert.equal(await call(owner.page, 'wcv:show', 'new', slot, options), null);
  assert.deepEqual(show.mock.calls[0]?.arguments, ['new', inWindow, owner.window, undefined]);

  const event = { sender: owner.page, senderFrame: owner.page.mainFrame };
  // Neither a slot that is no record nor a page that doesn't own the tab gets as far as
  // `setBounds`. The handler returns silently, as nobody waits for its answer.
  ipcMain.emit('wcv:set-bounds-sync', event, 'a', 'slot');
  ipcMain.emit('wcv:set-bounds-sync', { ...event, sender: other.page }, 'a', slot);
  assert.equal(setBounds.mock.callCount(), 0);
  ipcMain.emit('wcv:set-bounds-sync', event, 'a', slot);
  assert.deepEqual(setBounds.mock.calls[0]?.arguments, ['a', inWindow, undefined]);

  const log = t.mock.method(console, 'error', () => {});
  // Calling undefined throws a TypeError within the handler's `try`. A page that doesn't own the
  // tab is turned away before that, so its call logs nothing.
  setBounds.mock.mockImplementation(() => (undefined as unknown as () => void)());
  ipcMain.emit('wcv:set-bounds-sync', { ...event, sender: other.page }, 'a', slot);
  assert.equal(log.mock.callCount(), 0);
  ipcMain.emit('wcv:set-bounds-sync', event, 'a', slot);
  assert.match(log.mock.calls[0]?.arguments[0], /TypeError/, 'a mistake of our own');
});

test("an agent's step does not begin if it is ended, or the Hub page reloads, before the tab is back", async (t) => {
  const steps: boolean[] = [];
  t.mock.method(controller, 'getState', () => undefined);
  t.mock.method(controller, 'setAgentControlling', (_key: string, active: boolean) => {
    steps.push(active);
    return undefined;
  });
  // The mock reads this variable when it is called, so each round can put a new promise here.
  let back = Promise.withResolvers<null>();
  t.mock.method(registry, 'rehydrateEvicted', () => back.promise);
  // The expected list holds the values that reach `setAgentControlling`: an end leaves its own
  // false without the overtaken true, and a reload leaves nothing.
  const overtake: [by: string, () => unknown, expected: boolean[]][] = [
    ['nothing', () => {}, [true]],
    ['an end', () => call(owner.page, 'wcv:set-agent-controlling', 'a', false), [false]],
    ['a reload of the page', () => registry.paneOf(owner.window).resetEpoch++, []],
  ];
  for (const [by, act, expected] of overtake) {
    steps.length = 0;
    back = Promise.withResolvers();
    // Awaiting the call here would hang, as it waits for the promise that is resolved below.
    const start = call(owner.page, 'wcv:set-agent-controlling', 'a', true);
    await act();
    back.resolve(null);
    await start;
    assert.deepEqual(steps, expected, by);
  }
  // The steps wait inside `withOperationPin`, so an entry left here would be a pin that outlived
  // its call.
  assert.equal(registry.operationPins.size, 0);
});
