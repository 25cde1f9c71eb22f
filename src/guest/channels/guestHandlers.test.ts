/*
 * Runs the real handler table against fake pages and a fake `ipcMain`, and checks which caller may
 * reach which guest and what the controllers are given. The fakes are registered as configured
 * guests with an owner when the module loads, and the controllers' methods are replaced by echoes
 * of their name and arguments. A test gets a `call` function from `prepare`, which sends an event
 * from the Hub page unless told otherwise. Answers therefore show either a refusal or the exact
 * arguments that passed the checks. The fakes and echoes are shared by all tests, while mocks made
 * through `t.mock` end with their test.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, type TestContext, test } from 'node:test';
import { app, BaseWindow, dialog, type IpcMain, session, type WebContents } from 'electron';
import { getAppDataDir } from '../../util/paths.ts';
import { handleChannels } from '../../windows/ipc/channelHandlers.ts';
import { localOnly } from '../../windows/ipc/senders.ts';
import { type ConfiguredWebviewState, configuredWebviews } from '../configuredGuests.ts';
import { deviceChooserController } from '../devices/deviceChooser.ts';
import { guestDialogController } from '../dialogs/guestDialogController.ts';
import { guestFileChooserController } from '../files/guestFileChooserController.ts';
import { guestFrameBridge } from '../frames/guestFrameBridge.ts';
import { guestNetworkController } from '../network/guestNetworkController.ts';
import { guestWebMcpController } from '../pageTools/guestWebMcpController.ts';
import { guestPromptController } from '../prompts/guestPromptController.ts';
import { type GuestMemory, guestHandlers } from './guestHandlers.ts';

interface FakeContents {
  id: number;
  type?: string;
  host?: FakeContents;
  destroyed?: boolean;
}

function contents({ id, type = 'window', host, destroyed = false }: FakeContents) {
  return Object.assign({ id, hostWebContents: host, mainFrame: { frameOf: id } } as never, {
    getType: () => type,
    isDestroyed: () => destroyed,
    session: session.defaultSession,
    getOSProcessId: () => 1_000 + id,
    once() {},
    on() {},
    debugger: { on() {} },
    isCrashed: () => false,
    getURL: () => 'https://a.test/',
    isLoadingMainFrame: () => false,
    executeJavaScriptInIsolatedWorld: async () => 'done',
  }) as unknown as WebContents & FakeContents;
}

const hubPage = contents({ id: 1 });
const otherPage = contents({ id: 2 });
const embedded = contents({ id: 3, type: 'webview', host: hubPage });
const foreign = contents({ id: 4, type: 'webview', host: otherPage });
const tab = contents({ id: 5 });
const foreignTab = contents({ id: 6 });
const gone = contents({ id: 7, type: 'webview', host: hubPage, destroyed: true });
/**
 * Ownership comes from this table through `getHost`. The two tabs have no `hostWebContents`, so
 * they show that a guest needs no embedding page to be owned.
 */
const owners: [guest: WebContents, owner: WebContents][] = [
  [embedded, hubPage],
  [tab, hubPage],
  [gone, hubPage],
  [foreign, otherPage],
  [foreignTab, otherPage],
];
for (const [guest, owner] of owners) {
  configuredWebviews.of(guest, { guest, getHost: () => owner } as ConfiguredWebviewState);
}

/** Controllers whose every method answers with its name and arguments. */
const controllers = [
  deviceChooserController,
  guestDialogController,
  guestFileChooserController,
  guestFrameBridge,
  guestNetworkController,
  guestPromptController,
  guestWebMcpController,
];
for (const controller of controllers) {
  // Class methods aren't enumerable, so they have to be read by name from the prototype.
  for (const name of Object.getOwnPropertyNames(Object.getPrototypeOf(controller))) {
    // The echo puts the method's name first, so the arguments start at index 1 of an answer. It is
    // also truthy, which lets `assert.ok` tell a call that got through from a refusal with false.
    mock.method(controller, name as never, (...args: unknown[]) => [name, ...args] as never);
  }
}

/**
 * Gives 7 bytes to each guest it is asked about, so the keys of an answer show which ids passed
 * the filter.
 */
