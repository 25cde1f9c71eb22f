import {
  app,
  type FindInPageOptions,
  type ProcessMetric,
  type Rectangle,
  type Session,
  shell,
  type WebContents,
  WebContentsView,
  type WebContentsViewConstructorOptions,
} from 'electron';
import { notifyGuestAgentControlArmed } from '../guest/agentControl.ts';
import type { GuestProcess } from '../guest/channels/guestHandlers.ts';
import { deviceChooserController } from '../guest/devices/deviceChooser.ts';
import {
  type GuestDialogController,
  guestDialogController,
} from '../guest/dialogs/guestDialogController.ts';
import type { GuestHostContext } from '../guest/guestHosts.ts';
import { guestPromptController } from '../guest/prompts/guestPromptController.ts';
import { unexpected } from '../util/unexpected.ts';
import type { HubWindow } from '../windows/registry.ts';
import type { WcvAgentCursorState } from './remoteControl.ts';
import { acquireTab } from './tabs/acquiring.ts';
import { BrowserPane } from './tabs/browserPane.ts';
import { placeTab } from './tabs/clipGeometry.ts';
import { evictIdleTabs, restoreAndShowEvictedTab, restoreEvictedTab } from './tabs/eviction.ts';
import type { WcvStopFindAction } from './tabs/find.ts';
import { computeGuestMemoryBytesByWebContentsId } from './tabs/guestMemory.ts';
import { leaveFullscreen } from './tabs/htmlFullscreen.ts';
import type { WcvTabSnapshot } from './tabs/messages.ts';
import { hideTab, parkTab } from './tabs/parking.ts';
import type {
  WcvAcquireRequest,
  WcvBoundsOptions,
  WcvEvictedTab,
  WcvTabEntry,
} from './tabs/tab.ts';

const GIB = 1024 ** 3;
const MIB = 1024 ** 2;

export interface WcvBrowserRegistryOptions {
  createView: (options: WebContentsViewConstructorOptions) => WebContentsView;
  /** Gives the session its proxy. A tab loads nothing before that is done. */
  configureProxy: (session: Session) => Promise<void>;
  dialogController: GuestDialogController;
  /** Lets the pages of tabs sign in with passkeys. */
  passkeys?: {
    configureSessionWebAuthn(session: Session): void;
    /** Closes the passkey sheet of a tab that its user no longer sees or drives. */
    cancelForGuest(webContentsId: number): void;
  };
  openExternal: (url: string) => Promise<void>;
  getAppMetrics: () => ProcessMetric[];
  /** Idle hidden tabs that are kept at most. */
  maxHiddenTabs: number;
  /** Idle hidden tabs that are kept whatever memory they take. */
  minHiddenTabs: number;
  memoryBudgetBytes: number;
  /** The memory that a page counts for when it can't be measured. */
  fallbackGuestMemoryBytes: number;
}

const DEFAULTS: WcvBrowserRegistryOptions = {
  createView: (options) => new WebContentsView(options),
  configureProxy: async () => {},
  dialogController: guestDialogController,
  openExternal: (url) => shell.openExternal(url),
  getAppMetrics: () => app.getAppMetrics(),
  maxHiddenTabs: 20,
  minHiddenTabs: 3,
  memoryBudgetBytes: 2 * GIB,
  fallbackGuestMemoryBytes: 50 * MIB,
};

/** Calls all listeners, also when one throws: some calls come amid the user's own input. */
function callAll<Args extends unknown[]>(
  listeners: Set<(...args: Args) => void>,
  ...args: Args
): void {
  for (const listener of [...listeners]) {
    try {
      listener(...args);
    } catch (error) {
      unexpected(error);
    }
  }
}

function subscribe<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/**
 * Owns the tabs of the built-in browser: one native view for each tab key, which belongs to one Hub
 * page in one Hub window. Callers name tabs by their keys; a call for a tab that is gone does nothing.
 */
export class WcvBrowserRegistry {
  readonly options: WcvBrowserRegistryOptions;

  /** The tabs that have a page, by key, the newest page last. Users also see evicted ones. */
  readonly entries = new Map<string, WcvTabEntry>();
  /** The same tabs by the id of their page. */
  readonly byWebContentsId = new Map<number, WcvTabEntry>();
  readonly #panes = new WeakMap<HubWindow, BrowserPane>();

