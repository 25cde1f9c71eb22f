/*
 * Runs real tabs in a shell and follows what happens to a tab's bounds, its listeners and its
 * window when a page enters or leaves fullscreen. The first test emits the fullscreen events
 * itself and counts the scripts sent to the page; the second lets a page really request fullscreen
 * and also reads the window state that was saved. The shell and the silent server start before the
 * tests and are shared by them.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { after, before, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { WebContents, WebSource } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import { flushTrackedWindowState, readPersistedWindowState } from '../../windows/windowState.ts';

/** A server that accepts connections and never answers. */
const silent = createServer();
let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system choose a free one, which is read back later from `address()`.
  await once(silent.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  silent.close();
  await stop();
});

test('a tab in fullscreen fills its window until something covers it or its page navigates', async (t) => {
  const { registry, controller, window, acquire, show } = openTabWindow(t);
  const entry = await acquire('a');
  const { guest, view } = entry;
  const news: boolean[] = [];
  registry.onHtmlFullscreenChanged((_entry, entered) => news.push(entered));
  // The mock keeps the scripts from running, so the count shows requests to the page and not its
  // reaction.
  const asked = t.mock.method(guest, 'executeJavaScriptInIsolatedWorld', async () => {});
  /** The changes that listeners got, and how often the page was told to leave fullscreen. */
  const outcome = () => {
    // The scripts are the second argument of the call, after the id of the isolated world.
    const times = asked.mock.calls.filter(({ arguments: [, scripts = []] }) =>
      scripts.some(({ code }: WebSource) => code.includes('exitFullscreen')),
    ).length;
    // Both records are emptied, so each call tells only what happened since the one before.
    asked.mock.resetCalls();
    return [news.splice(0), times];
  };
  const enter = () => guest.emit('enter-html-full-screen');
  /** Needed first, as a page is told to leave only when it has loaded. */
  const loaded = () => until('the page', () => !guest.isLoading());

  await loaded();
  enter();
  // The tab never counted as being in fullscreen, so listeners hear nothing, yet the page is still
  // told to leave.
  assert.deepEqual(outcome(), [[], 1], 'a hidden tab can not enter fullscreen');
  show('a');
  const slot = view.getBounds();
  enter();
  // Listening starts before the bounds change, or the event could be missed.
  const resized = once(window, 'resize');
  window.setBounds({ width: 900, height: 700 });
  await resized;
  assert.deepEqual(outcome(), [[true], 0]);
  assert.deepEqual(view.getBounds(), { x: 0, y: 0, width: 900, height: 700 });
  window.emit('leave-html-full-screen');
  assert.deepEqual(outcome(), [[false], 1]);
  assert.deepEqual(view.getBounds(), slot);

  enter();
  await guest.loadURL('data:text/html,next');
  // The page that was in fullscreen is gone after the navigation, so there is nobody to ask:
  // listeners hear of the end, and no script is sent.
  assert.deepEqual(outcome(), [[true, false], 0]);

  await loaded();
  controller.setPortalOverlayOpen(window, true);
  enter();
  assert.deepEqual([outcome()[1], entry.htmlFullscreen], [1, false], 'nor can a covered one');
  assert.deepEqual(view.getBounds(), slot);
});

test('a window leaves fullscreen with the tab that brought it there, unless the user had it so before', async (t) => {
  const { registry, window, acquire, show } = openTabWindow(t);
  const page = 'data:text/html,<button>';
  const fill = async () => {
    const { guest } = await acquire('a', { initialUrl: page });
    show('a');
    await until('fullscreen', async () => {
      // The `true` counts the call as a user gesture, without which the browser refuses the
      // request. `until` repeats it until the tab has entered.
      await guest.executeJavaScript('void document.body.requestFullscreen()', true);
      return registry.getEntry('a')?.htmlFullscreen;
    });
    assert.ok(window.isFullScreen());
    // Writes the fullscreen state out now, so that a later `false` proves it was replaced.
    flushTrackedWindowState(window);
    return guest;
  };
  const hideWhileItLoads = (guest: WebContents) => {
    // The server never answers, so the tab is hidden while a navigation is pending and the window
    // can't count on the page's help to leave fullscreen.
    const { port } = silent.address() as AddressInfo;
    void guest.loadURL(`http://127.0.0.1:${port}/`).catch(() => {});
    registry.hide('a');
  };
  for (const end of [() => registry.dispose('a'), hideWhileItLoads]) {
    end(await fill());
    assert.equal(window.isFullScreen(), false);
    assert.equal(
      readPersistedWindowState().isFullScreen,
      false,
      'nor will the next window open in fullscreen',
    );
    // Clears away the tab that was only hidden, so the next round starts with a new one under the
    // same key.
    registry.dispose('a');
  }
  // Here the window is in fullscreen before the tab is, so ending the tab must leave it there, on
  // screen and in the saved state.
  window.setFullScreen(true);
  await once(window, 'enter-full-screen');
  await setImmediate();
  await fill();
  registry.dispose('a');
  assert.ok(window.isFullScreen());
  flushTrackedWindowState(window);
  assert.ok(readPersistedWindowState().isFullScreen);
});
