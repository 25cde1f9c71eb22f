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

/** The tab lies above the Hub view, or below it. */
export type ZOrder = 0 | 1;

/** What the Hub page learns of a tab's place in the stack. */
export interface WcvZOrderState {
  tabKey: string;
  zOrder: ZOrder;
  userElevationLatch: boolean;
  dragElevationActive: false;
  overlayActive: boolean;
  portalOverlayOpen: boolean;
  isAgentStepActive: boolean;
}

/** A tab's page in the view stack: made for that page, and dropped with it. */
export class StackedTab {
  readonly controller: WcvZOrderController;
  readonly entry: WcvTabEntry;
  readonly session: ProtocolSession;
  readonly input: ProtocolInput;
  readonly viewport: ViewportOverride;
  readonly popups: PopupGuard;
  document: TabDocument;

  zOrder: ZOrder = 0;
  /** Something of the Hub page covers the tab's place. */
  overlayActive = false;
  humanPromptOpen = false;

  /** The user, and neither an agent nor the Hub page, gave the tab the keyboard. */
  hasFocusGrant = false;
  /** The keyboard goes back to the Hub page once the catcher hides. */
  pendingLeaveBlur = false;
  /** Until then the tab ignores that it gets the focus, which a hidden one gave back. */
  focusHandBackUntil = 0;

  /** As CSS names it. */
  cursor = 'default';
  /** Of the document, and of the one that is about to take its place. */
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

  /** The tab still has this page. */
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

  /** The user sees the tab, and reaches it. */
  get isOnTop(): boolean {
    return this.entry.visible && this.zOrder === 1;
  }

  /** Something keeps the tab below the Hub view. */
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

  /** A remote viewer watches the tab. */
  get isStreamed(): boolean {
    return this.controller.registry.isRemoteStreamActive(this.entry.tabKey);
  }

  /** The page, or the one that is about to come, always sees its true size. */
  get isOnSignIn(): boolean {
    return [this.nextUrl, this.url].some(isProtectedViewportOverrideUrl);
  }

  /** The page has another document, or none since its renderer went away. */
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

  /** The application's menu gets no shortcut of a tab that the user isn't in. */
  syncMenuShortcuts(): void {
    const { guest, isAgentStepActive } = this.entry;
    guest.setIgnoreMenuShortcuts(this.zOrder === 0 || isAgentStepActive);
  }

  /** Closes lists and pickers, which would lie above the Hub page. */
  dismissPopups(shouldStillDismiss: () => boolean): void {
    dismissNativeGuestPopups(this.entry.guest, { onlyPopupControls: true, shouldStillDismiss });
  }

  /** Closes what an agent has opened, unless the user or another step has the tab by then. */
  dismissAgentsPopups(): void {
    this.dismissPopups(() => !this.entry.isAgentStepActive && this.zOrder === 0);
  }

  /** Moves no focus: that is up to the caller. */
  grantFocus(): void {
    this.hasFocusGrant = true;
    this.pendingLeaveBlur = false;
    this.controller.registry.requestRemoteControlRevocation(this.entry.tabKey);
    if (this.stack.hasClip) this.syncFocusEmulation();
  }

  revokeFocus(): void {
    if (this.hasFocusGrant) this.mustBlurNow();
    this.hasFocusGrant = false;
    if (this.stack.hasClip) this.syncFocusEmulation();
  }

  /** The user has touched the tab. */
  grantFocusByGesture(): void {
    this.grantFocus();
    this.sendZOrder(1, 'user-gesture');
  }

  /** The user gave the tab the keyboard, by the catcher. */
  focus(): void {
    this.entry.guest.focus();
    this.grantFocusByGesture();
  }

  /**
   * Whether the keyboard must go back to the Hub page now. While the catcher still covers the tab, that
   * waits until it hides.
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

  /** In a three-layer window the page goes on believing that it has the keyboard. */
  get keepsFocus(): boolean {
    return this.hasFocusGrant && this.stack.hasClip && !this.isBlocked;
  }

  syncFocusEmulation(): void {
    if (this.entry.crashed) return;
    if (this.session.isAttached) void this.session.syncFocusEmulation();
    else if (this.keepsFocus || this.isStreamed) void this.session.attach();
  }
}
