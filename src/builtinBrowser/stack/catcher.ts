/**
 * The see-through page on top of a three-layer window: it is there while the pointer is over a part
 * of the Hub page that shows a tab, or while a button is held. Else the Hub page has the pointer.
 */
import { type Point, type Rectangle, screen, type WebContents } from 'electron';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import {
  getHubCatcherView,
  getHubClipView,
  getHubView,
  getHubWebContents,
  type HubWindow,
} from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import { placeAt } from '../viewTree.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { newCatcherState, toDip, type WcvCatcherState } from './catcherState.ts';

/**
 * Only sent from hideCatcher to the catcher's own page, and left out there with `noIpc`.
 */
const RESET_DRAG_CHANNEL = 'wcv:catcher-reset-drag';
const SET_CURSOR_CHANNEL = 'wcv:catcher-set-cursor';
/**
 * Goes to the Hub page from findPointer and from startProbe. Both take their request ids from
 * `probeSeq`, so one handler can tell the answers apart.
 */
const PROBE_CHANNEL = 'wcv:hub-probe-point';

/**
 * The position is relative to the window's content, like the slot bounds it is compared with.
 * `isHole` means that a tab shows at the point and nothing of the Hub page covers it.
 */
export interface HubCursorHoleState {
  dipX: number;
  dipY: number;
  isHole: boolean;
  reason?: 'pointermove' | 'stationary-overlay' | 'dragover';
}

export function liveCatcher(controller: WcvZOrderController, window: HubWindow): boolean {
  return !controller.disposed && !window.isDestroyed() && getHubCatcherView(window) !== null;
}

export function liveHub(
  _controller: WcvZOrderController,
  window: HubWindow,
): WebContents | undefined {
  const page = getHubWebContents(window);
  return page && !page.isDestroyed() ? page : undefined;
}

/**
 * Whatever waits for an answer notes `catcherEpoch` first and compares it here afterwards.
 * abortProbes raises the number, so an answer that was asked for before the catcher was hidden
 * can't act on what is shown later.
 */
export function isEpochLive(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  epoch: number,
): boolean {
  return !controller.disposed && !window.isDestroyed() && state.catcherEpoch === epoch;
}

/**
 * Drops both the wish to ask and the question already sent. An answer that still comes finds no
 * `recoveryProbe` with its id and is ignored.
 */
export function clearRecovery(_controller: WcvZOrderController, state?: WcvCatcherState): void {
  if (!state) return;
  state.needsRecoveryProbe = false;
  state.recoveryProbe = undefined;
}

/**
 * `slotBoundsDip` is the record of whether the catcher is shown: set by syncCatcher, cleared by
 * hideCatcher. The view itself isn't asked, so the two can differ until the next syncCatcher.
 */
export function isCatcherVisible(controller: WcvZOrderController, window: HubWindow): boolean {
  return controller.catcherStates.get(window)?.slotBoundsDip !== undefined;
}

/** Where the system's pointer is in the window. */
export function resolveLiveWindowCursorDip(
  _controller: WcvZOrderController,
  window: HubWindow,
): Point | undefined {
  if (window.isDestroyed()) return undefined;
  // A failure or a position that isn't finite becomes undefined, for which findPointer uses the
  // last reported position instead.
  try {
    const cursor = screen.getCursorScreenPoint();
    const origin = window.getContentBounds();
    // Both are screen positions, so their difference is the position in the window: a pointer at
    // (850, 400) with the content at (50, 100) gives (800, 300).
    const point = { x: toDip(cursor.x - origin.x), y: toDip(cursor.y - origin.y) };
    return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : undefined;
  } catch {
    return undefined;
  }
}

