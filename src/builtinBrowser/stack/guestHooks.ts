/** Follows a tab's page for the view stack: the user's gestures, its focus, cursor, documents and crashes. */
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

export function followGuest(tab: StackedTab): void {
  const { controller, entry } = tab;
  const { guest } = entry;
  /** Wraps a listener so that it does nothing once the tab has another page. */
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
      // The navigation has brought no document.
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

  // Both controllers read the tab's present state for each decision.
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

/** Clears the viewport override before a sign-in page loads, so that the page never sees it. */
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

/** Gives a new document the tab's viewport size, and begins the protocol session if it is needed. */
function meetDocument(tab: StackedTab): void {
  const { session, viewport, keepsFocus } = tab;
  viewport.sync().catch(() => {});
  const needsSession = isDriven(tab) || session.focusEmulation.state === null || keepsFocus;
  if (!session.isAttached && needsSession) void session.attach();
}

/** Whether an agent or a remote viewer needs the page's protocol session. */
const isDriven = ({ entry, isStreamed }: StackedTab): boolean =>
  entry.isAgentStepActive || isStreamed;

/** The page has got the focus. Unless the user gave it, the focus goes back to where it was. */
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
  // A tap with a finger or pen gives the focus without a mouse event.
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
  // The user may be typing in another window.
  if (window.isDestroyed() || !window.isFocused()) return;
  focusedTab.handFocusBack();
}

function tellCursor(tab: StackedTab, type: string): void {
  const { entry, stack } = tab;
  const { hubSender, tabKey, webContentsId } = entry;
  send(hubSender, CURSOR_CHANGED_CHANNEL, { tabKey, webContentsId, cursor: type || 'default' });
  if (stack.catcher && entry.reveal.isRevealed) {
    tab.showCursor(mapGuestCursorToCss(type));
  }
}

/** Handles a key that is a shortcut of the Hub. Returns whether it was one, and must not reach the page. */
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
  // A shortcut that is held down neither reaches the page nor takes effect again.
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
  // The Hub page acts on all other shortcuts itself.
  if (key.toLowerCase() === 'q') askToQuit();
  return true;
}

function send(page: WebContents, channel: string, message: object): void {
  if (!page.isDestroyed()) page.send(channel, message);
}
