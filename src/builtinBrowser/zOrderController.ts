import type { Protocol } from 'devtools-protocol';
import type { NativeImage, Size } from 'electron';
import { isGuestAgentControlled, onGuestAgentControlArmed } from '../guest/agentControl.ts';
import {
  type GuestDialogController,
  guestDialogController,
} from '../guest/dialogs/guestDialogController.ts';
import {
  type GuestFileChooserController,
  guestFileChooserController,
} from '../guest/files/guestFileChooserController.ts';
import type { HubWindow } from '../windows/registry.ts';
import type { WcvBrowserRegistry } from './browserRegistry.ts';
import { captureTab, toSmallDataUrl } from './stack/capture.ts';
import { layerTabs } from './stack/layering.ts';
import { type HistoryDirection, moveInHistory, openAddress } from './stack/navigation.ts';
import type { WcvCdpMouseParams } from './stack/protocolInput.ts';
import { StackedTab, type WcvZOrderState } from './stack/stackedTab.ts';
import { WindowStack } from './stack/windowStack.ts';
import type { WcvTabEntry } from './tabs/tab.ts';

interface WcvZOrderControllerOptions {
  /** Timeout for enabling the DevTools protocol in a page before input is sent to it. */
  pageEnableTimeoutMs: number;
  /** Timeout for all other protocol commands: longer than a dialog waits for its answer. */
  commandTimeoutMs: number;
  /** Timeout for a pinch, after which the next one may begin. */
  pinchTimeoutMs: number;
  fileChooserController: GuestFileChooserController;
}

/** Reasons of `demote` that soon pass, and so don't end the fullscreen of a tab. */
const TRANSIENT_REASONS = ['window-blur', 'hub-focus'];

/**
 * Decides whether each tab lies above or below its Hub page, and so which of them gets the user's input.
 * It also sends tabs the input of agents and remote viewers. It never creates or closes a tab: it reads
 * the registry's entries in place. Callers name tabs by their keys; a call for a tab that is gone does
 * nothing.
 */
export class WcvZOrderController {
  readonly registry: WcvBrowserRegistry;
  readonly dialogController: GuestDialogController;
  readonly fileChooserController: GuestFileChooserController;
  readonly pageEnableTimeoutMs: number;
  readonly commandTimeoutMs: number;
  readonly pinchTimeoutMs: number;
  readonly #tabs = new Map<string, StackedTab>();
  readonly #stacks = new Map<HubWindow, WindowStack>();

