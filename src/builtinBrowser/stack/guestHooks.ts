/** What the controller hears of a tab's page: the user's gestures, its cursor, its life. */
import type { Event, Input, MouseInputEvent, WebContents } from 'electron';
import { getHubCatcherView, getHubClipView, type HubWindow } from '../../windows/registry.ts';
import { applyHubWindowZoom, resolveHubZoomShortcutAction } from '../../windows/zoom.ts';
import { isErrorPage, isNowhere } from '../tabs/addresses.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { mapGuestCursorToCss } from './guestCursor.ts';
import { readHubChord } from './guestKeys.ts';
import { markNothingApplied } from './viewportOverride.ts';
import { isProtectedViewportOverrideUrl } from './viewportProtection.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

const CURSOR_CHANGED_CHANNEL = 'wcv:cursor-changed';
const SHORTCUT_FORWARDED_CHANNEL = 'wcv:shortcut-forwarded';

/** A page that was given the focus back tells of it within this time. */
const FOCUS_HAND_BACK_GRACE_MS = 250;

/** Makes reactions that end with the controller, or once the tab's key has another page. */
const whileCurrent =
  (controller: WcvZOrderController, { webContentsId }: WcvTabEntry, rec: WcvZOrderTabRecord) =>
  <Args extends unknown[]>(react: (...args: Args) => void) =>
  (...args: Args) => {
    if (!controller.disposed && rec.webContentsId === webContentsId) react(...args);
  };

/** Adds what is missing for the tab's page and its window's layers. */
export function attachGuestHooks(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { guest, parentWindow } = entry;
  if (controller.disposed || guest.isDestroyed()) return;
  const hasClip = getHubClipView(parentWindow) !== undefined;
  if (hasClip && !rec.clipNavListenersAttached) {
    rec.clipNavListenersAttached = true;
    followClipNavigations(controller, entry, rec);
  }
  if ((hasClip || getHubCatcherView(parentWindow)) && !rec.dragInterceptListenerAttached) {
    rec.dragInterceptListenerAttached = true;
    const whenCurrent = whileCurrent(controller, entry, rec);
    guest.debugger.on(
      'message',
      whenCurrent((_event: Event, method: string, params: unknown) =>
        controller.handleDragIntercepted(entry, rec, method, params),
      ),
    );
  }
  if (rec.listenersAttached) return;
  rec.listenersAttached = true;
  followGuest(controller, entry, rec);
  registerWithControllers(controller, entry, rec);
}

/** The controllers of dialogs and choosers ask for the tab's state at each decision. */
function registerWithControllers(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { guest, tabKey } = entry;
  controller.dialogController.registerGuest(guest, () => ({
    hostSender: entry.hubSender,
    tabKey,
    isAgentStepActive: entry.isAgentStepActive,
  }));
  controller.fileChooserController.registerGuest(guest, () => ({
    hostSender: entry.hubSender,
    tabKey,
    suppressNativePopups: controller.shouldSuppressNativePopups(entry, rec),
  }));
}

function followGuest(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { guest } = entry;
  const whenCurrent = whileCurrent(controller, entry, rec);

  guest.on(
    'render-process-gone',
    whenCurrent(() => forgetRenderer(controller, entry, rec)),
  );
  guest.on(
    'before-mouse-event',
    whenCurrent((_event: Event, { type }: MouseInputEvent) => {
      if (entry.visible && type === 'mouseDown' && rec.cdpMouseInFlight === 0) {
        grantByGesture(controller, entry, rec);
      }
    }),
  );
  guest.on(
    'focus',
    whenCurrent(() => takeFocus(controller, entry, rec)),
  );
  guest.on(
    'cursor-changed',
    whenCurrent((_event: Event, type: string) => tellCursor(controller, entry, rec, type)),
  );
  guest.on(
    'before-input-event',
    whenCurrent((event: Event, input: Input) => {
      if (isForHub(controller, entry, rec, input)) event.preventDefault();
    }),
  );
  guest.on(
    'dom-ready',
    whenCurrent(() => {
      // Since the commit the document may have styles already, which nobody else would remove.
      const { popupSuppressionCssKey: key } = rec;
      resetDocument(controller, entry, rec);
      if (key) guest.removeInsertedCSS(key).catch(() => {});
    }),
  );
  guest.on(
    'did-navigate',
    whenCurrent((_event: Event, url: string) => commitNavigation(controller, entry, rec, url)),
  );
  guest.on(
    'did-start-navigation',
    whenCurrent((details: NavigationDetails) =>
      controller.handlePreCommitNavigation(entry, rec, details),
    ),
  );
  guest.on(
    'did-frame-finish-load',
    whenCurrent((_event: Event, isMainFrame: boolean) => {
      if (isMainFrame || guest.isDestroyed()) return;
      const suppress = controller.shouldSuppressNativePopups(entry, rec);
      controller.syncSubframePopupSuppression(guest, suppress);
    }),
  );
  guest.on(
    'devtools-closed',
    whenCurrent(() => {
      if (!guest.debugger.isAttached()) rec.cdpAttached = false;
      if (isDriven(controller, entry) && !rec.cdpAttached) void controller.ensureCdpAttached(entry);
    }),
  );
  guest.debugger.on(
    'detach',
    whenCurrent(() => {
      forgetSession(controller, entry, rec);
      controller.catcherOf(entry.parentWindow)?.drags.forget(entry);
    }),
  );
  guest.once('destroyed', () => {
    if (!controller.disposed) forgetGuest(controller, entry);
  });
}

