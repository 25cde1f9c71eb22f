import {
  app,
  type ProcessMetric,
  type Rectangle,
  type Session,
  shell,
  type WebContents,
  WebContentsView,
  type WebContentsViewConstructorOptions,
} from 'electron';
import {
  type GuestDialogController,
  guestDialogController,
} from '../guest/dialogs/guestDialogController.ts';
import type { HubWindow } from '../windows/registry.ts';
import { methodsOf } from './methodsOf.ts';
import * as acquiring from './tabs/acquiring.ts';
import * as agentAndRemote from './tabs/agentAndRemote.ts';
import * as clipGeometry from './tabs/clipGeometry.ts';
import * as clipReveal from './tabs/clipReveal.ts';
import * as eviction from './tabs/eviction.ts';
import * as find from './tabs/find.ts';
import * as guestEvents from './tabs/guestEvents.ts';
import * as htmlFullscreen from './tabs/htmlFullscreen.ts';
import * as lookups from './tabs/lookups.ts';
import type { WcvTabSnapshot } from './tabs/messages.ts';
import * as releasing from './tabs/releasing.ts';
import * as showing from './tabs/showing.ts';
import type { WcvEvictedTab, WcvTabEntry } from './tabs/tab.ts';

const GIB = 1024 ** 3;
const MIB = 1024 ** 2;

export interface WcvBrowserRegistryOptions {
  createView: (options: WebContentsViewConstructorOptions) => WebContentsView;
  /** Waited for before a tab loads anything. */
  configureProxy: (session: Session) => Promise<void>;
  dialogController: GuestDialogController;
  /** Lets the pages of tabs sign in with passkeys. */
  passkeys?: {
    configureSessionWebAuthn(session: Session): void;
    attachWebviewWebAuthnUserActivationTracking(guest: WebContents): void;
  };
  openExternal: (url: string) => Promise<void>;
  getAppMetrics: () => ProcessMetric[];
  now: () => number;
  /** More idle hidden tabs than this are never kept. */
  maxHiddenTabs: number;
  /** So many idle hidden tabs stay whatever memory they take. */
  minHiddenTabs: number;
  memoryBudgetBytes: number;
  /** Counted for a page that can't be measured. */
  fallbackGuestMemoryBytes: number;
}

const DEFAULTS: WcvBrowserRegistryOptions = {
  createView: (options) => new WebContentsView(options),
  configureProxy: async () => {},
  dialogController: guestDialogController,
  openExternal: (url) => shell.openExternal(url),
  getAppMetrics: () => app.getAppMetrics(),
  now: Date.now,
  maxHiddenTabs: 20,
  minHiddenTabs: 3,
  memoryBudgetBytes: 2 * GIB,
  fallbackGuestMemoryBytes: 50 * MIB,
};

/**
 * Owns the tabs of the built-in browser: one native view for each tab key, which belongs to one Hub
 * page in one Hub window. What it can do stands in the modules below, a topic in each.
 */
export class WcvBrowserRegistry extends methodsOf(
  acquiring,
  showing,
  releasing,
  lookups,
  guestEvents,
  find,
  agentAndRemote,
  eviction,
  clipGeometry,
  clipReveal,
  htmlFullscreen,
) {
  readonly options: WcvBrowserRegistryOptions;

  /** The living tabs, in the order in which they were made, by key and by the id of their page. */
  readonly entries = new Map<string, WcvTabEntry>();
  readonly byWebContentsId = new Map<number, WcvTabEntry>();

  readonly evicted = new Map<string, WcvEvictedTab>();
  readonly rehydrating = new Map<string, Promise<WcvTabSnapshot>>();
  /** Numbers of running operations for whose length a tab is not evicted. */
  readonly operationPins = new Map<string, number>();

  /** The tab that the page last asked to show in the window. */
  readonly activeRequestedTabByWindow = new WeakMap<HubWindow, string>();
  /** Raised when requests to show a tab in the window no longer hold. */
  readonly windowResetEpoch = new WeakMap<HubWindow, number>();
  /** Where the window last had a tab: the size that a new one starts with. */
  readonly windowSlotBounds = new WeakMap<HubWindow, Rectangle>();
  readonly monitoredWindows = new WeakSet<HubWindow>();

  readonly userMutedTabs = new Set<string>();
  /** Tabs whose first page was blank, which must not stay in their history. */
  readonly bootstrappedBlankEntries = new WeakSet<WcvTabEntry>();
  /** Tabs that somebody navigated, perhaps while they were being set up. */
  readonly externallyNavigatedEntries = new WeakSet<WcvTabEntry>();
  /** The page's tokens of its searches, by the engine's request ids. */
  readonly findTokensByEntry = new WeakMap<WcvTabEntry, Map<number, number>>();
  readonly inFlightFindTokenByEntry = new WeakMap<WcvTabEntry, number>();

  readonly tabAcquiredListeners = new Set<(entry: WcvTabEntry) => unknown>();
  readonly htmlFullscreenListeners = new Set<(entry: WcvTabEntry, entered: boolean) => void>();
  readonly clipVisibilityListeners = new Set<(window: HubWindow, reason: string) => void>();
  readonly remoteControlRevokedListeners = new Set<(tabKey: string, reason: string) => void>();
  readonly remoteStreamDisconnectListeners = new Set<(tabKey: string) => void>();

  constructor(options: Partial<WcvBrowserRegistryOptions> = {}) {
    super();
    this.options = { ...DEFAULTS, ...options };
  }

  /** Keeps the tab from being evicted until the operation is over. */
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
}
