/** What the view stack hears of a tab's page: the user's gestures, its cursor, its life. */
import type { Input, WebContents } from 'electron';
import { ERR_ABORTED } from '../../util/netErrors.ts';
import { askToQuit } from '../../windows/shortcuts.ts';
import { applyHubWindowZoom, resolveHubZoomShortcutAction } from '../../windows/zoom.ts';
import { isErrorPage } from '../tabs/addresses.ts';
import { undoZoom } from '../tabs/zoomLock.ts';
import { mapGuestCursorToCss } from './guestCursor.ts';
import { readHubChord } from './guestKeys.ts';
import type { StackedTab } from './stackedTab.ts';
import { isProtectedViewportOverrideUrl } from './viewportProtection.ts';
import type { WindowStack } from './windowStack.ts';

const CURSOR_CHANGED_CHANNEL = 'wcv:cursor-changed';
const SHORTCUT_FORWARDED_CHANNEL = 'wcv:shortcut-forwarded';

/** A page that was given the focus back tells of it within this time. */
const FOCUS_HAND_BACK_GRACE_MS = 250;

export function followGuest(tab: StackedTab): void {
  const { controller, entry } = tab;
  const { guest } = entry;
  /** Reactions end once the tab has another page. */
  const whileLive =
    <Args extends unknown[]>(react: (...args: Args) => void) =>
    (...args: Args) => {
      if (tab.isLive) react(...args);
    };

  const expect = whileLive((details: NavigationDetails) => expectDocument(tab, details));
  guest.on('did-start-navigation', expect);
  guest.on('will-redirect', expect);
  guest.on('did-redirect-navigation', expect);
  guest.on(
    'did-navigate',
    whileLive((_event, url) => {
      if (!isErrorPage(url)) commitDocument(tab, url);
    }),
  );
  guest.on(
    'did-fail-load',
    whileLive((_event, errorCode, _description, url, isMainFrame) => {
      if (isMainFrame && errorCode !== ERR_ABORTED) commitDocument(tab, url);
    }),
  );
  guest.on(
    'did-stop-loading',
    whileLive(() => {
      if (!tab.nextUrl || guest.isLoadingMainFrame()) return;
      // It came to nothing.
      tab.nextUrl = '';
      tab.viewport.sync().catch(() => {});
    }),
  );
  guest.on(
    'render-process-gone',
    whileLive(() => {
      tab.beginDocument();
      tab.input.forget();
      tab.session.forget(true);
      tab.viewport.forget(true);
      tab.pendingLeaveBlur = false;
    }),
  );
  guest.on(
    'devtools-closed',
    whileLive(() => {
      if (isDriven(tab)) void tab.session.attach();
    }),
  );
  guest.debugger.on(
    'detach',
    whileLive(() => {
      tab.session.forget(false);
      tab.viewport.forget();
      tab.stack.catcher?.drags.forget(tab);
    }),
  );
  guest.debugger.on(
    'message',
    whileLive((_event, method, params) => {
      if (method === 'Input.dragIntercepted') tab.stack.catcher?.drags.intercept(tab, params.data);
    }),
  );
  guest.once('destroyed', () => controller.reconcileWindow(entry.parentWindow, 'guest-destroyed'));

  guest.on(
    'before-mouse-event',
    whileLive((_event, { type }) => {
      if (entry.visible && type === 'mouseDown' && !tab.input.isUnderWay) {
        tab.grantFocusByGesture();
      }
    }),
  );
  guest.on(
    'focus',
    whileLive(() => takeFocus(tab)),
  );
  guest.on(
    'cursor-changed',
    whileLive((_event, type) => tellCursor(tab, type)),
  );
  guest.on(
    'before-input-event',
    whileLive((event, input) => {
      if (isForHub(tab, input)) event.preventDefault();
    }),
  );

  // They ask for the tab's state at each decision.
  controller.dialogController.registerGuest(guest, () => entry.host);
  controller.fileChooserController.registerGuest(guest, () => ({
    ...entry.host,
    suppressNativePopups: !tab.isOnTop,
  }));
}

interface NavigationDetails {
  url: string;
  isMainFrame: boolean;
  isSameDocument: boolean;
  defaultPrevented?: boolean;
}

/** A sign-in page that is about to come never paints in a size that it doesn't have. */
function expectDocument(
  tab: StackedTab,
  { url, isMainFrame, isSameDocument, defaultPrevented }: NavigationDetails,
): void {
  if (!isMainFrame || isSameDocument || defaultPrevented) return;
  tab.showCursor('default');
  if (isErrorPage(url)) return;
  tab.nextUrl = url;
  if (isProtectedViewportOverrideUrl(url)) tab.viewport.clear();
}

