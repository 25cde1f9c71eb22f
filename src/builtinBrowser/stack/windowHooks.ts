/*
 * Ties a view stack controller to the events of its windows and tabs. The functions keep no state
 * of their own and work on the controller's maps and sets. Registry events lead to a reconcile or
 * to a tab's settings being synced again, and events of a Hub page withdraw focus grants or
 * elevation blockers. Whatever is subscribed here leaves an undo callback in `disposers`, which
 * `dispose` runs at the end.
 */
import { type Point, screen, type WebContents } from 'electron';
import { onGuestAgentControlArmed } from '../../guest/agentControl.ts';
import {
  getHubCatcherView,
  getHubClipView,
  getHubView,
  getHubWebContents,
  type HubWindow,
} from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { WindowCatcher } from './catcher.ts';
import { toDip } from './catcherState.ts';

/** Reconciles whenever the registry tells of a change that matters. */
export function followRegistry(controller: WcvZOrderController): void {
  const { registry, disposers } = controller;
  const subscriptions = [
    registry.onHtmlFullscreenChanged((entry, active) =>
      controller.handleHtmlFullscreenChanged(entry, active),
    ),
    registry.onClipVisibilityChanged((window, reason) =>
      controller.reconcileWindow(window, reason),
    ),
    registry.onTabAcquired((entry) => receiveTab(controller, entry)),
    // Highlights may not get into the agent's pictures.
    onGuestAgentControlArmed((guestId) => {
      const tabKey = registry.getEntryByWebContentsId(guestId)?.tabKey;
      if (tabKey && registry.hasActiveFind(tabKey)) registry.stopFind(tabKey, 'clearSelection');
    }),
  ];
  // Kept in the same set as the callbacks of `onWinClosed`, so `dispose` ends both kinds in one
  // loop.
  for (const unsubscribe of subscriptions) disposers.add(unsubscribe);
}

/** A tab is new in its window. */
async function receiveTab(controller: WcvZOrderController, entry: WcvTabEntry): Promise<void> {
  const { tabKey, parentWindow } = entry;
  const known = controller.tabStates.get(tabKey);
  const hasClip = getHubClipView(parentWindow) !== undefined;
  // A hidden tab with a record may bring state from its former window. Its cursor is reset, and a
  // raised or latched tab gets a reconcile.
  if (!entry.visible && known) {
    known.guestCssCursor = 'default';
    if (known.focusEmulationEnabled && !hasClip) await controller.syncFocusEmulation(entry, known);
    if (known.zOrder === 1 || known.userElevationLatch) {
      controller.reconcileWindow(parentWindow, 'tab-reparented');
    }
  }
  // A clip view or an existing override calls for a viewport, a catcher view for a record alone.
  // With none of the three no record is made, and `rec` may be undefined.
  const needsViewport = hasClip || controller.viewportOverrides.has(tabKey);
  const needsRecord = needsViewport || getHubCatcherView(parentWindow) !== null;
  const rec = needsRecord ? controller.ensureRecord(entry) : known;
  if (rec?.cdpAttached) await controller.syncDragInterception(entry, rec);
  if (needsViewport && !controller.isCrashedClipEntry(entry)) {
    await controller.applyViewportOverride(entry);
  }
}

/** Follows the window's Hub page, from the first time that the controller meets the window. */
export function attachWindowHooks(controller: WcvZOrderController, window: HubWindow): void {
  if (controller.disposed) return;
  // Comes before the check of `trackedWindows`, so a later call can still create a catcher that
  // the first one couldn't.
  controller.catcherOf(window);
  const page = getHubWebContents(window);
  if (!page || controller.trackedWindows.has(window)) return;
  controller.trackedWindows.add(window);

  const unlessClosed = (react: () => void) => () => {
    if (!window.isDestroyed()) react();
  };
  const onFocus = unlessClosed(() => controller.revokeWindowFocusGrants(window));
  const onGone = unlessClosed(() =>
    controller.clearWindowElevationBlockers(window, 'hub-render-process-gone'),
  );
  const onReload = unlessClosed(() =>
    controller.clearWindowElevationBlockers(window, 'hub-reload'),
  );
  // Subframe navigations and moves within the document, such as a new hash, leave the Hub page
  // loaded, so they clear nothing.
  const onNavigation = (details: { isMainFrame: boolean; isSameDocument: boolean }) => {
    if (details.isMainFrame && !details.isSameDocument) onReload();
  };
  page.on('focus', onFocus);
  page.on('did-start-navigation', onNavigation);
  page.on('render-process-gone', onGone);
  // This also runs when the controller ends while the window stays open. `off` needs the same
  // function objects as `on`, hence the constants above.
  controller.onWinClosed(window, () => {
    page.off('focus', onFocus);
    page.off('did-start-navigation', onNavigation);
    page.off('render-process-gone', onGone);
    controller.windowHubHiddenForFullscreen.delete(window);
  });
}

