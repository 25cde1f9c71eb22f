/*
 * Opens real Electron windows on a small data page and checks their focus order, closing,
 * shortcuts, titles, navigation and reloads. The shell is started once before the tests and
 * stopped after them. The tests share that process, so those that open windows end with
 * `closeAll`: a window left open would change the window count that a later test expects.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { BaseWindow, Menu } from 'electron';
import { checkNoPageIsLeft, startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { setupApplicationMenu } from './applicationMenu.ts';
import { createWindow } from './hubWindow.ts';
import {
  getHubView,
  getHubWebContents,
  getLastFocusedLocalHubWindow,
  hasCustomWindowControls,
} from './registry.ts';
import { shortcutKey } from './shortcuts.ts';

const PAGE = 'data:text/html,<title>Hub</title>';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

async function closeAll() {
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  await checkNoPageIsLeft();
}

test('the window that was opened last is the last focused one', async () => {
  const first = createWindow(PAGE);
  const second = createWindow(PAGE);
  assert.equal(getLastFocusedLocalHubWindow(), second);
  first.focus();
  assert.equal(getLastFocusedLocalHubWindow(), first);
  await closeAll();
});

test('a window whose page has closed itself still closes', async () => {
  const window = createWindow(PAGE);
  const contents = getHubView(window)?.webContents;
  assert.ok(contents);
  // Destroys the page while its window stays open. The window's `closed` handler then meets a view
  // without a live page, and has to clear the record all the same.
  contents.close();
  await once(contents, 'destroyed');
  await closeAll();
  assert.equal(getHubView(window), undefined);
});

test('a shortcut that is held down opens one window', async () => {
  const page = getHubWebContents(createWindow(PAGE));
  const keys = { type: 'keyDown', key: 'N', control: true, shift: true };
  // One press and two auto-repeats: together with the first window that makes two, not four.
  for (const isAutoRepeat of [false, true, true]) {
    page?.emit('before-input-event', { preventDefault() {} }, { ...keys, isAutoRepeat });
  }
  assert.equal(BaseWindow.getAllWindows().length, 2);
  await closeAll();
});

test('a window for another server uses its own navigation policy and reload', async (t) => {
  // Asks for custom controls, which the window with the SSH argument must not get and the plain
  // one must.
  process.env.VMR_CUSTOM_WINDOW_CONTROLS = '1';
  t.after(() => delete process.env.VMR_CUSTOM_WINDOW_CONTROLS);
  const log = t.mock.method(console, 'error', () => {});
  const outside: string[] = [];
  const window = createWindow(PAGE, {
    builtInBrowser: false,
    partition: 'persist:ssh-0123456789ab',
    additionalArguments: ['--vmr-backend=ssh'],
    titleSuffix: ' (SSH: host)',
    navigationPolicy: {
      // A policy that throws has to count as a refusal: both addresses below are expected in
      // `openOutside`.
      allowsNavigation() {
        throw new Error('no host');
      },
      openOutside: (url) => outside.push(url),
    },
  });
  const page = getHubWebContents(window);
  assert.ok(page);
  assert.equal(hasCustomWindowControls(window), false);
  assert.ok(hasCustomWindowControls(createWindow(PAGE)));

  await once(page, 'did-finish-load');
  const titled = once(page, 'page-title-updated');
  await page.executeJavaScript(`void (document.title = '${'🚢'.repeat(26)}')`);
  await titled;
  // Each ship takes two UTF-16 units, but the limit of 25 counts characters. The 26th is dropped
  // whole, then the dots and the suffix follow.
  assert.equal(window.getTitle(), `${'🚢'.repeat(25)}... (SSH: host)`);

  const links = ['https://elsewhere.example/new', 'https://elsewhere.example/#t=secret'];
  const left = once(page, 'will-frame-navigate');
  await page.executeJavaScript(`open('${links[0]}'); void (location.href = '${links[1]}')`);
  await left;
  assert.deepEqual(outside, links);
  assert.doesNotMatch(JSON.stringify(log.mock.calls), /secret/);
  await closeAll();
});

test('the menu reloads a page with a new one-time token', async () => {
  setupApplicationMenu({ openNewWindow() {}, updateActions: {} });
  const reloaded: string[] = [];
  const url = `${PAGE}#t=used`;
  const window = createWindow(url, {
    builtInBrowser: false,
    partition: 'persist:ssh-0123456789ab',
    // With this option `isOutdated` is true for whatever address the page has. Both menu items
    // must hand over the full address, fragment included.
    reload: (address) => reloaded.push(address),
  });
  const page = getHubWebContents(window);
  assert.ok(page);
  await once(page, 'did-finish-load');
  const view = Menu.getApplicationMenu()?.items.find(({ label }) => label === 'View');
  for (const item of view?.submenu?.items.slice(0, 2) ?? []) item.click({}, window, page);
  await until('both reloads', () => reloaded.length === 2);
  assert.deepEqual(reloaded, [url, url]);
  await closeAll();
});

test('shortcuts work on keyboards without Latin letters', () => {
  // A Latin letter that the key types wins over its position, as 'a' does on a French keyboard.
  // Cyrillic and Arabic letters, and the ';' and '/' of Greek and Hebrew layouts, fall back to the
  // physical key. The apostrophe and the dotless i stay as typed, and a named key becomes lower
  // case.
  const cases: [key: string, code: string, meant: string][] = [
    ['Q', 'KeyQ', 'q'],
    ['a', 'KeyQ', 'a'],
    ['\u0439', 'KeyQ', 'q'],
    ['\u0422', 'KeyN', 'n'],
    ['\u0636', 'KeyQ', 'q'],
    [';', 'KeyQ', 'q'],
    ['/', 'KeyQ', 'q'],
    ["'", 'KeyQ', "'"],
    ['\u0131', 'KeyR', '\u0131'],
    ['Enter', 'Enter', 'enter'],
  ];
  for (const [key, code, meant] of cases) assert.equal(shortcutKey({ key, code }), meant, key);
});