/** Somebody other than the user needs the page's protocol session. */
const isDriven = ({ registry }: WcvZOrderController, entry: WcvTabEntry): boolean =>
  !entry.crashed &&
  !entry.guest.isDestroyed() &&
  (entry.isAgentStepActive || registry.isRemoteStreamActive(entry.tabKey));

/**
 * What was sent to a session that has ended is no longer in effect. One that outlives its renderer
 * hands it on to the next.
 */
function forgetSession(
  controller: WcvZOrderController,
  { tabKey, webContentsId }: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  isHandedOn = false,
): void {
  const unknown = (state?: boolean | null) =>
    isHandedOn && state !== undefined ? null : undefined;
  rec.cdpAttachEpoch++;
  rec.cdpAttachInFlight = undefined;
  rec.cdpAttached = false;
  rec.focusEmulationEnabled = unknown(rec.focusEmulationEnabled);
  rec.focusEmulationSeq = 0;
  rec.dragInterceptionEnabled = unknown(rec.dragInterceptionEnabled);
  rec.dragInterceptionSeq = 0;
  controller.clearTabInputQueues(rec);
  const override = controller.viewportOverrides.get(tabKey);
  if (override?.webContentsId === webContentsId) markNothingApplied(override, isHandedOn);
}

function forgetRenderer(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { parentWindow } = entry;
  if (getHubClipView(parentWindow)) controller.bumpClipCommitSeq(entry, rec);
  forgetSession(controller, entry, rec, true);
  rec.cdpMouseInFlight = 0;
  rec.pendingLeaveBlur = false;
  controller.resetTabPinchState(rec);
  resetGuestCursor(controller, entry, rec);
  forgetPopupSuppression(rec);
}

function forgetPopupSuppression(rec: WcvZOrderTabRecord): void {
  rec.popupCssGeneration++;
  rec.popupSuppressionCssKey = undefined;
  rec.popupSuppressionCssInFlight = undefined;
  rec.isolatedGuardSuppressed = undefined;
  // What was asked of the old document may never be answered.
  rec.isolatedGuardInFlight = undefined;
}

function resetGuestCursor(
  controller: WcvZOrderController,
  { parentWindow }: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  rec.guestCssCursor = 'default';
  controller.catcherOf(parentWindow)?.syncCursor();
}

/** The key may name a new page already, which keeps its records. */
function forgetGuest(
  controller: WcvZOrderController,
  { tabKey, webContentsId, parentWindow }: WcvTabEntry,
): void {
  const { registry, tabStates, viewportOverrides } = controller;
  const rec = tabStates.get(tabKey);
  if (rec?.webContentsId === webContentsId && !registry.getEntry(tabKey)) {
    controller.clearTabInputQueues(rec);
    tabStates.delete(tabKey);
  }
  if (viewportOverrides.get(tabKey)?.webContentsId === webContentsId) {
    viewportOverrides.delete(tabKey);
  }
  if (getHubClipView(parentWindow)) controller.reconcileWindow(parentWindow, 'guest-destroyed');
}

function grantByGesture(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  controller.setUserElevationLatch(entry, rec, true);
  controller.emitZOrderChanged(entry, 1, 'user-gesture');
}