const memory: GuestMemory = {
  computeGuestMemoryBytes: (guests) =>
    new Map(guests.map(({ webContentsId }) => [webContentsId, 7])),
};

type Call = (channel: string, ...args: unknown[]) => Promise<unknown>;

/**
 * Registers the handlers anew and returns a function that calls one by its channel. Members in
 * `from` replace those of the default event, even with null, as in `{ senderFrame: null }`.
 */
function prepare(from: object = {}): Call {
  const registered = new Map<string, (event: object, ...args: unknown[]) => unknown>();
  const ipcMain = {
    handle: (channel: string, handler: never) => void registered.set(channel, handler),
    on: (channel: string, handler: never) => void registered.set(channel, handler),
    removeHandler() {},
    removeAllListeners() {},
  };
  // The `hub` guard lets everyone pass, so refusals on channels under it come from the handlers
  // themselves.
  const guards = { local: localOnly, hub: () => {} };
  handleChannels(ipcMain as unknown as IpcMain, guestHandlers(memory), guards);
  const event = { sender: hubPage, senderFrame: hubPage.mainFrame, ...from };
  // Being async, this turns a handler's synchronous throw into a rejection, so tests can use
  // `assert.rejects` for both kinds. A channel that isn't registered would answer undefined.
  return async (channel, ...args) => registered.get(channel)?.(event, ...args);
}

/**
 * Arguments listed here follow the guest's id. The isolated world needs a valid world and code,
 * since those are checked before the guest is looked up and would otherwise hide the refusals
 * expected below.
 */
const GUEST_CHANNELS: [channel: string, ...args: unknown[]][] = [
  ['webview:set-dialog-policy'],
  ['webview:handle-javascript-dialog'],
  ['webview:set-file-chooser-policy'],
  ['webview:handle-file-chooser'],
  ['webview:set-input-files'],
  ['webview:list-frames'],
  ['webview:execute-js-frame-isolated-world'],
  ['webview:execute-js-isolated-world', 1_000, '1'],
  ['webview:get-network-requests'],
  ['webview:clear-network-requests'],
  ['webview:webmcp-list-tools'],
  ['webview:webmcp-call-tool'],
  ['webview:webmcp-cancel-tool-call'],
];

test('a Hub page reaches its own guests only, and not from a frame inside it', async () => {
  const noId = (id: unknown) => `Invalid webContentsId: ${id}`;
  const noGuest = (id: number) => `Invalid or non-webview webContents id: ${id}`;
  const notOwned = (id: number) => `WebContents ${id} is not owned by the calling renderer`;
  // The cases follow the order of the checks: the form of the id, then whether a live guest has
  // it, then who owns that guest. A destroyed guest gets the same message as an id that was never
  // used.
  const cases: [id: unknown, refusal: string][] = [
    [0, noId(0)],
    ['3', noId('3')],
    [99, noGuest(99)],
    [hubPage.id, noGuest(hubPage.id)],
    [gone.id, noGuest(gone.id)],
    [foreign.id, notOwned(foreign.id)],
    [foreignTab.id, notOwned(foreignTab.id)],
  ];
  for (const [channel, ...args] of GUEST_CHANNELS) {
    const call = prepare();
    for (const [id, message] of cases) {
      await assert.rejects(call(channel, id, ...args), { message }, channel);
    }
    // Both kinds of guest have to work, the embedded webview and the tab without an embedding
    // page.
    for (const { id } of [embedded, tab]) assert.ok(await call(channel, id, ...args), channel);

    const message = `${/webmcp/.test(channel) ? 'WebMCP IPC' : channel} must be called from the main frame`;
    // These channels refuse a missing frame as well as a subframe, unlike the ones that use
    // `isTopLevel`, which take a missing frame for the page itself.
    for (const senderFrame of [null, { parent: hubPage.mainFrame }]) {
      const answer = prepare({ senderFrame })(channel, embedded.id, ...args);
      // The two dialog channels set `fromAnyFrame`, so the same events get an answer from them.
      if (/dialog/.test(channel)) assert.ok(await answer);
      else await assert.rejects(answer, { message });
    }
    // A guest that calls as the sender is turned away by the guard, before the handler looks at
    // its arguments.
    await assert.rejects(prepare({ sender: gone })(channel, embedded.id, ...args), {
      message: `${channel} is not available in SSH windows`,
    });
  }
});