/** The tab that the catcher may cover. */
export function eligibleTab(
  controller: WcvZOrderController,
  window: HubWindow,
): WcvTabEntry | undefined {
  const { registry } = controller;
  const entry = registry
    .getEntriesForWindow(window)
    .find((candidate) => registry.isClipEntryRevealed(candidate));
  // Without an entry or bounds both sizes become 0, which the next line rejects along with empty
  // tabs.
  const { width = 0, height = 0 } = entry?.boundsDip ?? {};
  if (!entry || entry.htmlFullscreen || width <= 0 || height <= 0) return undefined;
  return controller.isElevationBlocked(entry, controller.ensureRecord(entry)) ? undefined : entry;
}

/** The shown catcher's state and the tab below it. `sync`: where the tab is now counts. */
export function catcherTarget(
  controller: WcvZOrderController,
  window: HubWindow,
  sync = false,
): { state: WcvCatcherState; entry: WcvTabEntry; slot: Rectangle } | undefined {
  // Without a shown catcher there is no target, and nothing is synced either. Callers must take
  // undefined to mean that their event has no tab to go to.
  const state = controller.catcherStates.get(window);
  if (!state?.slotBoundsDip || !controller.liveCatcher(window)) return undefined;
  const entry = controller.eligibleTab(window);
  const isCovered = entry !== undefined && covers(state, entry);
  // Without `sync` a tab that has merely moved isn't noticed, and the slot returned is where the
  // catcher was last placed.
  const hasMoved = sync && !isSameRectangle(entry?.boundsDip, state.slotBoundsDip);
  if (!isCovered || hasMoved) controller.syncCatcher(window);
  // Read after the sync, which may have moved the catcher to new bounds or hidden it. In the
  // latter case `slot` is undefined, and so is the result.
  const { slotBoundsDip: slot } = state;
  return isCovered && slot ? { state, entry, slot } : undefined;
}

/**
 * The key alone isn't enough: a tab can keep its key and get another page, for which the catcher
 * has to be hidden and shown anew.
 */
const covers = (state: WcvCatcherState, { tabKey, webContentsId }: WcvTabEntry): boolean =>
  state.visibleTabKey === tabKey && state.visibleWebContentsId === webContentsId;

/**
 * Two missing rectangles count as the same, a missing and a present one as different.
 */
const isSameRectangle = (a?: Rectangle, b?: Rectangle): boolean =>
  a?.x === b?.x && a?.y === b?.y && a?.width === b?.width && a?.height === b?.height;