  /** Tabs whose page was closed to save memory, by key. */
  readonly evicted = new Map<string, WcvEvictedTab>();
  readonly rehydrating = new Map<string, Promise<WcvTabSnapshot>>();
  /** How many operations run on each tab, by key. A tab isn't evicted while any does. */
  readonly operationPins = new Map<string, number>();
  readonly #userMutedTabs = new Set<string>();

  readonly htmlFullscreenListeners = new Set<(tab: WcvTabEntry, entered: boolean) => void>();
  readonly clipVisibilityListeners = new Set<(window: HubWindow, reason: string) => void>();
  readonly #acquiredListeners = new Set<(tab: WcvTabEntry) => unknown>();
  readonly #agentCursorListeners = new Set<(tabKey: string) => void>();
  readonly #controlRevokedListeners = new Set<(tabKey: string, reason: string) => void>();
  readonly #streamDisconnectListeners = new Set<(tabKey: string) => void>();

  constructor(options: Partial<WcvBrowserRegistryOptions> = {}) {
    this.options = { ...DEFAULTS, ...options };
  }

  getEntry(tabKey: string): WcvTabEntry | undefined {
    return this.entries.get(tabKey);
  }

  getEntryByWebContentsId(webContentsId: number): WcvTabEntry | undefined {
    return this.byWebContentsId.get(webContentsId);
  }

  getEntriesForWindow(window: HubWindow): WcvTabEntry[] {
    return [...this.entries.values()].filter(({ parentWindow }) => parentWindow === window);
  }

  /** The pane in which the window shows its tabs. */
  paneOf(window: HubWindow): BrowserPane {
    const pane = this.#panes.get(window) ?? new BrowserPane(this, window);
    this.#panes.set(window, pane);
    return pane;
  }

  // Opening, closing and eviction

  acquire(
    window: HubWindow,
    hubSender: WebContents,
    request: WcvAcquireRequest,
  ): Promise<WcvTabSnapshot> {
    return acquireTab(this, window, hubSender, request);
  }

