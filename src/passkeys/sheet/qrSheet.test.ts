/*
 * Opens the passkey sheet in real windows and checks its position, its texts and the ways it can
 * close. Most tests go through `open`, which returns the sheet's handle together with its window,
 * a way to run code in its page, and the number of times the user-closed callback ran. They share
 * one parent window, so a sheet must take its listeners off it when it closes. The last test
 * covers the page script that finds where a guest lies in its embedder.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { BaseWindow, BrowserWindow } from 'electron';
import { pressKeys } from '../../../shell/testing/index.ts';
import { checkNoPageIsLeft, startShell } from '../../../test/shell.ts';
import { pageCall } from '../../util/pageCall.ts';
import { getFocusedHubWindow, getHubWindows } from '../../windows/registry.ts';
import { createDefaultModalWindow, placeSheet } from './qrSheet.ts';

let stop: () => Promise<void>;
let parent: BaseWindow;
before(async () => {
  ({ stop } = await startShell());
  parent = new BaseWindow({ x: 100, y: 50, width: 800, height: 700 });
});
after(async () => {
  await checkNoPageIsLeft();
  await stop();
});

/** Opens a sheet, and waits until it is visible. */
async function open(rpId = 'example.com', over: BaseWindow | undefined = parent) {
  let closings = 0;
  const sheet = createDefaultModalWindow(rpId, '<svg></svg>', over, () => (closings += 1));
  // The newest window is taken to be the sheet, so nothing else may open a window at the same
  // time. It stays hidden until its page has loaded and the card is measured.
  const window = BaseWindow.getAllWindows().at(-1) as BrowserWindow;
  assert.ok(!window.isVisible());
  await once(window, 'show');
  const read = (code: string): Promise<string> => window.webContents.executeJavaScript(code);
  return { sheet, window, read, closings: () => closings };
}

test('the passkey sheet lies over the top of its tab, as far as the window allows', () => {
  const content = { x: 100, y: 50, width: 800, height: 700 };
  const height = 496;
  // The lowest y that keeps the sheet inside the window is 50 + 700 - 496 - 8 = 246. A tab at y
  // 190 would put it at 50 + 190 + 12 = 252, so it moves up to 246. A tab at y 300 starts at 350,
  // below that limit, and the sheet stays at the tab's top. A tab without a width is centred on
  // the window instead: 100 + (800 - 448) / 2 = 276.
  const cases: [tab: Parameters<typeof placeSheet>[2], x: number, y: number][] = [
    [undefined, 276, 62],
    [{ x: 200, y: 80, width: 600, height: 600 }, 376, 142],
    [{ x: 200, y: 80, width: 601, height: 600 }, 377, 142],
    [{ x: 200, y: 300, width: 600, height: 400 }, 376, 350],
    [{ x: 200, y: 190, width: 600, height: 400 }, 376, 246],
    [{ x: 200, y: 80, width: 0, height: 600 }, 276, 142],
  ];
  for (const [tab, x, y] of cases) assert.deepEqual(placeSheet(content, height, tab), { x, y });
});

test('the passkey sheet is as high as its card, and moves and closes with its window', async () => {
  const { sheet, window, read, closings } = await open();
  const height = Number(await read('document.getElementById("card").offsetHeight'));
  assert.deepEqual(window.getBounds(), { x: 276, y: 62, width: 448, height });
  // At 400 pixels the window is too low for the sheet, so y falls back to the window's own top,
  // 50, without the offset of 12.
  parent.setBounds({ x: 300, height: 400 });
  await once(parent, 'resize');
  assert.deepEqual(window.getBounds(), { x: 476, y: 50, width: 448, height });
  assert.ok(!getHubWindows().includes(window));
  assert.notEqual(getFocusedHubWindow(), window);
  sheet.close();
  await once(window, 'closed');
  // Closing through the handle doesn't count as closing by the user. Afterwards both methods of
  // the handle must still be harmless, as a late status may arrive when the window is gone.
  assert.equal(closings(), 0);
  assert.equal(parent.listenerCount('move') + parent.listenerCount('resize'), 0);
  sheet.updateStatus('late');
  sheet.close();
});

test('the passkey sheet escapes its texts, and closes on Escape', async () => {
  // The long id makes the card higher than the 720 pixels allowed, so the window keeps its default
  // height of 496.
  const { sheet, window, read, closings } = await open(`<b id="x">${'long '.repeat(400)}`);
  assert.equal(window.getBounds().height, 496);
  const status = 'document.getElementById("status").textContent';
  assert.match(await read(status), /has your passkey for <b id="x">long/);
  // This text would end a script element or a string literal if it were put into code unquoted.
  sheet.updateStatus('"</script><b>\u2028');
  assert.equal(await read(status), '"</script><b>\u2028');
  const names = 'Object.keys(window).filter((name) => /electron|log/i.test(name)).join()';
  assert.equal(await read(names), '');
  const closed = once(window, 'closed');
  pressKeys('Escape');
  await closed;
  assert.equal(closings(), 1);
});

test('the passkey sheet needs no parent window, and closes when its page crashes', async () => {
  const gone = new BaseWindow();
  gone.destroy();
  const { window, closings } = await open('example.com', gone);
  const closed = once(window, 'closed');
  // The page can't close itself any more, so the sheet has to react to the loss of its renderer
  // process.
  window.webContents.forcefullyCrashRenderer();
  await closed;
  assert.equal(closings(), 1);
});

test('an embedding page reports the position of its guest', async () => {
  const { webContents } = new BrowserWindow({ width: 800, height: 600 });
  const place = 'position:absolute;left:10.4px;top:20.6px;width:300px;height:200px';
  // Guest 1 is visible, and its fractions are rounded: 10.4 to 10 and 20.6 to 21. Guests 2 and 3
  // are hidden, 4 has no size, and 5 has no element at all; these give null.
  const styles = { 1: place, 2: `${place};visibility:hidden`, 3: `${place};display:none`, 4: '' };
  await webContents.loadURL('data:text/html,<body>');
  await webContents.executeJavaScript(`
    for (const [id, style] of Object.entries(${JSON.stringify(styles)})) {
      const webview = document.body.appendChild(document.createElement('webview'));
      Object.assign(webview, { getWebContentsId: () => Number(id) }).style = style;
    }`);
  const places = [1, 2, 3, 4, 5].map((id) =>
    webContents.executeJavaScript(pageCall('webviewPlace', id)),
  );
  const shown = { x: 10, y: 21, width: 300, height: 200 };
  assert.deepEqual(await Promise.all(places), [shown, null, null, null, null]);
  webContents.close();
});