const mayKeepFocus = (entry: WcvTabEntry, rec: WcvZOrderTabRecord): boolean =>
  rec.userElevationLatch || (entry.visible && entry.htmlFullscreen && !entry.isAgentStepActive);

/** Only the user gives a tab the focus: one that took it otherwise must hand it back. */
function takeFocus(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { parentWindow: window } = entry;
  const now = Date.now();
  if (!entry.visible) {
    setImmediate(() => {
      if (!controller.disposed && !entry.visible) handFocusBack(controller, window);
    });
    return;
  }
  const { focusHandBackUntil } = rec;
  rec.focusHandBackUntil = undefined;
  if (focusHandBackUntil !== undefined && now <= focusHandBackUntil) return;
  // Taps of a finger or pen aren't mouse events.
  if (!rec.userElevationLatch && rec.zOrder === 1 && rec.cdpMouseInFlight === 0) {
    grantByGesture(controller, entry, rec);
    return;
  }
  if (mayKeepFocus(entry, rec)) return;
  setImmediate(() => {
    if (controller.disposed || mayKeepFocus(entry, rec) || window.isDestroyed()) return;
    if (!controller.findFocusGrantedVisibleTab(window)) controller.liveHub(window)?.focus();
  });
}

function handFocusBack(controller: WcvZOrderController, window: HubWindow): void {
  if (window.isDestroyed()) return;
  const granted = controller.findFocusGrantedVisibleTab(window);
  if (!granted || granted.guest.isDestroyed()) {
    controller.liveHub(window)?.focus();
    return;
  }
  controller.ensureRecord(granted).focusHandBackUntil = Date.now() + FOCUS_HAND_BACK_GRACE_MS;
  granted.guest.focus();
}

function tellCursor(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  type: string,
): void {
  const { hubSender, tabKey, webContentsId, parentWindow } = entry;
  send(hubSender, CURSOR_CHANGED_CHANNEL, { tabKey, webContentsId, cursor: type || 'default' });
  if (!getHubCatcherView(parentWindow) || !controller.registry.isClipEntryRevealed(entry)) return;
  rec.guestCssCursor = mapGuestCursorToCss(type);
  controller.catcherOf(parentWindow)?.syncCursor();
}

/** Whether the key is kept from the page, since it means something to the Hub. */
function isForHub(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  input: Input,
): boolean {
  const { guest, parentWindow, hubSender, tabKey, visible, isAgentStepActive } = entry;
  if (!['keyDown', 'rawKeyDown', undefined].includes(input.type) || input.isComposing) return false;
  const isEscape = input.key.toLowerCase() === 'escape' || input.code === 'Escape';
  if (isEscape && cancelTabDrag(controller, entry)) return true;
  if (!visible || isAgentStepActive) return false;

  const chord = readHubChord(input);
  const zoom = chord.hasPrimaryOnly ? resolveHubZoomShortcutAction(input) : undefined;
  if (zoom) {
    guest.setZoomLevel(0);
    applyHubWindowZoom(parentWindow, zoom).catch(() => {});
    return true;
  }
  if (rec.zOrder !== 1 || !(chord.isTabCycling || chord.isHubShortcut)) return false;
  // A held chord neither reaches the page nor repeats its effect.
  if (chord.isRepeat) return true;

  if (entry.htmlFullscreen) controller.registry.exitHtmlFullscreen(tabKey);
  controller.setUserElevationLatch(entry, rec, false);
  controller.liveHub(parentWindow)?.focus();
  const { meta, control, shift, alt } = input;
  const key = chord.isTabCycling ? 'Tab' : input.key;
  const code = input.code || (chord.isTabCycling ? 'Tab' : '');
  const keys = { key, code, meta, control, shift, alt };
  send(hubSender, SHORTCUT_FORWARDED_CHANNEL, { tabKey, ...keys });
  return true;
}

/** Whether the tab was dragging something for a press of the catcher. */
function cancelTabDrag(controller: WcvZOrderController, entry: WcvTabEntry): boolean {
  const catcher = controller.catcherOf(entry.parentWindow);
  if (!catcher?.drags.cancelPresses(entry)) return false;
  if (catcher.presses.isEmpty) catcher.resetDrag();
  return true;
}

function send(page: WebContents, channel: string, ...args: unknown[]): void {
  if (!page.isDestroyed()) page.send(channel, ...args);
}

export interface NavigationDetails {
  url: string;
  isMainFrame: boolean;
  isSameDocument: boolean;
  defaultPrevented?: boolean;
}