test('each channel refuses frames inside the Hub page in its own way', async () => {
  const id = 'dl-1';
  // A pattern stands for a rejection with a matching message, and any other value for a normal
  // answer. Callers see these differences, so the handlers can't be merged into one kind of
  // refusal without changing this table.
  const cases: [channel: string, args: unknown[], answer: unknown][] = [
    ['webview:open-download', [id], /^Unauthorized webview:open-download sender: subframe cannot/],
    ['dialog:select-download-dir', [], /^Unauthorized dialog:select-download-dir sender: subframe/],
    ['webview:set-download-dir', [embedded.id, null], /subframe cannot configure downloads$/],
    [
      'dialog:get-default-download-dir',
      [],
      /^Unauthorized dialog:get-default-download-dir sender$/,
    ],
    ['webview:prompt-response', ['p', 'text'], /must be called from the main frame$/],
    ['webview:resolve-upload-files', [{}], /must be called from the main frame$/],
    ['webview:set-agent-controlled', [embedded.id, true], false],
    ['webview:resolve-download', [id, true], false],
    ['webview:get-memory-usage', [[embedded.id]], {}],
  ];
  const call = prepare({ senderFrame: { parent: hubPage.mainFrame } });
  for (const [channel, args, expected] of cases) {
    const answer = call(channel, ...args);
    if (expected instanceof RegExp) await assert.rejects(answer, { message: expected }, channel);
    else assert.deepEqual(await answer, expected, channel);
  }
  // With no frame left to compare, the prompt's answer is still accepted, because `isTopLevel`
  // counts a missing frame as top-level.
  const documentGone = prepare({ senderFrame: null });
  assert.ok(await documentGone('webview:prompt-response', 'p', 'text'));
});

/** Makes the fake Hub page that of an open window. */
function openHubWindow(t: TestContext) {
  // Handlers that look for the sender's window go through `getAllWindows`, so listing this object
  // is enough to make the Hub page count as shown.
  const window = { webContents: hubPage, isDestroyed: () => false } as unknown as BaseWindow;
  t.mock.method(BaseWindow, 'getAllWindows', () => [window]);
  return window;
}

test('only the document that a Hub window shows can control device choosers and page tools', async (t) => {
  openHubWindow(t);
  const choice = ['request', { action: 'claim' }];
  // No replacement is given, so the echo keeps answering and this mock merely records the calls
  // made during the test.
  const subscribe = t.mock.method(deviceChooserController, 'setHostSubscribed');
  const shown = prepare();
  assert.ok(await shown('webview:device-chooser-response', ...choice));
  assert.ok(await shown('webview:webmcp-set-enabled', true));
  await shown('webview:device-chooser-subscriber-state', true);

  // The first caller is the Hub page without its document, the second a page that no open window
  // shows.
  const others = [{ senderFrame: null }, { sender: otherPage, senderFrame: otherPage.mainFrame }];
  for (const other of others) {
    const call = prepare(other);
    await assert.rejects(
      call('webview:device-chooser-response', ...choice),
      /^Error: Unauthorized/,
    );
    await assert.rejects(call('webview:webmcp-set-enabled', true), /^Error: Invalid/);
    // This channel ignores a wrong caller without an error. The refusal can be seen only in the
    // recorded calls, which hold the single true from the shown page and neither false.
    await call('webview:device-chooser-subscriber-state', false);
  }
  assert.deepEqual(
    subscribe.mock.calls.map(({ arguments: [, subscribed] }) => subscribed),
    [true],
  );
});