  /** The Hub page gets its tab once all listeners are done, one after the other. */
  onTabAcquired(listener: (tab: WcvTabEntry) => unknown): () => void {
    return subscribe(this.#acquiredListeners, listener);
  }

  async notifyTabAcquired(tab: WcvTabEntry): Promise<void> {
    for (const listener of [...this.#acquiredListeners]) {
      try {
        await listener(tab);
      } catch (error) {
        unexpected(error);
      }
    }
  }

  /** Closes the tab, evicted or not, and forgets all that is known of its key. */
  dispose(tabKey: string): void {
    const tab = this.entries.get(tabKey);
    const { parentWindow } = tab ?? this.evicted.get(tabKey) ?? {};
    if (parentWindow) this.paneOf(parentWindow).forgetRequest(tabKey);
    this.rehydrating.delete(tabKey);
    this.evicted.delete(tabKey);
    this.#userMutedTabs.delete(tabKey);
    tab?.dispose('disposed');
  }

  evictHiddenIfNeeded(): void {
    evictIdleTabs(this);
  }

  hasEvicted(tabKey: string, senderId?: number): boolean {
    const evicted = this.evicted.get(tabKey);
    return evicted !== undefined && (senderId === undefined || evicted.hubSenderId === senderId);
  }

  getEvictedSenderId(tabKey: string): number | undefined {
    return this.evicted.get(tabKey)?.hubSenderId;
  }

  rehydrateEvicted(
    window: HubWindow,
    hubSender: WebContents,
    tabKey: string,
  ): Promise<WcvTabSnapshot | null> {
    return restoreEvictedTab(this, window, hubSender, tabKey);
  }

  rehydrateEvictedAndShow(
    window: HubWindow,
    hubSender: WebContents,
    tabKey: string,
    slot: Rectangle,
    options?: WcvBoundsOptions,
  ): Promise<WcvTabSnapshot | null> {
    return restoreAndShowEvictedTab(this, window, hubSender, tabKey, slot, options);
  }

  /** Runs the operation. The tab isn't evicted meanwhile. */
  async withOperationPin<Result>(
    tabKey: string,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    const pins = this.operationPins;
    pins.set(tabKey, (pins.get(tabKey) ?? 0) + 1);
    try {
      return await operation();
    } finally {
      const left = (pins.get(tabKey) ?? 1) - 1;
      if (left > 0) pins.set(tabKey, left);
      else pins.delete(tabKey);
    }
  }

  /** The memory of each page in bytes, by the id of its web contents. */
  computeGuestMemoryBytes(guests: GuestProcess[]): Map<number, number> {
    let metrics: ProcessMetric[] = [];
    try {
      metrics = this.options.getAppMetrics();
    } catch (error) {
      unexpected(error);
    }
    return computeGuestMemoryBytesByWebContentsId(guests, metrics);
  }

  // Showing and hiding

  /** Shows the tab in its slot. If there is no such tab, the window shows none. */
  show(
    tabKey: string,
    slot: Rectangle,
    window: HubWindow,
    options?: WcvBoundsOptions,
  ): WcvTabSnapshot | null {
    const { parentWindow = window } = this.entries.get(tabKey) ?? {};
    return this.paneOf(parentWindow).show(tabKey, slot, options);
  }

  hide(tabKey: string): void {
    const tab = this.entries.get(tabKey);
    if (!tab) return;
    tab.pane.forgetRequest(tabKey);
    hideTab(tab);
    this.evictHiddenIfNeeded();
  }

  setBounds(tabKey: string, slot: Rectangle, options?: WcvBoundsOptions): void {
    const tab = this.entries.get(tabKey);
    if (tab) placeTab(tab, slot, options);
  }

  /** Puts a hidden tab above the other hidden ones, which would cover it in a screenshot. */
  prepareHiddenCapture(tabKey: string): void {
    const tab = this.entries.get(tabKey);
    if (tab && !tab.visible && !tab.guest.isDestroyed()) parkTab(tab);
  }

  exitHtmlFullscreen(tabKey: string): void {
    const tab = this.entries.get(tabKey);
    if (tab?.htmlFullscreen) leaveFullscreen(tab, true);
  }

  onHtmlFullscreenChanged(listener: (tab: WcvTabEntry, entered: boolean) => void): () => void {
    return subscribe(this.htmlFullscreenListeners, listener);
  }

  /** Called when a window shows another tab, or another part of one. */
  onClipVisibilityChanged(listener: (window: HubWindow, reason: string) => void): () => void {
    return subscribe(this.clipVisibilityListeners, listener);
  }

  // Sound, text search and external links

  setUserMuted(tabKey: string, muted: boolean): void {
    if (muted) this.#userMutedTabs.add(tabKey);
    else this.#userMutedTabs.delete(tabKey);
    const tab = this.entries.get(tabKey);
    if (tab && !tab.guest.isDestroyed()) tab.guest.setAudioMuted(muted || !tab.visible);
  }

  isUserMuted(tabKey: string): boolean {
    return this.#userMutedTabs.has(tabKey);
  }

  find(tabKey: string, text: string, options: Required<FindInPageOptions>, token: number): void {
    this.entries.get(tabKey)?.searches.find(text, options, token);
  }

  stopFind(tabKey: string, action: WcvStopFindAction): void {
    this.entries.get(tabKey)?.searches.stop(action);
  }

  openExternalUrl(url: string): Promise<void> {
    return this.options.openExternal(url);
  }

  // Where the device choosers and prompts of a tab's page are shown

  resolveDeviceChooserHost(webContentsId: number): GuestHostContext | null {
    return this.#living(webContentsId)?.host ?? null;
  }

  resolvePromptHostContext(webContentsId: number): GuestHostContext | null {
    return this.#living(webContentsId)?.host ?? null;
  }

  // Agents

  /** Marks a tab that an agent keeps between its steps, too. */
  setPinned(tabKey: string, pinned: boolean): void {
    const tab = this.entries.get(tabKey);
    if (!tab) return;
    tab.pinned = pinned;
    if (pinned) tab.memory.everAgentOwned = true;
    this.evictHiddenIfNeeded();
  }

  setAgentStepActive(tabKey: string, active: boolean): void {
    const tab = this.entries.get(tabKey);
    if (tab && active) this.#beginStep(tab);
    else if (tab) this.#endStep(tab);
    if (active) this.requestRemoteControlRevocation(tabKey, 'agent-step-started');
  }

  #beginStep(tab: WcvTabEntry): void {
    const { webContentsId } = tab;
    guestPromptController.cancelForGuest(webContentsId);
    tab.isAgentStepActive = true;
    tab.memory.everAgentOwned = true;
    notifyGuestAgentControlArmed(webContentsId);
    if (tab.htmlFullscreen) leaveFullscreen(tab, true);
    deviceChooserController.cancelForGuest(webContentsId);
    this.options.passkeys?.cancelForGuest(webContentsId);
  }

  #endStep(tab: WcvTabEntry): void {
    const { isAgentStepActive, visible, pane } = tab;
    tab.isAgentStepActive = false;
    tab.endedSteps++;
    // During the step the page kept its size, whatever the pane's was.
    if (isAgentStepActive && visible) pane.layOut();
    this.evictHiddenIfNeeded();
  }

