/*
 * Crashes the catcher's page on purpose and checks where its view and listeners end up, then tries
 * to navigate it away. `openWindow` builds a window with layers below and above the catcher's
 * place and returns the expected order. The crash tests replace `setTimeout` by a mock once the
 * page has loaded, so pauses pass by `tick`, while page events and `setImmediate` stay real. One
 * shell serves all tests, and each test closes its own window.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { BaseWindow, View, type WebContents, WebContentsView } from 'electron';
import { WebContents as ShellContents } from '../../shell/testing/index.ts';
import { startShell } from '../../test/shell.ts';
import { attachCatcher } from './catcher.ts';
import { getHubCatcherView, registerHubWindow } from './registry.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

async function openWindow() {
  const window = new BaseWindow();
  const record = registerHubWindow(window);
  const [clip, hub, catcher, overlay] = [
    new View(),
    new WebContentsView(),
    new WebContentsView(),
    new View(),
  ];
  // Must come before `attachCatcher`, which looks up these two views to find its layer. They get
  // indexes 0 and 1, so the catcher goes to 2 and pushes the overlay to 3.
  Object.assign(record, { clipView: clip, hubView: hub });
  for (const view of [clip, hub, overlay]) window.contentView.addChildView(view);
  attachCatcher(window, catcher);
  await once(catcher.webContents, 'did-finish-load');
  const layers = () => window.contentView.children;
  const close = () => {
    // Destroying a `BaseWindow` doesn't end the pages of its views. The catcher closes its own
    // page on `closed`, so the Hub's is left to close here.
    hub.webContents.close();
    window.destroy();
  };
  return { window, hub, catcher, layers, expected: [clip, hub, catcher, overlay], close };
}

async function crash(contents: WebContents) {
  // Listens before the crash is requested, so that the event can't be missed.
  const gone = once(contents, 'render-process-gone');
  ShellContents.pageOf(contents as unknown as ShellContents).post('Page.crash');
  await gone;
}

test('a crashed catcher is reloaded after growing pauses, and removed at the fourth crash', async (t) => {
  const { window, catcher, layers, expected, close } = await openWindow();
  assert.deepEqual(layers(), expected);
  const contents = catcher.webContents;
  t.mock.timers.enable({ apis: ['setTimeout'] });

  for (const delay of [100, 500, 2_000]) {
    catcher.setVisible(true);
    await crash(contents);
    assert.ok(!layers().includes(catcher) && !catcher.getVisible());
    // The z-order controller may not know of the crash yet.
    catcher.setBounds({ x: 0, y: 0, width: 9, height: 9 });
    catcher.setVisible(true);
    // Other listeners must find the catcher's view in its place.
    const found = new Promise<[View[], boolean, number]>((resolve) => {
      // Registered after the catcher's own listener, so it runs second. It reads the state within
      // the event, before anything later could correct it.
      contents.once('did-finish-load', () => {
        resolve([layers(), catcher.getVisible(), catcher.getBounds().width]);
      });
    });
    // Stops one millisecond short, at 99 of 100 in the first round. The real `setImmediate` then
    // gives an early reload the chance to show itself.
    t.mock.timers.tick(delay - 1);
    await setImmediate();
    assert.ok(contents.isCrashed());
    t.mock.timers.tick(1);
    const [places, ...place] = await found;
    assert.ok(places.every((view, index) => view === expected[index]));
    // The view was shown with a width of 9 while the page was gone, so this holds only if the
    // return hides it again.
    assert.deepEqual(place, [false, 0]);
  }
  // Three crashes have used up the three pauses. The fourth finds none, so the record loses its
  // catcher and the listeners are removed.
  await crash(contents);
  assert.equal(getHubCatcherView(window), null);
  t.mock.timers.tick(10_000);
  assert.ok(!layers().includes(catcher));
  assert.equal(contents.listenerCount('will-navigate'), 0);
  close();
  // The listener on the window's `closed` outlives the removal of those on the page, so the page
  // is still closed.
  await once(contents, 'destroyed');
});

test('after a while without a crash the catcher is reloaded after the first pause again', async (t) => {
  const { catcher, layers, expected, close } = await openWindow();
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // In the second round 100 ms are enough only because the 5,000 ms before have reset the count.
  // Otherwise the pause would be 500 ms and `reloaded` would never resolve.
  for (let n = 0; n < 2; n++) {
    await crash(catcher.webContents);
    const reloaded = once(catcher.webContents, 'did-finish-load');
    t.mock.timers.tick(100);
    await reloaded;
    await setImmediate();
    t.mock.timers.tick(5_000);
    await setImmediate();
  }
  assert.deepEqual(layers(), expected);
  close();
});

test("the catcher's page can't navigate", async () => {
  const { catcher, close } = await openWindow();
  const contents = catcher.webContents;
  const address = contents.getURL();
  const opened = await contents.executeJavaScript(`
    location.href = 'https://elsewhere.example/';
    document.body.append(Object.assign(document.createElement('iframe'), { src: 'https://elsewhere.example/' }));
    open('https://elsewhere.example/') !== null`);
  assert.equal(opened, false);
  // Gives a navigation that wasn't stopped the time to change the address.
  await contents.executeJavaScript('new Promise((resolve) => setTimeout(resolve, 50))');
  assert.equal(contents.getURL(), address);
  close();
});

test('a catcher whose reload fails still has its place, or the top one in a window without other views', async (t) => {
  const { window, catcher, layers, close } = await openWindow();
  // The last assertion needs a record without `clipView` and `hubView` here: with neither found,
  // the catcher goes above the overlay instead of below it.
  registerHubWindow(window).catcherView = catcher;
  t.mock.timers.enable({ apis: ['setTimeout'] });
  await crash(catcher.webContents);
  t.mock.method(catcher.webContents, 'reload', () => {
    throw new Error('no renderer');
  });
  // The reload throws within this tick, and the view is put back in the same call, so there is no
  // event to wait for.
  t.mock.timers.tick(100);
  assert.equal(layers().at(-1), catcher);
  close();
});
