/*
 * Tests the bundled preload script in Hub pages, together with the IPC handlers and a store that
 * writes to a file. The `before` hook builds the script, connects the store to the windows,
 * registers the handlers and opens the page that most of the calls go through. Tests run code in a
 * page and then look at the window, the stored file or what the shell's testing module recorded.
 * Page, store and file are shared, so what one test leaves behind is there for the next. Effects
 * that reach a page or the file later are awaited with `until`.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { BaseWindow, BrowserWindow, MessageChannelMain, type WebContents } from 'electron';
import { build } from 'esbuild';
import {
  closePopup,
  itemsOf,
  opened,
  openFileDialogs,
  popup,
  BaseWindow as ShellWindow,
  shownNotifications,
} from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { StorageManager } from '../../store/storageManager.ts';
import { registerIpcHandlers } from '../ipc/registerIpcHandlers.ts';
import { setMainStore } from '../mainStore.ts';
import {
  getHubWebContents,
  getHubWindows,
  registerHubWindow,
  registerWindowWebContents,
} from '../registry.ts';
import { getHubCurtainColor } from '../surfaces.ts';
import { buildViewStack } from '../viewStack.ts';
import { forwardMaximizedState } from '../windowControls.ts';

/**
 * The same key is used in a page's local storage and in the store.
 */
const FLAGS = 'tarrow.developer.customFlagOverrides';

/** A Hub page whose first script records the flag overrides that it finds, and changes of the store. */
const PAGE = `<!doctype html><html style="--background: #abc"><script>
first = localStorage.getItem('${FLAGS}');
heard = [];
nativeStorage.onChanged((changes) => heard.push(changes));
</script><p>Hub</p></html>`;

let shell: Awaited<ReturnType<typeof startShell>>;
let preload: string;
let store: StorageManager;
let page: WebContents;
let closeContextMenu: (window: BaseWindow) => void;
/**
 * Collected so that the `after` hook can close them.
 */
const servers: Server[] = [];