/** A sign-in page that is about to come never paints in a size that it doesn't have. */
export function handlePreCommitNavigation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  { url: given, isMainFrame, isSameDocument, defaultPrevented }: NavigationDetails,
): void {
  if (!isMainFrame || isSameDocument) return;
  const url = given.trim();
  if (!getHubClipView(entry.parentWindow)) {
    if (isProtectedViewportOverrideUrl(url)) controller.resetViewportOverride(entry);
    return;
  }
  if (defaultPrevented) return;
  resetGuestCursor(controller, entry, rec);
  if (!url || isErrorPage(url)) return;
  rec.pendingMainFrameUrl = url;
  if (!isProtectedViewportOverrideUrl(url)) return;
  controller.clearClipProtectedIdpViewportSync(entry);
  controller.applyViewportOverride(entry, { caller: null }).catch(() => {});
}

/** Three-layer windows know which page a tab shows, and which is about to take its place. */
function followClipNavigations(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { guest, lastUrl, lastLoadError } = entry;
  const liveUrl = guest.getURL().trim();
  const isUsable = !lastLoadError && !isNowhere(liveUrl) && !isErrorPage(liveUrl);
  const cameFromElsewhere = rec.listenersAttached;
  rec.committedMainFrameUrl =
    (cameFromElsewhere && isUsable ? liveUrl : lastUrl || liveUrl) || undefined;

  const whenCurrent = whileCurrent(controller, entry, rec);
  const beforeCommit = whenCurrent((details: NavigationDetails) =>
    controller.handlePreCommitNavigation(entry, rec, details),
  );
  guest.on('will-redirect', beforeCommit);
  guest.on('did-redirect-navigation', beforeCommit);
  guest.on(
    'did-stop-loading',
    whenCurrent(() => settleClipNavigation(controller, entry, rec)),
  );
}

function settleClipNavigation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { guest, parentWindow, lastLoadError } = entry;
  if (!getHubClipView(parentWindow) || !rec.pendingMainFrameUrl) return;
  if (guest.isLoadingMainFrame()) return;
  if (lastLoadError?.validatedURL) {
    rec.committedMainFrameUrl = lastLoadError.validatedURL;
    controller.bumpClipCommitSeq(entry, rec);
  }
  rec.pendingMainFrameUrl = undefined;
  controller.applyViewportOverride(entry).catch(() => {});
}

/** The page has another document: what was pressed on the old one is stale. */
export function bumpClipCommitSeq(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  rec.clipCommitSeq++;
  controller.catcherOf(entry.parentWindow)?.drags.forget(entry);
}

function commitNavigation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  committedUrl: string,
): void {
  controller.resetTabPinchState(rec);
  if (getHubClipView(entry.parentWindow)) {
    controller.bumpClipCommitSeq(entry, rec);
    resetGuestCursor(controller, entry, rec);
    const url = (committedUrl || entry.guest.getURL()).trim();
    const shown = isErrorPage(url) ? entry.lastLoadError?.validatedURL || entry.lastUrl : url;
    rec.committedMainFrameUrl = shown || rec.committedMainFrameUrl;
    rec.pendingMainFrameUrl = undefined;
  }
  resetDocument(controller, entry, rec);
}

/** A new document has neither the guard nor the styles nor the size of the old one. */
function resetDocument(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  const { guest, tabKey, webContentsId, parentWindow, lastUrl } = entry;
  if (guest.isDestroyed()) return;
  forgetPopupSuppression(rec);
  void controller.syncPopupSuppression(entry, rec);

  const hasClip = getHubClipView(parentWindow) !== undefined;
  const known = controller.viewportOverrides.get(tabKey);
  const override = known?.webContentsId === webContentsId ? known : undefined;
  if (hasClip || override) {
    const isProtected =
      override?.callerDesired && controller.isProtectedTabUrl(entry, guest.getURL() || lastUrl);
    if (isProtected) controller.applyViewportOverride(entry, { caller: null }).catch(() => {});
    else if (hasClip || !override?.appliedKey) {
      controller.applyViewportOverride(entry).catch(() => {});
    }
  }
  const needsSession =
    isDriven(controller, entry) ||
    rec.focusEmulationEnabled === null ||
    controller.shouldRetainUserFocusEmulation(entry, rec);
  if (!entry.crashed && !rec.cdpAttached && needsSession) void controller.ensureCdpAttached(entry);
}
