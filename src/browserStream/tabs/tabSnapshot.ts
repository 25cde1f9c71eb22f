import type { WebContents } from 'electron';
import type { BlobInit } from '../../actuator/contract.ts';
import type { BrowserTabInfo } from '../../actuator/proto/gen/browser_viewer_pb.js';
import type { WcvBrowserRegistry } from '../../builtinBrowser/browserRegistry.ts';
import { mapGuestCursorToCss } from '../../builtinBrowser/stack/guestCursor.ts';
import type { WcvTabEntry } from '../../builtinBrowser/tabs/tab.ts';
import type { WcvZOrderController } from '../../builtinBrowser/zOrderController.ts';
import { onGuestAgentControlArmed } from '../../guest/agentControl.ts';
import { within } from '../../util/within.ts';
import { getHubWebContents, getLocalHubPageWindows } from '../../windows/registry.ts';
import type { CaptureSessionState } from '../capture/captureMessages.ts';
import { failed, Refusal } from '../refusal.ts';
import { belongsToConversation } from '../wire/ids.ts';
import { encodeBoundedJpeg } from './frame.ts';
import { buildBrowserTabInfo, displayScaleOf, readTabMeta } from './tabState.ts';

const MAX_BROWSER_VIEWER_TABS = 64;
const DEFAULT_READ_FRAME_MAX_WIDTH_PX = 1920;
const DEFAULT_READ_FRAME_MAX_HEIGHT_PX = 1080;
/** Timeout for a screenshot, and for a tab that comes back from eviction. */
const PAGE_TIMEOUT_MS = 10_000;

/** Events of a tab's page that change the state which viewers are sent. */
const STATE_EVENTS = [
  'did-navigate',
  'did-navigate-in-page',
  'page-title-updated',
  'cursor-changed',
  'did-start-loading',
  'did-stop-loading',
  'did-fail-load',
] as unknown as ['did-navigate'];

interface TabWatch {
  /** The state that viewers are sent may have changed. */
  onChange(): void;
  /** The tab's page has crashed or is destroyed. No calls follow. */
  onTabGone(): void;
}

export interface TabServices {
  registry: WcvBrowserRegistry;
  controller: WcvZOrderController;
}

/**
 * Reads, for remote viewers, the tabs of a conversation. Viewers see only tabs that an agent has had at some
 * time: all others are the user's own.
 */
export class BrowserViewerTabSnapshotController {
  readonly #registry: WcvBrowserRegistry;
  readonly #controller: WcvZOrderController;
  readonly #cursors = new WeakMap<WebContents, { css: string }>();

  constructor({ registry, controller }: TabServices) {
    this.#registry = registry;
    this.#controller = controller;
  }

  hasBrowserHost(): boolean {
    return getLocalHubPageWindows().length > 0;
  }

  getLiveOwnedEntry(tabKey: string): WcvTabEntry | undefined {
    const entry = this.#registry.getEntry(tabKey);
    return entry && this.#isLiveAndOwned(entry) ? entry : undefined;
  }

  listConversationTabs(rootConversationId: string): BrowserTabInfo[] {
    const tabs = this.#tabsOf(rootConversationId).slice(0, MAX_BROWSER_VIEWER_TABS);
    return tabs.map((entry) => this.buildBrowserTabInfo(entry));
  }