  constructor(
    registry: WcvBrowserRegistry,
    dialogController = guestDialogController,
    options: Partial<WcvZOrderControllerOptions> = {},
  ) {
    this.registry = registry;
    this.dialogController = dialogController;
    this.pageEnableTimeoutMs = options.pageEnableTimeoutMs ?? 1500;
    this.commandTimeoutMs = options.commandTimeoutMs ?? 15_000;
    this.pinchTimeoutMs = options.pinchTimeoutMs ?? 250;
    this.fileChooserController = options.fileChooserController ?? guestFileChooserController;
    registry.onHtmlFullscreenChanged((entry, active) => this.#changeFullscreen(entry, active));
    registry.onClipVisibilityChanged((window, reason) => this.reconcileWindow(window, reason));
    registry.onTabAcquired((entry) => this.#receive(entry));
    // The highlights of a search may not get into the agent's screenshots.
    onGuestAgentControlArmed((guestId) => {
      const searches = registry.getEntryByWebContentsId(guestId)?.searches;
      if (searches?.isActive) searches.stop('clearSelection');
    });
  }

  /** The controller's own state of a tab, created at the first call. */
  tabOf(entry: WcvTabEntry): StackedTab {
    const known = this.#tabs.get(entry.tabKey);
    if (known?.entry === entry) return known;
    const tab = new StackedTab(this, entry);
    // An overlay of the Hub page covers the tab's place, whichever page is in it.
    tab.overlayActive = known?.overlayActive ?? false;
    this.#tabs.set(entry.tabKey, tab);
    tab.syncMenuShortcuts();
    tab.popups.sync();
    return tab;
  }

  stackOf(window: HubWindow): WindowStack {
    const known = this.#stacks.get(window);
    if (known) return known;
    const stack = new WindowStack(this, window);
    if (window.isDestroyed()) return stack;
    this.#stacks.set(window, stack);
    window.once('closed', () => {
      this.#stacks.delete(window);
      stack.disposeCatcher();
    });
    return stack;
  }

  reconcileWindow(window: HubWindow | undefined, reason: string): void {
    const { registry } = this;
    for (const key of this.#tabs.keys()) if (!registry.getEntry(key)) this.#tabs.delete(key);
    if (window && !window.isDestroyed()) layerTabs(this.stackOf(window), reason);
  }

  getState(tabKey: string): WcvZOrderState | undefined {
    return this.#find(tabKey)?.state;
  }

  /** Gives the tab the keyboard focus, if nothing keeps it below the Hub view. */
  elevate(tabKey: string, reason = 'pointerdown', focusBrowser = true): WcvZOrderState | undefined {
    const tab = this.#find(tabKey);
    if (!tab) return undefined;
    const { guest, parentWindow, isAgentStepActive } = tab.entry;
    this.reconcileWindow(parentWindow, reason);
    if (focusBrowser && tab.zOrder === 1) {
      tab.grantFocus();
      // In a window behind, the tab gets the focus once the user is back there.
      if (parentWindow.isFocused()) guest.focus();
    } else if (focusBrowser && !isAgentStepActive) {
      this.registry.requestRemoteControlRevocation(tabKey);
    }
    return tab.state;
  }

  /** Takes the focus grant from the tab. Moves neither the focus nor a view. */
  demote(tabKey: string, reason = 'hub-interaction'): WcvZOrderState | undefined {
    const tab = this.#find(tabKey);
    if (tab && !(TRANSIENT_REASONS.includes(reason) && tab.isUsersFullscreen)) {
      this.registry.exitHtmlFullscreen(tabKey);
      tab.revokeFocus();
    }
    return tab?.state;
  }

  /** Gives the keyboard focus to the Hub page. */
  focusHub(tabKey: string): void {
    const tab = this.#find(tabKey);
    if (!tab?.entry.visible || isGuestAgentControlled(tab.entry.webContentsId)) return;
    if (tab.stack.window.isDestroyed()) return;
    this.registry.exitHtmlFullscreen(tabKey);
    tab.revokeFocus();
    tab.stack.focusHub();
  }

  revokeFocusGrant(tabKey: string): void {
    this.#find(tabKey)?.revokeFocus();
  }

  setOverlayActive(tabKey: string, active: boolean): WcvZOrderState | undefined {
    const reason = active ? 'overlay-active' : 'overlay-inactive';
    return this.#block(tabKey, { overlayActive: active }, reason);
  }

  setHumanPromptOpen(tabKey: string, open: boolean): WcvZOrderState | undefined {
    const reason = open ? 'human-prompt-open' : 'human-prompt-closed';
    return this.#block(tabKey, { humanPromptOpen: open }, reason);
  }

  setPortalOverlayOpen(window: HubWindow, open: boolean): void {
    this.stackOf(window).isPortalOpen = open;
    this.reconcileWindow(window, open ? 'portal-overlay-open' : 'portal-overlay-closed');
  }

  /** Changes nothing: a tab keeps its layer while something is dragged over it. */
  setDragOverActive(tabKey: string, _active: boolean): WcvZOrderState | undefined {
    return this.getState(tabKey);
  }

  /** Begins or ends an agent's step on the tab. */
  setAgentControlling(tabKey: string, active: boolean): WcvZOrderState | undefined {
    const hadStep = this.registry.getEntry(tabKey)?.isAgentStepActive;
    this.registry.setAgentStepActive(tabKey, active);
    const tab = this.#find(tabKey);
    if (!tab) return undefined;
    const { guest, parentWindow } = tab.entry;
    if (active) tab.stack.catcher?.drags.cancel(tab);
    this.reconcileWindow(parentWindow, active ? 'agent-controlling' : 'agent-controlling-ended');
    if (active) {
      void tab.session.attach();
    } else {
      // An agent that has pinned the tab may go on with its drag in the next step.
      if (hadStep && !tab.entry.pinned) tab.input.releaseAll();
      tab.viewport.reset();
      tab.dismissAgentsPopups();
    }
    void tab.session.syncFocusEmulation();
    void tab.session.syncDragInterception();
    void this.dialogController.syncFallbackContext(guest);
    return tab.state;
  }

  /** Goes back or forward. False if there is nowhere to go. */
  navigateGuestHistory(tabKey: string, direction: HistoryDirection): boolean {
    const tab = this.#find(tabKey);
    return tab !== undefined && moveInHistory(tab, direction);
  }

  /** Loads the address. False if tabs may not open it. */
  async navigate(tabKey: string, url: string): Promise<boolean> {
    const tab = this.#find(tabKey);
    return tab !== undefined && openAddress(tab, url);
  }

  async dispatchMouseEvent(tabKey: string, params: WcvCdpMouseParams): Promise<void> {
    await this.#find(tabKey)?.input.mouse(params);
  }

  async dispatchKeyEvent(
    tabKey: string,
    params: Protocol.Input.DispatchKeyEventRequest,
  ): Promise<void> {
    await this.#find(tabKey)?.input.key(params);
  }

  async insertText(tabKey: string, text: string): Promise<void> {
    await this.#find(tabKey)?.input.text(text);
  }

  /** Releases the buttons and keys that an agent or a viewer still holds down in the tab. */
  releaseInput(tabKey: string): void {
    this.#find(tabKey)?.input.releaseAll();
  }

  /** Sets the size at which the page lays out, or clears it with null. False if the page can't have it. */
  async setViewportSize(tabKey: string, size: Size | null): Promise<boolean> {
    return this.#find(tabKey)?.viewport.set(size) ?? false;
  }

  /** A screenshot of the tab in full size, hidden or not. */
  async capturePageImage(tabKey: string): Promise<NativeImage | null> {
    const tab = this.#find(tabKey);
    return tab ? captureTab(tab) : null;
  }

  async capturePage(tabKey: string): Promise<string | null> {
    const image = await this.capturePageImage(tabKey);
    return image && toSmallDataUrl(image);
  }

  #find(tabKey: string): StackedTab | undefined {
    const entry = this.registry.getEntry(tabKey);
    return entry && !entry.guest.isDestroyed() ? this.tabOf(entry) : undefined;
  }

  #block(
    tabKey: string,
    blocker: Partial<Pick<StackedTab, 'overlayActive' | 'humanPromptOpen'>>,
    reason: string,
  ): WcvZOrderState | undefined {
    const tab = this.#find(tabKey);
    if (!tab) return undefined;
    Object.assign(tab, blocker);
    this.reconcileWindow(tab.entry.parentWindow, reason);
    return tab.state;
  }

  /** Sets up a tab that was created in its window or has moved there. */
  async #receive(entry: WcvTabEntry): Promise<void> {
    if (entry.guest.isDestroyed()) return;
    const tab = this.tabOf(entry);
    if (!entry.visible) {
      tab.showCursor('default');
      const wasSeen = tab.zOrder === 1 || tab.hasFocusGrant;
      if (wasSeen) this.reconcileWindow(entry.parentWindow, 'tab-reparented');
    }
    await tab.session.syncFocusEmulation();
    await tab.session.syncDragInterception();
    // A page that waits for its server takes no commands. It gets its size with its next document.
    if (tab.isLive && !entry.guest.isWaitingForResponse()) await tab.viewport.sync();
  }

  /** Follows the registry, which has let the tab into fullscreen or taken it out. */
  #changeFullscreen(entry: WcvTabEntry, active: boolean): void {
    const { guest, parentWindow, tabKey } = entry;
    if (!active) return this.reconcileWindow(parentWindow, 'leave-html-full-screen');
    const tab = this.tabOf(entry);
    if (tab.isBlocked) return this.registry.exitHtmlFullscreen(tabKey);
    tab.grantFocus();
    this.reconcileWindow(parentWindow, 'enter-html-full-screen');
    guest.focus();
  }
}