/** Shows, moves or hides the catcher. `skip`: pages whose popups are dismissed already. */
export function syncCatcher(
  controller: WcvZOrderController,
  window: HubWindow,
  skip?: Set<number>,
  noHover = false,
): void {
  // Safe to repeat: if nothing has changed, no bounds are set and no hover is sent. Callers change
  // the state first, such as `lastKnownIsHole`, and then let this method draw the conclusions.
  const view = getHubCatcherView(window);
  if (!controller.liveCatcher(window) || !view) {
    if (!window.isDestroyed()) goWithoutCatcher(controller, window);
    return;
  }
  const page = controller.ensureCatcherHooks(window);
  const state = controller.catcherStates.get(window);
  // In this module only handleHubCursorHoleState creates the state, so nothing is shown before the
  // Hub page has first reported the pointer over a tab.
  if (!state) return;
  // If the catcher's page is gone, `entry` is undefined as well, and the next branch hides what is
  // still marked as shown.
  const entry = page && controller.eligibleTab(window);
  const slot = entry?.boundsDip;
  const isAttached = window.contentView.children.includes(view);
  const isCovered = entry !== undefined && covers(state, entry);
  // A held button or a press repeated in the Hub page keeps the catcher up although the pointer
  // has left the tab. Otherwise the rest of that press would be lost to it.
  const isElsewhere = !state.lastKnownIsHole && !controller.hasActiveHoldOrReplay(state);
  // A catcher that covers another tab is hidden first, never moved straight across. The old tab
  // thus gets its leave and its presses end before the new tab gets anything.
  if (!entry || !slot || isElsewhere || (state.slotBoundsDip && !isCovered)) {
    if (state.slotBoundsDip) {
      // The pointer may rest over the next tab, of which the Hub page has nothing new to report.
      if (!isCovered) state.needsRecoveryProbe = true;
      controller.hideCatcher(window, state, { skip });
    }
    // Reached in the same call that hid the catcher, too. The Hub page can then confirm the
    // resting pointer, and the catcher comes back over the next tab without a move of the mouse.
    if (slot && isAttached) findPointer(controller, window, state, slot);
    return;
  }
  if (!isAttached) {
    if (!state.slotBoundsDip) return;
    // Set before hiding, since hideCatcher clears `lastKnownIsHole` but leaves this flag alone.
    // The question goes out in a later sync, once the view is attached again.
    state.needsRecoveryProbe = true;
    controller.hideCatcher(window, state, { noIpc: true, skip });
    return;
  }

  placeOnTop(window, view);
  // Somebody else may have hidden it.
  if (!view.getVisible()) state.slotBoundsDip = undefined;
  // Read after the check above, so a view that somebody else has hidden goes through the whole
  // showing again.
  const wasShown = state.slotBoundsDip !== undefined;
  if (!isSameRectangle(slot, state.slotBoundsDip)) {
    // A copy, so that a later change to the entry's own rectangle still shows up as a difference
    // here.
    state.slotBoundsDip = { ...slot };
    view.setBounds(slot);
  }
  // From here on only for a catcher that appears. One that was shown already covers this very tab,
  // or it would have been hidden above.
  if (wasShown) return;
  state.visibleTabKey = entry.tabKey;
  state.visibleWebContentsId = entry.webContentsId;
  view.setVisible(true);
  const { lastCursorDip: cursor } = state;
  if (noHover || state.externalDrag || !cursor) return;
  // The tab has had no moves from the catcher yet, so it is told where the pointer is. With the
  // pointer at (340, 210) in the window and the slot at (300, 80), the tab gets (40, 130).
  controller.fireHover(entry.tabKey, cursor.x - slot.x, cursor.y - slot.y);
}

function goWithoutCatcher(controller: WcvZOrderController, window: HubWindow): void {
  // The state goes first, so that syncDragInterception finds none for this window when it decides
  // anew about each tab that still intercepts drags.
  controller.dropCatcherState(window);
  for (const entry of controller.registry.getEntriesForWindow(window)) {
    const rec = controller.tabStates.get(entry.tabKey);
    if (rec?.cdpAttached && rec.dragInterceptionEnabled) {
      void controller.syncDragInterception(entry, rec);
    }
  }
}

/** Directly above the tabs and the Hub view. */
function placeOnTop(window: HubWindow, catcher: Electron.View): void {
  const { contentView } = window;
  // The index is counted without the catcher, as its own place would shift the others. From [clip,
  // catcher, hub] the others are [clip, hub], the highest layer is 1 and the catcher belongs at 2.
  const others = contentView.children.filter((child) => child !== catcher);
  const layers = [getHubClipView(window), getHubView(window)].map((view) =>
    view ? others.indexOf(view) : -1,
  );
  const highest = Math.max(...layers);
  // If neither layer is in the window, the catcher goes to the very top.
  const index = highest < 0 ? others.length : highest + 1;
  // Leaves the views alone if the catcher is in its place already, which is the usual case in
  // repeated syncs.
  if (contentView.children[index] !== catcher) placeAt(contentView, catcher, index);
}

