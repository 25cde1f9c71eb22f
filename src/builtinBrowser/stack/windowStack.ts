import { type Point, screen, type WebContents } from 'electron';
import { notifyGuestAgentLeft } from '../../guest/agentControl.ts';
import { unexpected } from '../../util/unexpected.ts';
import {
  getHubCatcherView,
  getHubClipView,
  getHubView,
  getHubWebContents,
  type HubWindow,
} from '../../windows/registry.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { toDip } from './catcherPoints.ts';
import type { StackedTab } from './stackedTab.ts';
import { WindowCatcher } from './windowCatcher.ts';

/** The view stack of one Hub window: its Hub page, its tabs and its catcher. */
export class WindowStack {
  readonly controller: WcvZOrderController;
  readonly window: HubWindow;
  /** An overlay of the Hub page covers the whole window. */
  isPortalOpen = false;
  #catcher: WindowCatcher | undefined;
  #isHubHidden = false;
  /** The page that gets the focus when the user returns to the window. Undefined: the one that had it. */
  #pageOnReturn: WebContents | undefined;

  constructor(controller: WcvZOrderController, window: HubWindow) {
    this.controller = controller;
    this.window = window;
    window.on('blur', () => {
      this.#pageOnReturn = this.focusedTab?.entry.guest;
    });
    window.on('focus', () => {
      const next = this.#pageOnReturn;
      // The tab that the user has left may have lost its focus grant meanwhile. It gets that back with the focus, which
      // would end a remote viewer's control.
      const left = this.tabs.find(
        ({ entry, isOnTop }) => isOnTop && !entry.remoteControlActive && entry.guest === next,
      );
      const tab = this.focusedTab ?? left;
      if (tab) tab.entry.guest.focus();
      // If that tab was hidden, moved or closed, no page of the window has the focus.
      else if (next) this.hub?.focus();
    });
    const page = getHubWebContents(window);
    page?.on('focus', () => {
      // On some systems this comes before the window's own event.
      this.#pageOnReturn = undefined;
      this.revokeFocusGrants();
    });
    page?.on('render-process-gone', () => this.forgetHubPage('hub-render-process-gone'));
    page?.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) this.forgetHubPage('hub-reload');
    });
  }

  /** Whether this is a three-layer window, whose tabs always lie below the Hub view. */
  get hasClip(): boolean {
    return getHubClipView(this.window) !== undefined;
  }

  get hub(): WebContents | undefined {
    const page = getHubWebContents(this.window);
    return page?.isDestroyed() ? undefined : page;
  }

  /** Gives the Hub page the focus, if need be once the user returns to the window. */
  focusHub(): void {
    const { window, hub } = this;
    if (window.isDestroyed()) return;
    if (window.isFocused()) hub?.focus();
    else this.#pageOnReturn = hub;
  }

  /** The catcher of a three-layer window, created at the first call. */
  get catcher(): WindowCatcher | undefined {
    const page = this.window.isDestroyed() ? null : getHubCatcherView(this.window)?.webContents;
    if (!page) return undefined;
    if (!this.#catcher && !page.isDestroyed()) this.#catcher = new WindowCatcher(this, page);
    return this.#catcher;
  }

  get tabs(): StackedTab[] {
    const { controller, window } = this;
    return controller.registry
      .getEntriesForWindow(window)
      .filter(({ guest }) => !guest.isDestroyed())
      .map((entry) => controller.tabOf(entry));
  }

  /** The shown tab to which the user gave the focus. */
  get focusedTab(): StackedTab | undefined {
    return this.tabs.find(({ entry, hasFocusGrant }) => entry.visible && hasFocusGrant);
  }

  /** The system's pointer relative to the window; undefined if the system doesn't tell. */
  get pointer(): Point | undefined {
    if (this.window.isDestroyed()) return undefined;
    try {
      const cursor = screen.getCursorScreenPoint();
      // Wayland always reports this position.
      if (cursor.x === 0 && cursor.y === 0) return undefined;
      const origin = this.window.getContentBounds();
      const point = { x: toDip(cursor.x - origin.x), y: toDip(cursor.y - origin.y) };
      return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : undefined;
    } catch (error) {
      unexpected(error);
      return undefined;
    }
  }

  /** Takes the focus grant from all tabs but one that the user has in fullscreen. */
  revokeFocusGrants(): void {
    for (const tab of this.tabs) if (!tab.isUsersFullscreen) tab.revokeFocus();
  }

  /**
   * Updates the catcher after a change of the tabs. `skip` holds tabs whose popups have been closed
   * already.
   */
  syncCatcher(skip?: Set<StackedTab>): void {
    const { catcher } = this;
    if (catcher) return catcher.sync(skip);
    this.disposeCatcher();
    for (const { session } of this.tabs) {
      if (session.dragInterception.state) void session.syncDragInterception();
    }
  }

  disposeCatcher(): void {
    const catcher = this.#catcher;
    this.#catcher = undefined;
    catcher?.abort();
  }

  /** Hides the Hub view for a tab in fullscreen, which can't lie above it in a window with a catcher. */
  hideHub(isWanted: boolean): void {
    if (this.#isHubHidden === isWanted) return;
    this.#isHubHidden = isWanted;
    if (!this.window.isDestroyed()) getHubView(this.window)?.setVisible(!isWanted);
    if (!isWanted) this.catcher?.expectRestingPointer();
  }

  /** The Hub page has crashed or is reloading: its tabs are hidden, and its agents' steps end. */
  forgetHubPage(reason: string): void {
    const { controller, window, tabs, catcher } = this;
    if (window.isDestroyed()) return;
    const { registry } = controller;
    const shown = tabs.filter(({ entry }) => entry.visible);
    registry.paneOf(window).reset();
    this.isPortalOpen = false;
    catcher?.notePointerElsewhere();

    // The end of a step may evict tabs of this list.
    for (const tab of tabs) {
      const { tabKey, isAgentStepActive, webContentsId } = tab.entry;
      registry.setAgentStepActive(tabKey, false);
      registry.setAgentCursor(tabKey, null);
      notifyGuestAgentLeft(webContentsId);
      Object.assign(tab, { overlayActive: false, humanPromptOpen: false, hasFocusGrant: false });
      if (!tab.isLive) continue;
      tab.input.releaseAll();
      if (!isAgentStepActive) continue;
      tab.viewport.reset();
      if (!shown.includes(tab)) tab.dismissAgentsPopups();
    }
    controller.reconcileWindow(window, reason);
    catcher?.forgetRecovery();
  }
}