  isGuestAgentOwned(webContentsId: number): boolean {
    const { isAgentStepActive = false, pinned = false } = this.#living(webContentsId) ?? {};
    return isAgentStepActive || pinned;
  }

  isTabEverAgentOwned(tabKey: string): boolean {
    const tab = this.entries.get(tabKey) ?? this.evicted.get(tabKey);
    return tab?.memory.everAgentOwned ?? false;
  }

  setAgentCursor(tabKey: string, cursor: WcvAgentCursorState | null): void {
    const tab = this.entries.get(tabKey);
    if (!tab || tab.crashed || tab.agentCursor === cursor) return;
    tab.agentCursor = cursor;
    callAll(this.#agentCursorListeners, tabKey);
  }

  onAgentCursorChanged(listener: (tabKey: string) => void): () => void {
    return subscribe(this.#agentCursorListeners, listener);
  }

  // Remote viewers. The user and the agent win over them: a call that comes too late does nothing.

  setRemoteStreamActive(tabKey: string, active: boolean): void {
    const tab = this.entries.get(tabKey);
    if (!tab || (active && (tab.crashed || tab.guest.isDestroyed()))) return;
    const isChange = tab.remoteStreamActive !== active;
    if (!isChange && (active || !tab.remoteControlActive)) return;
    tab.remoteStreamActive = active;
    if (!active) tab.remoteControlActive = false;
    if (isChange) this.#placeForViewers(tab);
    tab.sendEvent('remote-state-changed');
    if (isChange && !active) this.evictHiddenIfNeeded();
  }

  /** A hidden tab goes on painting while a remote viewer watches it. */
  #placeForViewers(tab: WcvTabEntry): void {
    const { pane, view, guest, visible, remoteStreamActive } = tab;
    if (pane.clip) {
      pane.layOut();
    } else if (!visible && !guest.isDestroyed()) {
      if (remoteStreamActive) view.setVisible(true);
      parkTab(tab);
    }
    pane.notifyChange(remoteStreamActive ? 'remote-stream-started' : 'remote-stream-stopped');
  }

  isRemoteStreamActive(tabKey: string): boolean {
    const tab = this.entries.get(tabKey);
    return !!tab && tab.remoteStreamActive && !tab.crashed && !tab.guest.isDestroyed();
  }

  setRemoteControlActive(tabKey: string, active: boolean): void {
    const tab = this.entries.get(tabKey);
    if (!tab || tab.remoteControlActive === active) return;
    if (active && (tab.crashed || tab.isAgentStepActive || tab.guest.isDestroyed())) return;
    tab.remoteControlActive = active;
    tab.sendEvent('remote-state-changed');
    if (!active) this.evictHiddenIfNeeded();
  }

  isRemoteControlActive(tabKey: string): boolean {
    const tab = this.entries.get(tabKey);
    const isControlled = !!tab && tab.remoteControlActive && !tab.isAgentStepActive;
    return isControlled && !tab.crashed && !tab.guest.isDestroyed();
  }

  /** Calls the listeners also when no viewer controls the tab: one may be about to. */
  requestRemoteControlRevocation(tabKey: string, reason = 'local-user-interaction'): void {
    this.setRemoteControlActive(tabKey, false);
    callAll(this.#controlRevokedListeners, tabKey, reason);
  }

  requestRemoteStreamDisconnect(tabKey: string): void {
    this.requestRemoteControlRevocation(tabKey, 'local-disconnect');
    callAll(this.#streamDisconnectListeners, tabKey);
  }

  onRemoteControlRevoked(listener: (tabKey: string, reason: string) => void): () => void {
    return subscribe(this.#controlRevokedListeners, listener);
  }

  onRemoteStreamDisconnectRequested(listener: (tabKey: string) => void): () => void {
    return subscribe(this.#streamDisconnectListeners, listener);
  }

  #living(webContentsId: number): WcvTabEntry | undefined {
    const tab = this.byWebContentsId.get(webContentsId);
    return tab?.guest.isDestroyed() ? undefined : tab;
  }
}