/** Asks the Hub page once about the resting pointer, if it is over the tab. */
function findPointer(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  slot: Rectangle,
): void {
  // While a press is under way the wish stays set, so a later sync asks instead.
  if (!state.needsRecoveryProbe || !controller.isPressIdle(state)) return;
  // Cleared before the checks below: if the pointer turns out to be beside the tab, the question
  // is dropped, not put off. The Hub page reports the pointer itself once it moves.
  state.needsRecoveryProbe = false;
  const pt = controller.resolveLiveWindowCursorDip(window) ?? state.lastCursorDip;
  const page = controller.liveHub(window);
  if (!pt || !page || !contains(slot, pt)) return;
  const requestId = ++state.probeSeq;
  // The point is kept because the answer carries only the id, and the epoch to recognise an answer
  // that comes after a hide.
  state.recoveryProbe = { requestId, epoch: state.catcherEpoch, pt };
  page.send(PROBE_CHANNEL, { requestId, dipX: pt.x, dipY: pt.y });
}

/**
 * The right and bottom edges are outside: a slot at x 300 with a width of 500 contains 300 but not
 * 800. Neighbouring tabs thus never both contain a point.
 */
const contains = ({ x, y, width, height }: Rectangle, point: Point): boolean =>
  point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;

/**
 * This is a full sync, so besides moving the catcher it may also show or hide it.
 */
export function syncCatcherSlotBounds(controller: WcvZOrderController, window: HubWindow): void {
  controller.syncCatcher(window);
}

export function hideCatcher(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  options: { noIpc?: boolean; noHover?: boolean; skip?: Set<number> } = {},
): void {
  const { noIpc, noHover, skip } = options;
  // Taken before they are cleared, as the rest of the method needs to know which tab was covered.
  const { visibleTabKey: tabKey, visibleWebContentsId: guestId, slotBoundsDip } = state;
  // From here on the catcher counts as hidden, before abortProbes runs callbacks. A probe that one
  // of them tries to start is refused for want of a slot.
  state.lastKnownIsHole = false;
  state.slotBoundsDip = undefined;
  state.visibleTabKey = undefined;
  state.visibleWebContentsId = undefined;
  controller.abortProbes(window, state);
  // For a catcher that wasn't shown, the call still voids probes, presses and drags, but touches
  // neither the view nor a tab.
  if (!slotBoundsDip || tabKey === undefined) return;

  const view = window.isDestroyed() ? null : getHubCatcherView(window);
  view?.setVisible(false);
  if (!noIpc && view && !view.webContents.isDestroyed()) view.webContents.send(RESET_DRAG_CHANNEL);
  // A move that still waits would otherwise reach the tab after it was left.
  if (noHover) controller.cancelQueuedHover(tabKey);

  const known = controller.registry.getEntry(tabKey);
  // The key may belong to another page by now, which must not get the old one's leave.
  const entry = known?.webContentsId === guestId ? known : undefined;
  if (!entry || entry.crashed || entry.guest.isDestroyed()) {
    const rec = controller.tabStates.get(tabKey);
    // A page that is gone can't give the focus back, so the flag is only cleared, and only in the
    // record of that same page.
    if (rec && rec.webContentsId === guestId) rec.pendingLeaveBlur = false;
    return;
  }
  // The tab first gets a move to (-1, -1), outside of the page, and only then loses the keyboard.
  // With `noHover` or in fullscreen there is no such move to wait for.
  const handBack = () => handKeyboardBack(controller, window, entry);
  if (noHover || entry.htmlFullscreen) handBack();
  else controller.fireHover(tabKey, -1, -1, 0, true, handBack);
  if (skip?.has(entry.webContentsId)) return;
  // Asked again at the time of dismissal: if the catcher is back by then, the popup may be one
  // that the user has just opened.
  const shouldStillDismiss = () => !controller.isCatcherVisible(window);
  dismissNativeGuestPopups(entry.guest, { onlyPopupControls: true, shouldStillDismiss });
}

