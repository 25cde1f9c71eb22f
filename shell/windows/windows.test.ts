/*
 * Checks how windows close, change shape and report faults, in a shell that is started once for
 * all tests and stopped after them. The tests share the list of windows and the list of faults, so
 * each one leaves no window open at its end.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { BaseWindow, BrowserWindow, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { state } from '../state.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test("a page's beforeunload keeps its window open, unless the application overrules it", async () => {
  const window = new BrowserWindow({ show: false });
  const { webContents: page } = window;
  await page.loadURL('data:text/html,<body onbeforeunload="return false">');
  // The second argument makes this count as a user gesture. Chromium ignores beforeunload on a
  // page that the user hasn't interacted with.
  await page.executeJavaScript('1', true);
  // Listening starts before the close, so the event can't be missed.
  const asked = once(page, 'will-prevent-unload');
  window.close();
  await asked;
  assert.ok(!window.isDestroyed());
  // The answer shows that the page still runs scripts after it refused to unload.
  assert.equal(await page.executeJavaScript('2'), 2);
  // Preventing this event overrules the page, so the second close goes through.
  page.once('will-prevent-unload', (event) => event.preventDefault());
  const gone = Promise.all([once(window, 'closed'), once(page, 'destroyed')]);
  window.close();
  await gone;
});

test('a window emits its closed event at once, and can be destroyed while it closes', () => {
  const window = new BaseWindow();
  const news: string[] = [];
  // This takes the window out of state.windows in the middle of close, which must then not finish
  // a second time.
  window.on('close', () => window.destroy());
  window.on('closed', () => news.push(`closed ${window.isDestroyed()}`));
  window.close();
  // There is no await before this, so the event must have come during close. The single entry
  // shows that it came once and that isDestroyed was already true.
  assert.deepEqual(news, ['closed true']);
});

test('a maximized window is maximized again after fullscreen', async () => {
  const window = new BaseWindow();
  window.maximize();
  for (const on of [true, false]) {
    // The event is put off with later, so a listener attached after this call is still in time.
    window.setFullScreen(on);
    await once(window, on ? 'enter-full-screen' : 'leave-full-screen');
  }
  assert.ok(window.isMaximized());
  window.destroy();
});

test('a modal window that is open when its parent is destroyed is reported as a fault', () => {
  for (const ends of ['parent', 'child'] as const) {
    const parent = new BaseWindow();
    const child = new BaseWindow({ parent, modal: true });
    const first = { parent, child }[ends];
    first.destroy();
    // splice also empties the shared list, so the fault of the first round isn't counted in the
    // second.
    const faults = state.faults.splice(0);
    // A child that is destroyed first has left its parent's set, so destroying it yields no fault.
    assert.equal(faults.length, ends === 'parent' ? 1 : 0);
  }
  // In the second round the parent is still open.
  for (const window of BaseWindow.getAllWindows()) window.destroy();
});

test("a view whose page is gone can't be added to a window", async () => {
  const view = new WebContentsView();
  // Taken now, because view.webContents is undefined once the page is gone.
  const { webContents: page } = view;
  page.close();
  assert.ok(!page.isDestroyed(), 'it takes a moment');
  await once(page, 'destroyed');
  const { contentView } = new BaseWindow();
  assert.throws(() => contentView.addChildView(view), /destroyed child view/);
  for (const window of BaseWindow.getAllWindows()) window.destroy();
});
