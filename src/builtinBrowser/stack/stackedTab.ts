import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { followGuest } from './guestHooks.ts';
import { PopupGuard } from './popupGuard.ts';
import { ProtocolInput } from './protocolInput.ts';
import { ProtocolSession } from './protocolSession.ts';
import { TabDocument } from './tabDocument.ts';
import { ViewportOverride } from './viewportOverride.ts';
import { isProtectedViewportOverrideUrl } from './viewportProtection.ts';
import type { WindowStack } from './windowStack.ts';

const WCV_Z_ORDER_CHANGED_CHANNEL = 'wcv:z-order-changed';

/** Within this time after the focus went back to a tab, its "focus" event is no gesture of the user. */
const FOCUS_HAND_BACK_GRACE_MS = 250;

/** 1: the tab lies above the Hub view. 0: below it. */
export type ZOrder = 0 | 1;

/** A tab's layer and the reasons for it, as the Hub page is told. */
export interface WcvZOrderState {
  tabKey: string;
  zOrder: ZOrder;
  userElevationLatch: boolean;
  dragElevationActive: false;
  overlayActive: boolean;
  portalOverlayOpen: boolean;
  isAgentStepActive: boolean;
}

/** The view stack's state of one tab. A new page for the same tab gets a new one. */
export class StackedTab {
  readonly controller: WcvZOrderController;
  readonly entry: WcvTabEntry;
  readonly session: ProtocolSession;
  readonly input: ProtocolInput;
  readonly viewport: ViewportOverride;
  readonly popups: PopupGuard;
  document: TabDocument;

  zOrder: ZOrder = 0;
  /** An overlay of the Hub page covers the tab's slot. */
  overlayActive = false;
  humanPromptOpen = false;

  /** The user gave the tab the keyboard focus. */
  hasFocusGrant = false;
  /** The focus goes back to the Hub page once the catcher is hidden. */
  pendingLeaveBlur = false;
  /** By `performance.now()`: until then a "focus" event of the page is no gesture of the user. */
  focusHandBackUntil = 0;

  /** The page's mouse cursor, by its CSS name. */
  cursor = 'default';
  /** Addresses of the document and of the one that is about to replace it. */
  url: string;
  nextUrl = '';

  constructor(controller: WcvZOrderController, entry: WcvTabEntry) {
    this.controller = controller;
    this.entry = entry;
    this.session = new ProtocolSession(this);
    this.input = new ProtocolInput(this);
    this.viewport = new ViewportOverride(this);
    this.popups = new PopupGuard(this);
    this.document = new TabDocument(this);
    this.url = entry.memory.lastUrl || entry.guest.getURL();
    followGuest(this);
  }

  /** Whether the tab still has this page. */
  get isLive(): boolean {
    const { controller, entry } = this;
    return controller.registry.getEntry(entry.tabKey) === entry && !entry.guest.isDestroyed();
  }

  get stack(): WindowStack {
    return this.controller.stackOf(this.entry.parentWindow);
  }

  get state(): WcvZOrderState {
    const { tabKey, isAgentStepActive } = this.entry;
    return {
      tabKey,
      zOrder: this.zOrder,
      userElevationLatch: this.hasFocusGrant,
      dragElevationActive: false,
      overlayActive: this.overlayActive,
      portalOverlayOpen: this.stack.isPortalOpen,
      isAgentStepActive,
    };
  }

  /** Whether the user sees the tab, and their input reaches it. */
  get isOnTop(): boolean {
    return this.entry.visible && this.zOrder === 1;
  }

  /** Whether anything keeps the tab below the Hub view. */
  get isBlocked(): boolean {
    const { entry, stack } = this;
    return (
      !entry.visible ||
      (stack.hasClip && !entry.reveal.isRevealed) ||
      entry.isAgentStepActive ||
      this.overlayActive ||
      this.humanPromptOpen ||
      stack.isPortalOpen
    );
  }

  get isUsersFullscreen(): boolean {
    const { htmlFullscreen, visible, isAgentStepActive } = this.entry;
    return htmlFullscreen && visible && !isAgentStepActive;
  }