/** What the end of the tab's focus grant left for the time when nothing covers the tab. */
function handKeyboardBack(
  controller: WcvZOrderController,
  window: HubWindow,
  entry: WcvTabEntry,
): void {
  const { tabKey, webContentsId, guest } = entry;
  const rec = controller.tabStates.get(tabKey);
  if (!rec?.pendingLeaveBlur || rec.webContentsId !== webContentsId) return;
  // Cleared before anything else is done, so that a second hide can't hand the keyboard back
  // twice.
  rec.pendingLeaveBlur = false;
  if (controller.disposed || window.isDestroyed() || guest.isDestroyed()) return;
  const hub = controller.liveHub(window);
  // The Hub page is left alone if it has the focus already, or if another visible tab was granted
  // it.
  if (hub && !hub.isFocused() && !controller.findFocusGrantedVisibleTab(window)) {
    // Only a page that has the focus can lose it.
    guest.focus();
    hub.focus();
  }
  controller.syncTabFocusEmulation(entry, rec);
}

/** Makes everything void that is under way for the catcher. */
export function abortProbes(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
): void {
  // Raised before the probes are settled below: their onSettle then finds its epoch over and
  // passes undefined on, whatever the answer was.
  state.catcherEpoch++;
  state.hoverProbeId = undefined;
  state.queuedHoverDip = undefined;
  state.recoveryProbe = undefined;
  state.deferredHover = undefined;
  state.deferredLeave = false;
  // Answers with a lower id than the newest question are out of date from now on. The one to the
  // newest itself is stopped by the epoch.
  state.latestAppliedProbeId = state.probeSeq;
  controller.resetPressChain(state);
  controller.cancelActiveDrags(state);
  controller.releaseActivePresses(window, state);
  // Settles from a copy, since each onSettle deletes its own probe, and a callback might add new
  // ones that this loop shouldn't end.
  for (const probe of [...state.pendingProbes.values()]) probe.onSettle(undefined, false);
}

export function dropCatcherState(controller: WcvZOrderController, window: HubWindow): void {
  const state = controller.catcherStates.get(window);
  if (!state) return;
  // Must come before the removal: held buttons and drags are known only through this state, and
  // would stay down in their pages.
  controller.abortProbes(window, state);
  controller.catcherStates.delete(window);
}

/** The pointer isn't over the tab any more: whatever goes on there ends. */
export function syncNonHole(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
): void {
  // A drag from outside has no press, so it is checked separately.
  if (!controller.isPressIdle(state) || state.externalDrag) {
    controller.resetPressChain(state);
    controller.cancelActiveDrags(state);
    controller.releaseActivePresses(window, state);
  }
  // The caller has set `lastKnownIsHole` to false, and with the presses ended too, this hides the
  // catcher.
  controller.syncCatcher(window);
}

/** The Hub page tells of the pointer while nothing covers it. */
export function handleHubCursorHoleState(
  controller: WcvZOrderController,
  window: HubWindow,
  { dipX, dipY, isHole, reason }: HubCursorHoleState,
): void {
  if (!controller.liveCatcher(window)) return;
  const point = { x: toDip(dipX), y: toDip(dipY) };
  const known = controller.catcherStates.get(window);
  if (!isHole) {
    // No state means that no catcher was shown, so there is nothing to leave.
    if (!known) return;
    known.lastCursorDip = point;
    // The report is newer than earlier questions. With `probeSeq` at 7, answers to 1 through 6 no
    // longer change `lastKnownIsHole`.
    known.latestAppliedProbeId = known.probeSeq;
    known.lastKnownIsHole = false;
    controller.clearRecovery(known);
    // While the chain has work that can't be cut short, the position is only noted and the catcher
    // stays for now.
    if (controller.canPreemptChain(known)) controller.syncNonHole(window, known);
    return;
  }

  controller.attachWindowHooks(window);
  const state = known ?? newCatcherState();
  controller.catcherStates.set(window, state);
  // Read before the sync: a catcher that appears there sends the first hover itself, and a second
  // one below would repeat it.
  const wasShown = state.slotBoundsDip !== undefined;
  // During a drag the tab gets drag events, and mouse moves in between would contradict them.
  const noHover = reason === 'dragover' || state.externalDrag !== undefined;
  state.lastCursorDip = point;
  state.latestAppliedProbeId = state.probeSeq;
  state.lastKnownIsHole = true;
  state.deferredLeave = false;
  controller.clearRecovery(state);
  controller.syncCatcher(window, undefined, noHover);
  // Read after the sync, which may have moved the catcher to another place or hidden it.
  const { slotBoundsDip: slot, visibleTabKey: tabKey } = state;
  if (noHover || !wasShown || !slot || tabKey === undefined) return;
  if (controller.isPressIdle(state)) {
    controller.fireHover(tabKey, point.x - slot.x, point.y - slot.y);
  }
}