  buildBrowserTabInfo(entry: WcvTabEntry): BrowserTabInfo {
    return buildBrowserTabInfo(this.#registry, entry);
  }

  buildCaptureSessionState(entry: WcvTabEntry): CaptureSessionState {
    const { guest, webContentsId, parentWindow, agentCursor } = entry;
    const isAgents = this.#registry.isGuestAgentOwned(webContentsId);
    return {
      tabMeta: readTabMeta(entry),
      cssCursor: this.#cursorOf(guest).css,
      agentCursor: isAgents ? agentCursor : null,
      devicePixelRatio: displayScaleOf(parentWindow),
    };
  }

  /**
   * Runs the work on the requested tab, which isn't evicted meanwhile. Without a key it chooses the tab that
   * the viewer most likely wants. Only a tab requested by its key is brought back from eviction.
   */
  async withPinnedOfferTab<Result>(
    rootConversationId: string,
    requestedKey: string,
    work: (entry: WcvTabEntry) => Promise<Result>,
  ): Promise<{ result: Result; tab: BrowserTabInfo }> {
    const registry = this.#registry;
    const tabKey = requestedKey || this.#likeliestTabOf(rootConversationId)?.tabKey;
    if (!tabKey) throw new Refusal('TAB_NOT_FOUND', 'No live browser tab for conversation');
    return registry.withOperationPin(tabKey, async () => {
      const entry = await this.#resolveLiveOrRehydratedTab(tabKey);
      if (!entry) throw new Refusal('TAB_NOT_FOUND', 'Browser tab not found');
      const [outcome] = await Promise.allSettled([work(entry)]);
      // If the tab is gone, that is why the work has failed.
      const after = this.getLiveOwnedEntry(tabKey);
      if (!after) throw new Refusal('TAB_NOT_FOUND', 'Tab closed while opening view');
      if (outcome.status === 'rejected') throw outcome.reason;
      return { result: outcome.value, tab: this.buildBrowserTabInfo(after) };
    });
  }

  /** A screenshot of the tab of at most this size. 0 stands for the default limit. */
  readFrame(
    tabKey: string,
    maxWidthPx: number,
    maxHeightPx: number,
  ): Promise<{ tab: BrowserTabInfo; frame: BlobInit }> {
    const caps = {
      width: maxWidthPx || DEFAULT_READ_FRAME_MAX_WIDTH_PX,
      height: maxHeightPx || DEFAULT_READ_FRAME_MAX_HEIGHT_PX,
    };
    return this.#registry.withOperationPin(tabKey, async () => {
      const capture = this.#controller.capturePageImage(tabKey).catch(() => null);
      const image = await within(PAGE_TIMEOUT_MS, capture);
      const entry = this.getLiveOwnedEntry(tabKey);
      if (!entry) throw new Refusal('TAB_NOT_FOUND', 'Tab closed while capturing frame');
      if (!image || image.isEmpty()) {
        throw failed('Failed to capture browser frame');
      }
      const frame = encodeBoundedJpeg(image, caps);
      if (!frame) throw failed('Failed to encode JPEG frame');
      return { tab: this.buildBrowserTabInfo(entry), frame };
    });
  }

  /**
   * Calls back at every change of the tab's state, until the returned function is called or the page is
   * gone.
   */
  watchTabState({ tabKey, guest, webContentsId }: WcvTabEntry, watch: TabWatch): () => void {
    // Its listener must be added first: it updates the cursor that is part of the state.
    this.#cursorOf(guest);
    const change = () => watch.onChange();
    const gone = () => {
      stop();
      watch.onTabGone();
    };
    const unsubscribers = [
      this.#registry.onAgentCursorChanged((changed) => changed === tabKey && change()),
      onGuestAgentControlArmed((id) => id === webContentsId && change()),
    ];
    const stop = () => {
      for (const unsubscribe of unsubscribers.splice(0)) unsubscribe();
      for (const event of STATE_EVENTS) guest.off(event, change);
      guest.off('render-process-gone', gone);
      guest.off('destroyed', gone);
    };
    for (const event of STATE_EVENTS) guest.on(event, change);
    guest.on('render-process-gone', gone);
    guest.on('destroyed', gone);
    return stop;
  }

  #isLiveAndOwned({ tabKey, guest, crashed, parentWindow }: WcvTabEntry): boolean {
    return (
      !crashed &&
      !guest.isDestroyed() &&
      !guest.isCrashed() &&
      this.#registry.isTabEverAgentOwned(tabKey) &&
      getLocalHubPageWindows().includes(parentWindow)
    );
  }

  /** The conversation's tabs: shown ones first, then by when they were last shown. */
  #tabsOf(rootConversationId: string): WcvTabEntry[] {
    return getLocalHubPageWindows()
      .flatMap((window) => this.#registry.getEntriesForWindow(window))
      .filter((entry) => belongsToConversation(entry.tabKey, rootConversationId))
      .filter((entry) => this.#isLiveAndOwned(entry))
      .sort(
        (a, b) =>
          Number(b.visible) - Number(a.visible) ||
          b.lastShownAt - a.lastShownAt ||
          a.tabKey.localeCompare(b.tabKey),
      );
  }

  #likeliestTabOf(rootConversationId: string): WcvTabEntry | undefined {
    const tabs = this.#tabsOf(rootConversationId);
    const isAgents = (entry: WcvTabEntry) => this.#registry.isGuestAgentOwned(entry.webContentsId);
    return tabs.find(isAgents) ?? tabs[0];
  }

  /** The tab, which is brought back if it was evicted. That takes the Hub page that owned it. */
  async #resolveLiveOrRehydratedTab(tabKey: string): Promise<WcvTabEntry | undefined> {
    const registry = this.#registry;
    if (!registry.isTabEverAgentOwned(tabKey)) return undefined;
    const owner = registry.getEntry(tabKey)?.hubSenderId ?? registry.getEvictedSenderId(tabKey);
    for (const window of getLocalHubPageWindows()) {
      const page = getHubWebContents(window);
      if (page?.id !== owner || !page || page.isDestroyed()) continue;
      // Also waits for a tab that another caller is bringing back.
      const returned = registry.rehydrateEvicted(window, page, tabKey).catch(() => {});
      await within(PAGE_TIMEOUT_MS, returned);
    }
    return this.getLiveOwnedEntry(tabKey);
  }

  #cursorOf(guest: WebContents): { css: string } {
    const known = this.#cursors.get(guest);
    if (known) return known;
    const cursor = { css: 'default' };
    this.#cursors.set(guest, cursor);
    guest.on('cursor-changed', (_event, type) => {
      cursor.css = mapGuestCursorToCss(type);
    });
    return cursor;
  }
}