function commitDocument(tab: StackedTab, url: string): void {
  tab.url = url;
  tab.nextUrl = '';
  tab.beginDocument();
  meetDocument(tab);
}

/** A new document has neither the size of the old one nor, perhaps, its session. */
function meetDocument(tab: StackedTab): void {
  const { session, viewport, keepsFocus } = tab;
  viewport.sync().catch(() => {});
  const needsSession = isDriven(tab) || session.focusEmulation.state === null || keepsFocus;
  if (!session.isAttached && needsSession) void session.attach();
}

/** Somebody other than the user needs the page's protocol session. */
const isDriven = ({ entry, isStreamed }: StackedTab): boolean =>
  entry.isAgentStepActive || isStreamed;

/** Only the user gives a tab the focus: one that took it otherwise must hand it back. */
function takeFocus(tab: StackedTab): void {
  const { entry, stack, focusHandBackUntil } = tab;
  if (!entry.visible) {
    setImmediate(() => {
      if (!entry.visible) handFocusBack(stack);
    });
    return;
  }
  tab.focusHandBackUntil = 0;
  if (performance.now() <= focusHandBackUntil) return;
  // Taps of a finger or pen aren't mouse events.
  if (!tab.hasFocusGrant && tab.zOrder === 1 && !tab.input.isUnderWay) {
    tab.grantFocusByGesture();
    return;
  }
  const mayKeepFocus = () => tab.hasFocusGrant || tab.isUsersFullscreen;
  if (mayKeepFocus()) return;
  setImmediate(() => {
    if (!mayKeepFocus() && !stack.focusedTab) stack.focusHub();
  });
}

function handFocusBack(stack: WindowStack): void {
  const { window, focusedTab } = stack;
  if (!focusedTab) return stack.focusHub();
  // Its user may be typing in another window.
  if (window.isDestroyed() || !window.isFocused()) return;
  focusedTab.focusHandBackUntil = performance.now() + FOCUS_HAND_BACK_GRACE_MS;
  focusedTab.entry.guest.focus();
}

function tellCursor(tab: StackedTab, type: string): void {
  const { entry, stack } = tab;
  const { hubSender, tabKey, webContentsId } = entry;
  send(hubSender, CURSOR_CHANGED_CHANNEL, { tabKey, webContentsId, cursor: type || 'default' });
  if (stack.catcher && entry.reveal.isRevealed) {
    tab.showCursor(mapGuestCursorToCss(type));
  }
}

/** Whether the key is kept from the page, since it means something to the Hub. */
function isForHub(tab: StackedTab, input: Input): boolean {
  const { controller, entry, stack } = tab;
  const { guest, hubSender, tabKey, visible, isAgentStepActive } = entry;
  if (!['keyDown', 'rawKeyDown', undefined].includes(input.type) || input.isComposing) return false;
  const isEscape = input.key.toLowerCase() === 'escape' || input.code === 'Escape';
  if (isEscape && stack.catcher?.drags.escape(tab)) return true;
  if (!visible || isAgentStepActive) return false;

  const chord = readHubChord(input);
  const zoom = chord.hasPrimaryOnly ? resolveHubZoomShortcutAction(input) : undefined;
  if (zoom) {
    undoZoom(guest);
    applyHubWindowZoom(stack.window, zoom).catch(() => {});
    return true;
  }
  if (tab.zOrder !== 1 || !(chord.isTabCycling || chord.isHubShortcut)) return false;
  // A held chord neither reaches the page nor repeats its effect.
  if (chord.isRepeat) return true;

  if (entry.htmlFullscreen) controller.registry.exitHtmlFullscreen(tabKey);
  tab.revokeFocus();
  stack.hub?.focus();
  const { meta, control, shift, alt } = input;
  const key = chord.isTabCycling ? 'Tab' : chord.key;
  const code = input.code || (chord.isTabCycling ? 'Tab' : '');
  send(hubSender, SHORTCUT_FORWARDED_CHANNEL, {
    tabKey,
    key,
    code,
    meta,
    control,
    shift,
    alt,
  });
  // The page has the means for all the others.
  if (key.toLowerCase() === 'q') askToQuit();
  return true;
}

function send(page: WebContents, channel: string, message: object): void {
  if (!page.isDestroyed()) page.send(channel, message);
}