export function handleHubProbePointResponse(
  controller: WcvZOrderController,
  window: HubWindow,
  { requestId, isHole }: { requestId: number; isHole: boolean },
): void {
  const state = controller.catcherStates.get(window);
  if (!state || !controller.liveCatcher(window)) return;
  const probe = state.pendingProbes.get(requestId);
  // A question from startProbe settles through its own callback. Any other id can only be that of
  // findPointer's question, or of one that is settled already and is ignored below.
  if (probe) {
    if (!isHole) controller.clearRecovery(state);
    probe.onSettle(isHole, true);
    return;
  }
  const { recoveryProbe } = state;
  if (recoveryProbe?.requestId !== requestId) return;
  state.recoveryProbe = undefined;
  if (!controller.isEpochLive(window, state, recoveryProbe.epoch)) return;
  applyAnswer(state, requestId, isHole);
  if (!isHole) {
    state.needsRecoveryProbe = false;
    return;
  }
  // The pointer's position at the time of the question, from which syncCatcher works out the first
  // hover when it shows the catcher.
  state.lastCursorDip = recoveryProbe.pt;
  if (controller.isPressIdle(state)) controller.syncCatcher(window);
}

/** Older answers say nothing new. */
function applyAnswer(state: WcvCatcherState, requestId: number, isHole: boolean): void {
  if (requestId < state.latestAppliedProbeId) return;
  state.latestAppliedProbeId = requestId;
  state.lastKnownIsHole = isHole;
}

/**
 * Asks the Hub page whether there is nothing over the tab at the point. Returns the request's id if
 * the question went out; without an answer in time `onTimeout` says what counts instead.
 */
export function startProbe(
  controller: WcvZOrderController,
  window: HubWindow,
  state: WcvCatcherState,
  point: Point,
  timeoutMs: number,
  onDone: (isHole: boolean | undefined) => void,
  onTimeout?: () => boolean,
  isDown = false,
): number | undefined {
  const page = controller.liveHub(window);
  // Here `onDone` isn't called at all. Callers recognise this by the missing id.
  if (controller.disposed || !state.slotBoundsDip || !page) return undefined;
  const epoch = state.catcherEpoch;
  const requestId = ++state.probeSeq;
  const onSettle = (answer: boolean | undefined, fromHubPage: boolean) => {
    // The answer, the timeout and abortProbes can all end a probe. Whichever comes first deletes
    // it, and the others stop here, so `onDone` runs just once.
    if (!state.pendingProbes.delete(requestId)) return;
    clearTimeout(timer);
    if (state.hoverProbeId === requestId) state.hoverProbeId = undefined;
    const isHole = controller.isEpochLive(window, state, epoch) ? answer : undefined;
    // What a timeout assumes is passed to `onDone` alone. Only a real answer may change what is
    // known about the pointer.
    if (fromHubPage && isHole !== undefined) applyAnswer(state, requestId, isHole);
    onDone(isHole);
  };
  const timer = setTimeout(() => onSettle(onTimeout?.(), false), timeoutMs);
  // Stored before the question is sent, so that the answer finds it.
  state.pendingProbes.set(requestId, { isDown, onSettle });
  page.send(PROBE_CHANNEL, { requestId, dipX: point.x, dipY: point.y });
  return requestId;
}

