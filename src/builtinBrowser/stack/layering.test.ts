/*
 * Runs the layering of tabs on a real window and checks three results of each pass: the messages
 * sent to the Hub page, the order of the window's views, and whether the Hub view is transparent.
 * The tests change a tab's, entry's or window's state directly and then call `reconcile`, because
 * a change of state alone moves nothing. `showTab` builds a fresh window with one shown tab for
 * each test.
 */
import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import type { View } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { createWindow } from '../../windows/hubWindow.ts';
import { getHubView, getHubWebContents, hubWindowRecord } from '../../windows/registry.ts';
import { WcvBrowserRegistry } from '../browserRegistry.ts';
import { WcvZOrderController } from '../zOrderController.ts';

const SLOT = { x: 300, y: 50, width: 600, height: 500 };

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

/**
 * Opens a window with tab `a` shown in it, and returns helpers to run a pass and look at its
 * outcome. The window is destroyed when the test ends.
 */
async function showTab(t: TestContext) {
  const registry = new WcvBrowserRegistry();
  const controller = new WcvZOrderController(registry);
  const window = createWindow('data:text/html,Hub');
  const page = getHubWebContents(window);
  assert.ok(page);
  // A Hub page that loads later would hide its tabs and forget their overlays.
  await until('the Hub page', () => page.getURL() !== '' && !page.isLoading());
  // Replaces `send` before the tab is acquired, so messages to the Hub page are recorded and not
  // delivered.
  const sent = t.mock.method(page, 'send', () => {});
  t.after(() => {
    window.destroy();
  });
  // The tab key stays the same. Another partition makes the registry give the tab another page.
  const acquire = (partition = 'persist:hub-browser-test') =>
    registry.acquire(window, page, { tabKey: 'a', partition });
  await acquire();
  registry.show('a', SLOT, window);

  /** The changes of layers that the Hub page was sent since the last call, as "layer reason". */
  const news = () => {
    const calls = sent.mock.calls.map(({ arguments: [channel, state] }) => ({ channel, state }));
    // Clears the record, so that each call returns only what came after the one before.
    sent.mock.resetCalls();
    return calls
      .filter(({ channel }) => channel === 'wcv:z-order-changed')
      .map(({ state }) => `${state.zOrder} ${state.reason}`);
  };
  const reconcile = (reason: string) => {
    controller.reconcileWindow(window, reason);
    return news();
  };
  const isAboveHub = () => {
    // The distance between the two views in the window's list, where later children lie on top: 1
    // is directly above the Hub view, -1 directly below, and undefined means that the tab has no
    // view.
    const { children } = window.contentView;
    const view: View | undefined = registry.getEntry('a')?.view;
    return view && children.indexOf(view) - children.indexOf(getHubView(window) as View);
  };
  return { registry, controller, window, acquire, reconcile, isAboveHub };
}

test('a shown tab lies above the Hub view until something blocks it', async (t) => {
  const { registry, controller, window, reconcile, isAboveHub } = await showTab(t);
  // Given no replacement, the mock still calls the real method and just counts.
  const moves = t.mock.method(window.contentView, 'addChildView');
  const entry = registry.getEntry('a');
  assert.ok(entry);
  const tab = controller.tabOf(entry);
  assert.deepEqual(reconcile('tab-shown'), ['1 tab-shown']);
  assert.equal(isAboveHub(), 1);

  tab.overlayActive = true;
  assert.deepEqual(reconcile('overlay-active'), ['0 overlay-active']);
  assert.equal(isAboveHub(), -1);
  // The tab now lies below, so it can be seen only through a transparent Hub view.
  assert.ok(hubWindowRecord(window)?.isSeeThrough);
  moves.mock.resetCalls();
  // Nothing has changed since the last pass. The same layer sends no message, and a view that is
  // already on the right side is not moved, which matters because moving it costs it the focus.
  assert.deepEqual(reconcile('again'), []);
  assert.equal(moves.mock.callCount(), 0);

  // Back to layer 1, so that each blocker below is tested alone. This pass also takes its own
  // message off the record.
  tab.overlayActive = false;
  reconcile('free');
  // The reasons are kept in three places: on the tab, on its registry entry and on the window's
  // stack. Any one of them is enough to lower the tab.
  const blockers: ((blocks: boolean) => void)[] = [
    (blocks) => Object.assign(tab, { humanPromptOpen: blocks }),
    (blocks) => Object.assign(entry, { isAgentStepActive: blocks }),
    (blocks) => Object.assign(controller.stackOf(window), { isPortalOpen: blocks }),
  ];
  for (const block of blockers) {
    block(true);
    assert.deepEqual(reconcile('on'), ['0 on']);
    block(false);
    assert.deepEqual(reconcile('off'), ['1 off']);
  }

  // A hidden tab goes to layer 0 too, but nothing has to show through the Hub view any more.
  registry.hide('a');
  assert.deepEqual(reconcile('tab-hidden'), ['0 tab-hidden']);
  assert.equal(hubWindowRecord(window)?.isSeeThrough, false);
});

test('a new page for the same tab has no focus grant, but is still covered by the overlay', async (t) => {
  const { registry, controller, window, acquire } = await showTab(t);
  assert.equal(controller.getState('unknown'), undefined);
  const tab = controller.tabOf(registry.getEntry('a')!);
  // Sets both on the old page's tab, to see which of them outlives the change of page.
  Object.assign(tab, { overlayActive: true, hasFocusGrant: true });
  await acquire('persist:hub-browser-other');
  const { overlayActive, userElevationLatch } = controller.getState('a')!;
  // The overlay belongs to the tab key and carries over. The focus grant was given to the old page
  // and ends with it, and the old tab object is no longer live.
  assert.deepEqual([overlayActive, userElevationLatch, tab.isLive], [true, false, false]);
  // Disposing of the tab, unlike changing its page, forgets the overlay: the same key starts
  // uncovered after the pass.
  registry.dispose('a');
  controller.reconcileWindow(window, 'disposed');
  await acquire();
  assert.equal(controller.getState('a')?.overlayActive, false);
});