/** The catcher of a three-layer window, which is followed from the first call on. */
export function catcherOf(
  controller: WcvZOrderController,
  window: HubWindow,
): WindowCatcher | undefined {
  const { catchers, disposed } = controller;
  const page = disposed || window.isDestroyed() ? null : getHubCatcherView(window)?.webContents;
  if (!page) return undefined;
  const known = catchers.get(window);
  // A catcher made earlier is returned even if its page is destroyed, but a new one needs a live
  // page.
  if (known || page.isDestroyed()) return known;
  const catcher = new WindowCatcher(controller, window, page);
  catchers.set(window, catcher);
  return catcher;
}

/** Brings the catcher in line with the tabs. `skip`: pages whose popups are dismissed already. */
export function syncCatcher(
  controller: WcvZOrderController,
  window: HubWindow,
  skip?: Set<number>,
): void {
  const catcher = controller.catcherOf(window);
  if (catcher) return catcher.sync(skip);
  if (window.isDestroyed()) return;
  // No catcher can be had now, so one left in the map is ended, and tabs with drag interception on
  // are synced again.
  controller.catchers.get(window)?.end();
  for (const entry of controller.registry.getEntriesForWindow(window)) {
    const rec = controller.tabStates.get(entry.tabKey);
    if (rec?.cdpAttached && rec.dragInterceptionEnabled) {
      void controller.syncDragInterception(entry, rec);
    }
  }
}

/**
 * A destroyed page counts as none, so callers need to check for undefined only.
 */
export function liveHub(
  _controller: WcvZOrderController,
  window: HubWindow,
): WebContents | undefined {
  const page = getHubWebContents(window);
  return page && !page.isDestroyed() ? page : undefined;
}

/** Where the system's pointer is in the window. */
export function resolveLiveWindowCursorDip(
  _controller: WcvZOrderController,
  window: HubWindow,
): Point | undefined {
  if (window.isDestroyed()) return undefined;
  try {
    const cursor = screen.getCursorScreenPoint();
    const origin = window.getContentBounds();
    // With the pointer at 500,300 on the screen and the content starting at 100,50, `toDip` gets
    // 400 and 250. Left of or above the content the differences are negative.
    const point = { x: toDip(cursor.x - origin.x), y: toDip(cursor.y - origin.y) };
    return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : undefined;
  } catch {
    return undefined;
  }
}

/** Runs the callback once: when the window closes, the controller ends, or the result is called. */
export function onWinClosed(
  controller: WcvZOrderController,
  window: HubWindow,
  callback: () => void,
): () => void {
  const run = () => {
    // `delete` returns true only the first time, so whichever trigger comes first wins and the
    // others do nothing.
    if (!controller.disposers.delete(run)) return;
    window.off('closed', run);
    callback();
  };
  controller.disposers.add(run);
  window.on('closed', run);
  return run;
}

/**
 * Ends the controller; a second call returns at once. The order matters: catchers are hidden while
 * `disposed` is still false, because `catcherOf` gives nothing afterwards. The flag is set before
 * the undo callbacks run, so none of them can attach a window again. Input queues are cleared
 * while `tabStates` still holds the records.
 */
export function dispose(controller: WcvZOrderController): void {
  if (controller.disposed) return;
  const { catchers, windowHubHiddenForFullscreen, disposers, tabStates } = controller;
  for (const catcher of catchers.values()) catcher.hide({ noHover: true });
  // Without this, a Hub view hidden for a fullscreen tab would stay invisible in a window that
  // outlives the controller.
  for (const window of windowHubHiddenForFullscreen) {
    if (!window.isDestroyed()) getHubView(window)?.setVisible(true);
  }
  windowHubHiddenForFullscreen.clear();
  controller.disposed = true;
  for (const rec of tabStates.values()) controller.clearTabInputQueues(rec);
  // Loops over a copy, since callbacks made by `onWinClosed` delete themselves from the set.
  for (const undo of [...disposers]) undo();
  disposers.clear();
  tabStates.clear();
  controller.viewportOverrides.clear();
}
