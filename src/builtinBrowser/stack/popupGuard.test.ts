/*
 * Checks that a tab below the Hub page opens no native popups, while one that the user sees on top
 * may. A local server provides a page with a list and a frame with another. The tests move the tab
 * between layers, send mouse events through the controller and read the outcome from the page: the
 * computed style of its lists, variables set by its handlers, or the number of open inputs. Layer
 * changes reach the frames asynchronously, hence the polling with `until`.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { WebContents, WebFrameMain } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import { POPUP_GUARD_ISOLATED_WORLD_ID } from '../../guest/scripts/isolatedWorlds.ts';

const LIST = '<select><option>1</select>';
/**
 * `landed` proves that the mouse reached the label, and `opened` that the click was passed on to
 * the colour input.
 */
const PICKER = `<label style="position:fixed;inset:0" onmouseup="landed = true">Colour
  <input type=color onclick="opened = true"></label>`;

/** A page that opens pickers by its own button. */
const BUTTON = `<button style="position:fixed;inset:0"
  onclick="for (const input of document.querySelectorAll('input')) input.showPicker(), shown = true">
  </button><input type=date><input type=color>`;

/**
 * The frame gets the bare list without a further frame, so the nesting ends there.
 */
const site = createServer(({ url }, response) => {
  response.setHeader('content-type', 'text/html');
  response.end(url === '/frame' ? LIST : `${LIST}<iframe src=/frame></iframe>`);
});
let stop: () => Promise<void>;
let initialUrl: string;
before(async () => {
  ({ stop } = await startShell());
  await once(site.listen(0, '127.0.0.1'), 'listening');
  initialUrl = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
});
after(async () => {
  // Connections kept alive by the pages would otherwise hold the server open.
  site.close().closeAllConnections();
  await stop();
});

type Frame = Pick<WebFrameMain, 'executeJavaScript'>;

test('lists of a tab below the Hub page open within the page, in all its frames', async (t) => {
  const { controller, acquire, show } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl });
  const lists = (frames: Frame[]) =>
    Promise.all(
      frames.map((frame) =>
        frame.executeJavaScript('getComputedStyle(document.querySelector("select")).appearance'),
      ),
    );
  // Frames are looked up anew at each attempt, because a reload replaces the document and its
  // frames.
  const become = (appearance: string) =>
    until(`lists of appearance ${appearance}`, async () =>
      (await lists(guest.mainFrame.framesInSubtree)).every((one) => one === appearance),
    );
  controller.getState('a');
  await become('base-select');
  show('a');
  await become('auto');
  controller.setOverlayActive('a', true);
  await become('base-select');
  // A new document starts without the styles of the old one, so they must be put in again although
  // the layer stays the same.
  guest.reload();
  await once(guest, 'did-stop-loading');
  await become('base-select');
});

test('a tab below the Hub page opens no picker, also after `document.open`', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl });
  // `document.open` drops the guard's listeners, which have to be back before the press below. The
  // markup is quoted as a string literal for the script.
  const write = (page: string) =>
    `void (${page}.document.open(), ${page}.document.write(${JSON.stringify(PICKER)}))`;
  const frame = '<iframe style="position:fixed;inset:0;width:100%;height:100%"></iframe>';
  // One case rewrites a child frame, the other the main document. Each names the frame whose
  // variables tell the result.
  const cases: [string, (page: WebContents) => Frame][] = [
    [
      `document.body.innerHTML = '${frame}', ${write('frames[0]')}`,
      (page) => page.mainFrame.frames[0]!,
    ],
    [write('window'), (page) => page],
  ];
  for (const [code, frameOf] of cases) {
    await guest.executeJavaScript(code);
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const event = { type, x: 90, y: 90, button: 'left', clickCount: 1 } as const;
      await controller.dispatchMouseEvent('a', event);
    }
    const felt = await frameOf(guest).executeJavaScript('[window.landed, window.opened]');
    // The mouse arrived, but the click was cancelled before the label could hand it to the input,
    // so `opened` was never set.
    assert.deepEqual(felt, [true, undefined], code);
  }
});

test("a page's own button opens a picker only while the user sees the page above the Hub", async (t) => {
  const { controller, acquire, show } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl });
  await guest.executeJavaScript(`document.body.innerHTML = ${JSON.stringify(BUTTON)}; 0`);
  const openAfterClick = async () => {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const event = { type, x: 90, y: 90, button: 'left', clickCount: 1 } as const;
      await controller.dispatchMouseEvent('a', event);
    }
    // `shown` is set after `showPicker` has returned, so reading it also proves that the call did
    // not throw. A suppressed picker looks to the page like a successful call: `[true, false]`.
    return guest.executeJavaScript('[shown, document.querySelectorAll("input:open").length > 0]');
  };
  assert.deepEqual(await openAfterClick(), [true, false]);
  show('a');
  // The page overwrites its own event functions. Opening a picker must not depend on them.
  await guest.executeJavaScript('void (CustomEvent = dispatchEvent = () => {})');
  await until('an open picker', async () => (await openAfterClick())[1]);
});

test('a frame that loads does not run the popup guard again in the others', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl });
  controller.getState('a');
  const run = (code: string) =>
    guest.executeJavaScriptInIsolatedWorld(POPUP_GUARD_ISOLATED_WORLD_ID, [{ code }]);
  // The guard's first run also sets the flag, so it has to be over before the counting starts.
  await until('the guard', () => run('window.__wcvSuppressNativePopups'));
  // Each run of the guard assigns this flag first, even when its listeners are already installed.
  // The setter therefore counts runs, while the getter keeps suppression on.
  await run(`void (times = 0, Object.defineProperty(window, '__wcvSuppressNativePopups', {
    get: () => true, set: () => void times++ }))`);
  await guest.executeJavaScript(`Promise.all(Array.from({ length: 9 }, () => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/frame' });
    document.body.append(frame);
    return new Promise((resolve) => (frame.onload = () => resolve()));
  })).then(() => {})`);
  const isGuarded = (frame: Frame) =>
    frame.executeJavaScript('getComputedStyle(document.querySelector("select")).appearance');
  const last = guest.mainFrame.frames.at(-1)!;
  // Styles in the last frame show that its own setup has taken place, so the count is not read too
  // early.
  await until('the last frame', async () => (await isGuarded(last)) === 'base-select');
  assert.equal(await run('times'), 0);
});