/** Follows the window's catcher page. Returns it once the hooks are in place. */
export function ensureCatcherHooks(
  controller: WcvZOrderController,
  window: HubWindow,
): WebContents | undefined {
  const page = controller.liveCatcher(window) ? getHubCatcherView(window)?.webContents : undefined;
  if (!page || page.isDestroyed()) return undefined;
  const { trackedCatcherContents, catcherStates, windowCatcherCursor } = controller;
  // Each page is hooked once, however often syncCatcher asks.
  if (trackedCatcherContents.has(page)) return page;
  trackedCatcherContents.add(page);

  // The window may have another catcher page by now, and late events of the old one must not
  // count.
  const isCurrent = () =>
    controller.liveCatcher(window) && getHubCatcherView(window)?.webContents === page;
  // A page that was loaded anew has lost its cursor.
  const onReady = () => {
    if (isCurrent()) controller.syncWindowCatcherCursor(window, true);
  };
  const onLoad = () => {
    if (isCurrent()) controller.syncCatcher(window);
  };
  const onGone = (_event: unknown, { reason }: { reason: string }) => {
    if (reason === 'clean-exit' || controller.disposed || window.isDestroyed()) return;
    // The window gives its catcher up after too many crashes, and has done so by now.
    const isGivenUp = getHubCatcherView(window) === null;
    const state = catcherStates.get(window);
    // Has to come before hideCatcher, which clears `slotBoundsDip`. The pointer may still rest
    // over the tab when the page is back.
    if (state?.slotBoundsDip && !isGivenUp) state.needsRecoveryProbe = true;
    // The page's process is gone, so no message is sent to it.
    if (state) controller.hideCatcher(window, state, { noIpc: true });
    if (!isGivenUp) return;
    controller.dropCatcherState(window);
    stop();
    controller.reconcileWindow(window, 'catcher-exhausted');
  };
  page.on('dom-ready', onReady);
  page.on('did-finish-load', onLoad);
  page.on('render-process-gone', onGone);
  const stop = controller.onWinClosed(window, () => {
    page.off('dom-ready', onReady);
    page.off('did-finish-load', onLoad);
    page.off('render-process-gone', onGone);
    trackedCatcherContents.delete(page);
    windowCatcherCursor.delete(window);
  });
  return page;
}

/** The tab whose cursor the catcher shows. All others forget theirs. */
export function findActiveCursorEntry(
  controller: WcvZOrderController,
  window: HubWindow,
): WcvTabEntry | undefined {
  const { registry, tabStates } = controller;
  const entries = registry.getEntriesForWindow(window);
  const active = entries.findLast((entry) => registry.isClipEntryRevealed(entry));
  // Only records of the page that the tab has now are reset. When a tab becomes active again, it
  // starts from the default until its page reports a cursor.
  for (const { tabKey, webContentsId } of entries) {
    const rec = tabStates.get(tabKey);
    if (tabKey !== active?.tabKey && rec?.webContentsId === webContentsId) {
      rec.guestCssCursor = 'default';
    }
  }
  return active;
}

export function syncWindowCatcherCursor(
  controller: WcvZOrderController,
  window: HubWindow,
  force = false,
): void {
  const page = controller.ensureCatcherHooks(window);
  if (!page) return;
  const active = controller.findActiveCursorEntry(window);
  const rec = active && controller.tabStates.get(active.tabKey);
  // Without an active tab both sides are undefined and equal, but then there is no record either,
  // and the cursor is the default one.
  const isCurrent = rec?.webContentsId === active?.webContentsId;
  const cursor = (isCurrent && rec?.guestCssCursor) || 'default';
  const shown = controller.windowCatcherCursor.get(window) ?? 'default';
  controller.windowCatcherCursor.set(window, cursor);
  // Sent only on a change, such as from "default" to "pointer", unless `force` says that the page
  // has forgotten what it was told.
  if (force || cursor !== shown) page.send(SET_CURSOR_CHANNEL, cursor);
}