  /** Whether a remote viewer watches the tab. */
  get isStreamed(): boolean {
    return this.controller.registry.isRemoteStreamActive(this.entry.tabKey);
  }

  /** Whether the document, or the next one, is a sign-in page. These get no viewport override. */
  get isOnSignIn(): boolean {
    return [this.nextUrl, this.url].some(isProtectedViewportOverrideUrl);
  }

  /** The page has a new document, or none since its renderer process has gone. */
  beginDocument(): void {
    this.document = new TabDocument(this);
    this.stack.catcher?.drags.forget(this);
    this.showCursor('default');
  }

  showCursor(cursor: string): void {
    this.cursor = cursor;
    this.stack.catcher?.syncCursor();
  }

  sendZOrder(zOrder: ZOrder, reason: string): void {
    const { hubSender, tabKey, webContentsId } = this.entry;
    if (hubSender.isDestroyed()) return;
    hubSender.send(WCV_Z_ORDER_CHANGED_CHANNEL, { tabKey, webContentsId, zOrder, reason });
  }

  /** Lets the tab's keys act as shortcuts of the application's menu only while the user works in the tab. */
  syncMenuShortcuts(): void {
    const { guest, isAgentStepActive } = this.entry;
    guest.setIgnoreMenuShortcuts(this.zOrder === 0 || isAgentStepActive);
  }

  /** Closes the page's open lists and pickers, which would lie above the Hub page. */
  dismissPopups(shouldStillDismiss: () => boolean): void {
    dismissNativeGuestPopups(this.entry.guest, { onlyPopupControls: true, shouldStillDismiss });
  }

  /** Closes popups that an agent has opened, unless the user or another step has the tab by then. */
  dismissAgentsPopups(): void {
    this.dismissPopups(() => !this.entry.isAgentStepActive && this.zOrder === 0);
  }

  /**
   * Notes that the user gave the tab the focus, and ends a remote viewer's control. The caller moves the
   * focus.
   */
  grantFocus(): void {
    this.hasFocusGrant = true;
    this.pendingLeaveBlur = false;
    this.controller.registry.requestRemoteControlRevocation(this.entry.tabKey);
    if (this.stack.hasClip) this.syncFocusEmulation();
  }

  /** Takes back what `grantFocus` has noted. The caller moves the focus. */
  revokeFocus(): void {
    if (this.hasFocusGrant) this.mustBlurNow();
    this.hasFocusGrant = false;
    if (this.stack.hasClip) this.syncFocusEmulation();
  }

  /** The user has clicked or tapped on the tab. */
  grantFocusByGesture(): void {
    this.grantFocus();
    this.sendZOrder(1, 'user-gesture');
  }

  /** Moves the focus to the tab: the user has pressed the catcher above it. */
  focus(): void {
    this.entry.guest.focus();
    this.grantFocusByGesture();
  }

  /** Returns the focus to the tab, which the user has not left. */
  handFocusBack(): void {
    this.focusHandBackUntil = performance.now() + FOCUS_HAND_BACK_GRACE_MS;
    this.entry.guest.focus();
  }

  /**
   * Whether the focus must go back to the Hub page now. While the catcher still covers the tab, that waits
   * until the catcher is hidden.
   */
  mustBlurNow(): boolean {
    const { entry, stack } = this;
    const { catcher } = stack;
    const isCovered =
      catcher?.covers(this) &&
      !entry.htmlFullscreen &&
      !entry.crashed &&
      catcher.eligibleTab() !== this;
    if (isCovered) this.pendingLeaveBlur = true;
    return !this.pendingLeaveBlur;
  }

  /** Whether the page of a three-layer window must believe that it has the focus, wherever that is. */
  get keepsFocus(): boolean {
    return this.hasFocusGrant && this.stack.hasClip && !this.isBlocked;
  }

  syncFocusEmulation(): void {
    if (this.entry.crashed) return;
    if (this.session.isAttached) void this.session.syncFocusEmulation();
    else if (this.keepsFocus || this.isStreamed) void this.session.attach();
  }
}