/** Serves the Hub page on a new port, as each run of the language server does. */
async function serveHub(): Promise<string> {
  const server = createServer((request, response) => {
    response.setHeader('Content-Type', 'text/html');
    response.end(request.url === '/frame' ? '<p>Frame</p>' : PAGE);
  });
  servers.push(server);
  // Port 0 lets the system pick a free port. A new port is a new origin, so its pages start with
  // empty local storage.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

async function openHub(url: string, ...additionalArguments: string[]): Promise<WebContents> {
  // The overlay is needed for the later test that changes its height.
  const window = new BaseWindow({ titleBarOverlay: { height: 30 } });
  const record = registerHubWindow(window);
  buildViewStack(window, record, { preload, additionalArguments });
  const contents = getHubWebContents(window) as WebContents;
  registerWindowWebContents(window, contents);
  forwardMaximizedState(window, () => contents);
  // Loading comes last, because the preload script can send messages before the page's first
  // script runs, and the window has to be registered by then.
  await contents.loadURL(url);
  return contents;
}

const windowOf = (contents: WebContents) =>
  getHubWindows().find((window) => getHubWebContents(window) === contents) as BaseWindow;

/**
 * Reads the file anew on each call, so the tests see what was really saved and not what the store
 * holds in memory.
 */
const storedItems = () =>
  JSON.parse(readFileSync(join(shell.userData, 'app_storage.json'), 'utf8'));

before(async () => {
  shell = await startShell();
  preload = join(shell.userData, 'hubBridge.js');
  // Makes one file of the script and its imports. The `electron` module stays external, as
  // Electron itself provides it at run time.
  await build({
    entryPoints: [join(import.meta.dirname, 'hubBridge.page.ts')],
    outfile: preload,
    bundle: true,
    external: ['electron'],
    logLevel: 'error',
  });
  store = new StorageManager({
    storagePath: join(shell.userData, 'app_storage.json'),
    // Sends a change to every Hub page, including the one that made it. The page's `heard` list is
    // filled this way.
    publish: (changes) => {
      for (const window of getHubWindows()) {
        getHubWebContents(window)?.send('storage:changed', changes);
      }
    },
  });
  setMainStore(store);
  ({ closeContextMenu } = registerIpcHandlers({
    storage: store,
    updater: {
      getLastState: () => ({ type: 'idle' }),
      checkForUpdates: async () => {},
      quitAndInstall: async () => {},
      broadcastState: () => {},
    },
    takeDeepLink: () => null,
    // Nothing creates this file, so reading the logs fails, which a later test expects to see as a
    // text.
    appLogPath: () => join(shell.userData, 'none.log'),
    ideInstallPath: () => join(shell.userData, 'none'),
  }));
  // The first page opens only now, when the store and handlers that its preload script relies on
  // are in place.
  page = await openHub(await serveHub());
});

after(async () => {
  // `close` only refuses new connections. Those that pages keep open have to be ended too, or the
  // server would stay alive.
  for (const server of servers) server.close().closeAllConnections();
  await shell.stop();
});

/** Names and order of all objects and functions that Hub pages get. The pages' developers rely on them. */
const COMMON = {
  nativeNotifications: 'send openSystemPreferences onClicked',
  nativeStorage: 'getItems updateItems onChanged',
  agent: 'updateActiveAgentCount',
  extensions: 'sendAuthorities',
};
const LOCAL = {
  ...COMMON,
  electronUpdater: 'onStateChanged applyUpdate quitAndInstall checkForUpdates getState',
  dialog: 'showOpenDialog showOpenMultipleFolderDialog',
  logs: 'getElectronLogs',
  deepLink: 'onDeepLink getStoredDeepLink',
  electronNative: `getZoomLevel getPathForFile setTitleBarOverlay minimize maximize unmaximize
    isMaximized onMaximizedChange close toggleDevTools zoomIn zoomOut resetZoom openExternal
    revealInFilePicker getDefaultDownloadDirectory showContextMenu closeContextMenu
    selectDownloadDirectory onWebviewDeviceChooserEvent respondWebviewDeviceChooser
    getWebviewMemoryUsage executeJavaScriptInIsolatedWorld scriptJailProtocol listWebviewFrames
    executeJavaScriptInFrameIsolatedWorld runScriptInJail abortScriptJail warmScriptJail
    subscribeWebviewSecurityState allowWebviewCertificate clearWebviewSiteData onWebviewOpenNewTab
    setWebviewDownloadDirectory setWebviewAgentControlled openWebviewDownload
    showWebviewDownloadInFolder cancelWebviewDownload resolveWebviewDownload
    onWebviewFaviconUpdated onWebviewDownloadProgress setWebviewDialogPolicy handleWebviewDialog
    onWebviewDialogOpening getWebviewNetworkRequests clearWebviewNetworkRequests
    onWebviewNetworkRequest onWebviewPromptRequest respondWebviewPrompt
    setWebviewFileChooserPolicy handleWebviewFileChooser setWebviewInputFiles
    resolveWebviewUploadFiles onWebviewFileChooserOpened setWebviewWebMcpEnabled
    listWebviewWebMcpTools callWebviewWebMcpTool cancelWebviewWebMcpToolCall wcvBrowser`,
  ide: 'isInstalled',
  wsl: 'getState connect',
  desktopMic: 'getAccessStatus requestAccess openSystemPreferences',
  sshRemote: 'kind getState listHosts chooseConfigFile forgetRecentHost connect',
  vmrComputerPreview: `open answer renew close getActive onActive getActiveAgents onActiveAgents
    getPermissions openPermissionSettings closePermissionGuide relaunchApp stopAll stopAgent`,
};
/**
 * `customWindowControls` is in this list because the test opens its SSH page with the argument for
 * it. Without the argument its value is undefined, and `createApi` leaves the key out.
 */
const SSH = {
  ...COMMON,
  electronNative: `getZoomLevel setTitleBarOverlay minimize maximize unmaximize isMaximized
    customWindowControls onMaximizedChange close toggleDevTools zoomIn zoomOut resetZoom
    openExternal showContextMenu closeContextMenu revealInFilePicker`,
  sshRemote: 'kind getState stopServer onIntent openLocalWindow',
  desktopMic: 'getAccessStatus requestAccess openSystemPreferences',
};

test('a Hub page gets exactly the functions for its kind of window, and embedded frames get none', async () => {
  const url = await serveHub();
  const remote = await openHub(url, '--vmr-backend=ssh', '--vmr-custom-window-controls=1');
  // Finds the added globals by subtracting the names that a new, empty frame has. If frames got
  // the objects too, they would be subtracted and the comparison would fail, which covers the
  // second half of the test's title. Also removed are the two variables of the page's own script,
  // and '0', the index under which the new frame appears on the window.
  const seen = `{
    const frame = document.body.appendChild(document.createElement('iframe'));
    const plain = new Set(Object.getOwnPropertyNames(frame.contentWindow));
    const own = Object.getOwnPropertyNames(window).filter((name) => !plain.has(name));
    const globals = own.filter((name) => !['first', 'heard', '0'].includes(name));
    globals.map((name) => [name, Object.keys(window[name]).join(' ')]);
  }`;
  // The lists above are wrapped over several lines, so runs of white space become one space before
  // the comparison. Order counts, for objects as well as for members.
  const expected = (globals: object) =>
    Object.entries(globals).map(([name, members]) => [name, members.replace(/\s+/g, ' ')]);
  assert.deepEqual(await page.executeJavaScript(seen), expected(LOCAL));
  assert.deepEqual(await remote.executeJavaScript(seen), expected(SSH));
});

test('if a page changes the store, all pages get the change before its call resolves', async () => {
  const other = await openHub(await serveHub());
  // `heard` is read in the first step after the call resolves, without waiting, so the change must
  // have arrived earlier.
  const heard = await page.executeJavaScript(
    `nativeStorage.updateItems({ pinned: 'yes' }).then(() => heard.at(-1))`,
  );
  assert.deepEqual(heard, { pinned: 'yes' });
  assert.equal(storedItems().pinned, 'yes');
  await until('the other page', async () => {
    const changes = await other.executeJavaScript('heard.at(-1)');
    return changes?.pinned === 'yes';
  });
});

test('the store accepts only texts', async () => {
  for (const changes of [`'text'`, `['a']`, 'null', '7', `{ good: 'yes', bad: true }`]) {
    const call = `nativeStorage.updateItems(${changes})`;
    // The input is passed as the message, so that a failure shows which of the five it was.
    await assert.rejects(page.executeJavaScript(call), /Storage changes must be a record/, changes);
  }
  // A record with one bad value is refused as a whole: `good` was a valid text and still isn't
  // stored.
  assert.equal(storedItems().good, undefined);
});

test("a page's new theme colours its window and the next one", async () => {
  const window = windowOf(page);
  // The page's style says #abc, which is kept in the long form with capitals.
  await until('the first colour', () => getHubCurtainColor(window) === '#AABBCC');
  await page.executeJavaScript(
    `document.documentElement.style.setProperty('--background', 'rgb(1 2 3)')`,
  );
  await until('the new colour', () => getHubCurtainColor(window) === '#010203');
  // Without a window, the function returns the colour that a new window would start with.
  await until('the stored colour', () => getHubCurtainColor() === '#010203');
});

test("a page on a new port has the developer's flag overrides before its first script", async () => {
  // The two spaces show that the text is copied as it is. Parsing and writing it again would lose
  // one of them.
  const flags = '{"some-flag":  true}';
  await page.executeJavaScript(`localStorage.setItem('${FLAGS}', '${flags}')`);
  // The next page takes its flags from the store, so it may open only once the copy is there.
  await until('the copy in the store', () => storedItems()[FLAGS] === flags);
  const next = await openHub(await serveHub());
  // This origin's local storage was empty, so the value can only have come through the store.
  assert.equal(await next.executeJavaScript('first'), flags);

  // Both pages now get each other's changes through the store, though they have separate local storage.
  const seen = `new Promise((resolve) => addEventListener('storage', ({ key, newValue }) =>
    resolve([key, newValue, localStorage.getItem(key)])))`;
  // Not awaited yet, as the listener must be in place before the other page writes. Browsers send
  // `storage` events only within one origin, so this one must come from the preload script. The
  // third value shows that local storage is already up to date when the event fires.
  const heard = page.executeJavaScript(seen);
  await next.executeJavaScript(`localStorage.setItem('${FLAGS}', '{}')`);
  assert.deepEqual(await heard, [FLAGS, '{}', '{}']);

  await next.executeJavaScript(`localStorage.setItem('${FLAGS}', '[]')`);
  await next.executeJavaScript(`localStorage.removeItem('${FLAGS}')`);
  await until('the deletion', () => !(FLAGS in storedItems()));
  // The mark stays after the deletion. It tells a store whose overrides were removed from one that
  // never had them.
  assert.equal(storedItems()[`${FLAGS}.migrated`], 'true');
});

test("a page's flag overrides and the store's are made equal before its first script", async () => {
  const migrated = `${FLAGS}.migrated`;
  const contents = await openHub(await serveHub());
  // A new value for each case, as the copy of the previous case would look the same.
  const mineIn = (row: number) => `{"mine": ${row}}`;
  // Each row gives the stored file, what the page's first script finds, and what the store holds
  // afterwards; the page itself always starts with `mine`. An empty store takes over the page's
  // value. A stored value replaces the page's. A store with the mark but no value clears the
  // page's. A stored list isn't a valid set of overrides, so the page gets nothing and the store's
  // text is left alone.
  const cases: [stored: Record<string, string>, first: string | null, kept: string | undefined][] =
    [
      // A store that never had overrides gets the page's.
      [{}, mineIn(0), mineIn(0)],
      [{ [FLAGS]: '{"theirs":1}' }, '{"theirs":1}', '{"theirs":1}'],
      [{ [migrated]: 'true' }, null, undefined],
      [{ [FLAGS]: '[]' }, null, '[]'],
    ];
  for (const [row, [stored, first, kept]] of cases.entries()) {
    const mine = mineIn(row);
    await contents.executeJavaScript(`localStorage.setItem('${FLAGS}', '${mine}')`);
    // Without this wait, the late copy could overwrite the file that the next step prepares.
    await until('the copy in the store', () => storedItems()[FLAGS] === mine);
    // Writing the file directly publishes no change, so the page still has its own value when it
    // reloads.
    writeFileSync(join(shell.userData, 'app_storage.json'), JSON.stringify(stored));
    // The same address keeps the same origin, and with it the local storage that was just set.
    await contents.loadURL(contents.getURL());
    assert.equal(await contents.executeJavaScript('first'), first);
    await until('the store', () => storedItems()[FLAGS] === kept);
  }
});

test('a page that may not read the store exchanges no flag overrides with it', async () => {
  await store.updateItems({ [FLAGS]: '{"a":1}' });
  // This window has the same preload script, but it isn't registered as a Hub window and its
  // session is a separate one.
  const foreign = new BrowserWindow({ webPreferences: { preload, partition: 'foreign' } });
  await foreign.loadURL(await serveHub());
  const { webContents } = foreign;
  assert.equal(await webContents.executeJavaScript('first'), null);
  // `getItems` makes a round trip after the write, so a message sent during the write would have
  // reached the main process before the check.
  await webContents.executeJavaScript(
    `localStorage.setItem('${FLAGS}', '{}'); nativeStorage.getItems()`,
  );
  assert.equal(storedItems()[FLAGS], '{"a":1}');
  foreign.destroy();
});

test("a page gets the id of the clicked menu item, even if the menu's end is reported first", async () => {
  const items = `[
    { id: 'copy', label: 'Copy', submenu: null },
    { type: 'separator' },
    { label: 'More', submenu: [{ id: 'deep', label: 'Deep', type: 'checkbox', checked: true }] },
  ]`;
  const show = () => page.executeJavaScript(`electronNative.showContextMenu(${items})`);
  // Reports the menu's end before the click, the order in which a hasty implementation would
  // already have answered null. The item is looked up first, since `popup` is gone after closing.
  const choose = (label: string) => {
    const item = itemsOf(popup!.menu).find((entry) => entry.label === label);
    closePopup();
    item?.click();
  };
  // The promise settles only when the menu is done, so it can't be awaited before the choice.
  const chosen = show();
  await until('the menu', () => popup);
  choose('Deep');
  assert.equal(await chosen, 'deep');

  // The menu can be closed by the page or from the main process. Both must give the page null.
  const ways = [
    () => page.executeJavaScript('electronNative.closeContextMenu()'),
    () => closeContextMenu(windowOf(page)),
  ];
  for (const close of ways) {
    const dismissed = show();
    await until('the menu', () => popup);
    await close();
    assert.equal(popup, undefined);
    assert.equal(await dismissed, null);
  }
  // An empty list gives null at once, with no menu to close.
  assert.equal(await page.executeJavaScript('electronNative.showContextMenu([])'), null);
});

test('a page controls its own window, whichever has the focus', async () => {
  const window = windowOf(page);
  const other = new BaseWindow({ titleBarOverlay: true });
  // With the focus on the other window, a handler that acted on the focused window would maximize
  // the wrong one.
  other.focus();
  const call = (member: string) => page.executeJavaScript(`electronNative.${member}`);
  // `void` hides the function that the subscription returns, which couldn't be sent back as the
  // script's result.
  const states = `{ states = []; void electronNative.onMaximizedChange((is) => states.push(is)) }`;
  await page.executeJavaScript(states);
  await call('maximize()');
  assert.deepEqual([window.isMaximized(), other.isMaximized()], [true, false]);
  assert.equal(await call('isMaximized()'), true);
  await call('unmaximize()');
  await until('both states', () => page.executeJavaScript('states.length === 2'));
  assert.deepEqual(await page.executeJavaScript('states'), [true, false]);
  await call('minimize()');
  assert.equal(window.isMinimized(), true);

  other.destroy();

  // 200 is lowered to 96, 10 is raised to 20, and 29.6 is rounded to 30. The text '40' isn't taken
  // as a height, and the overlay has 30.
  const heights: [asked: unknown, set: number][] = [
    [200, 96],
    [10, 20],
    [29.6, 30],
    ['40', 30],
  ];
  for (const [height, set] of heights) {
    await call(`setTitleBarOverlay(${JSON.stringify({ color: '#123456', height })})`);
    const overlay = ShellWindow.overlayOf(window as unknown as ShellWindow);
    assert.deepEqual(overlay, { color: '#123456', symbolColor: undefined, height: set });
  }
});

test('a click on a notification brings a local window to the front and tells its page', async () => {
  const notify = (payload: unknown) => `nativeNotifications.send(
    { title: 'Done', body: 'All of it', payload: ${JSON.stringify(payload)} })`;
  const window = windowOf(page);
  await page.executeJavaScript(
    'clicked = []; void nativeNotifications.onClicked((p) => clicked.push(p))',
  );
  // The payload 0 is sent first and clicked first. If it were passed on, it would stand before the
  // task in `clicked`.
  await page.executeJavaScript(notify(0));
  await page.executeJavaScript(notify({ task: 7 }));
  assert.deepEqual(
    shownNotifications.map(({ title, body, silent }) => [title, body, silent]),
    Array(2).fill(['Done', 'All of it', false]),
  );
  // A click has to restore the window as well as focus it.
  window.minimize();
  for (const notification of shownNotifications) notification.emit('click', {});
  assert.deepEqual([window.isMinimized(), window.isFocused()], [false, true]);
  await until('the click', () => page.executeJavaScript('clicked.length'));
  assert.deepEqual(await page.executeJavaScript('clicked'), [{ task: 7 }]);
});

test('a page can have its user choose folders', async () => {
  const choose = async (member: string, paths: string[]) => {
    // The call stays pending until the dialog is answered, so its promise is kept and returned
    // later.
    const chosen = page.executeJavaScript(`dialog.${member}()`);
    await until('the dialog', () => openFileDialogs[0]);
    openFileDialogs[0]?.choose(paths);
    return chosen;
  };
  assert.equal(await choose('showOpenDialog', ['/a']), '/a');
  // An empty choice stands for a cancelled dialog, which the page sees as undefined.
  assert.equal(await choose('showOpenDialog', []), undefined);
  assert.deepEqual(await choose('showOpenMultipleFolderDialog', ['/a', '/b']), ['/a', '/b']);
});

test('a page can open only safe links and files', async () => {
  const call = (code: string) => page.executeJavaScript(`electronNative.${code}`);
  await call(`openExternal('https://docs.example/')`);
  // This call doesn't fail, but nothing is opened: the list below has no entry for it.
  await call(`openExternal('javascript:alert(1)')`);
  // The argument is a file URL, so %20 arrives as a space in the opened path. A bare path is no
  // URL and rejects, as checked below.
  await call(`revealInFilePicker('file:///folder/a%20b')`);
  assert.deepEqual(opened, [
    { how: 'url', target: 'https://docs.example/' },
    { how: 'folder', target: '/folder/a b' },
  ]);
  await assert.rejects(call(`revealInFilePicker('/folder/a')`), /Invalid URL/);
  // The log file doesn't exist. The page gets the error as a text, not as a rejection.
  assert.match(await page.executeJavaScript('logs.getElectronLogs()'), /^Failed to read logs: /);
});

test("the Hub page gets the message port to its script's jail", async () => {
  const { port1, port2 } = new MessageChannelMain();
  // This end stays in the main process and echoes what it hears, which proves that the transferred
  // port works in both directions.
  port1.on('message', ({ data }) => port1.postMessage({ heard: data }));
  // A port in the main process holds its messages back until it is started.
  port1.start();
  // The listener is installed before the port is posted, as a window message that nobody hears is
  // lost. Setting `onmessage` also starts the page's port.
  const answer = page.executeJavaScript(`new Promise((resolve) => {
    addEventListener('message', ({ data, ports: [port] }) => {
      port.onmessage = (event) => resolve([data, event.data]);
      port.postMessage('hello');
    }, { once: true });
  })`);
  // The preload script receives the port and posts it to the window under another message type,
  // with the jail's id unchanged.
  page.postMessage('vmr-script-jail:port', { jailId: 'jail-1' }, [port2]);
  const message = { type: 'vmr-script-jail-port', jailId: 'jail-1' };
  assert.deepEqual(await answer, [message, { heard: 'hello' }]);
});

test('the page gets its zoom as a factor', async () => {
  page.setZoomFactor(1.5);
  await until('the zoom', async () =>
    page.executeJavaScript('electronNative.getZoomLevel() === 1.5'),
  );
  await page.executeJavaScript('electronNative.resetZoom()');
  // Level 0 is the normal size, a factor of 1. It is stored as '0' because the store takes only
  // texts.
  await until('the stored level', () => storedItems().zoomLevel === '0');
});