test('a Hub page runs scripts only in the isolated worlds with allowed ids', async () => {
  const call = prepare();
  // Id 99 belongs to no guest, so getting the message about the world proves that the arguments
  // are checked first.
  const run = (...args: unknown[]) => call('webview:execute-js-isolated-world', 99, ...args);
  // The values are one below the range, one above it, a fraction within it, and a number sent as
  // text.
  for (const world of [999, 100_001, 1_000.5, '1000']) {
    const message = `Invalid isolated worldId: ${world} (must be in [1000, 100000])`;
    await assert.rejects(run(world, '1'), { message });
  }
  await assert.rejects(run(1_000, 1), { message: 'code must be a string' });
});

test('controllers get only valid members of a Hub page’s request', async () => {
  const call = prepare();
  const sent = {
    enabled: 1,
    action: 'explode',
    promptText: 5,
    tabKey: 'tab',
    fallbackAction: 'manual',
    other: true,
  };
  // The echo holds the method's name, the guest and the sender before the policy.
  const [, , , policy] = (await call('webview:set-dialog-policy', embedded.id, sent)) as object[];
  // The 1 becomes true, while the unknown action, the numeric prompt text and the unlisted member
  // are dropped. "manual" is valid as an action but not as a fallback. The trip through JSON
  // removes members that are undefined.
  assert.deepEqual(JSON.parse(JSON.stringify(policy)), { enabled: true, tabKey: 'tab' });

  const uploads = join(getAppDataDir(), 'brain', 'chat-1', 'browser_sandbox', 'uploads');
  // "chat-1" is a plain name and gets its folder. The parent folder, a name with a slash and a
  // missing id get "".
  const cases: [expectedConversationId: unknown, allowedUploadsDir: string][] = [
    ['chat-1', uploads],
    ['..', ''],
    ['a/b', ''],
    [undefined, ''],
  ];
  for (const channel of ['webview:handle-file-chooser', 'webview:set-input-files']) {
    for (const [expectedConversationId, allowedUploadsDir] of cases) {
      // The page asks for "/etc" each time, and the comparison below proves that the derived
      // folder replaces it while the other members stay as sent.
      const request = { files: ['a'], allowedUploadsDir: '/etc', expectedConversationId };
      const [, , pinned] = (await call(channel, embedded.id, request)) as object[];
      assert.deepEqual(pinned, { ...request, allowedUploadsDir });
    }
  }
});

test('a memory query looks up 64 ids at most, and answers for the Hub page’s own guests', async () => {
  const call = prepare();
  // Holds a duplicate, two invalid ids and another page's guest. The two owned guests are all that
  // remains in the answer.
  const noise = [embedded.id, embedded.id, -1, 'x', foreign.id, tab.id];
  const usage = (ids: unknown) => call('webview:get-memory-usage', ids);
  assert.deepEqual(await usage(noise), { [embedded.id]: 7, [tab.id]: 7 });
  // These 63 unknown ids and the embedded guest make 64, so the tab comes 65th and is left out
  // although the page owns it.
  const others = Array.from({ length: 63 }, (_, n) => 100 + n);
  assert.deepEqual(await usage([...others, embedded.id, tab.id]), { [embedded.id]: 7 });
  assert.deepEqual(await usage('all'), {});
});

test('the folder that a user chooses for downloads is taken only if it exists', async (t) => {
  const window = openHubWindow(t);
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'));
  t.mock.method(app, 'getPath', () => ' /home/me/Downloads ');
  const open = t.mock.method(dialog, 'showOpenDialog', async () => ({
    canceled: false,
    filePaths: [folder],
  }));
  const call = prepare();
  // The options are the last argument whether or not a parent window comes before them.
  const starts = () => open.mock.calls.at(-1)?.arguments.at(-1) as { defaultPath?: string };
  // A suggestion of one space counts as none, so the dialog starts in the system's folder, trimmed
  // of the spaces in the mock above.
  assert.equal(await call('dialog:select-download-dir', ' '), folder);
  assert.equal(starts().defaultPath, '/home/me/Downloads');
  assert.equal(open.mock.calls[0]?.arguments[0], window);
  // The dialog still returns this folder afterwards, so the null below comes from the check that
  // it exists.
  rmSync(folder, { recursive: true });
  assert.equal(await call('dialog:select-download-dir', ' /elsewhere '), null);
  assert.equal(starts().defaultPath, '/elsewhere');
});
