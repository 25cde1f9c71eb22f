/** Wraps the handlers of the Hub page's calls: may the page name the tab, and is the tab there? */
import type { WebContents } from 'electron';
import { waitForWebContentsCanExecuteJs } from '../../guest/scripts/isolatedWorlds.ts';
import { within } from '../../util/within.ts';
import type { Handler, SenderEvent } from '../../windows/ipc/channelHandlers.ts';
import { isLocalHubTopFrame } from '../../windows/ipc/senders.ts';
import { type HubWindow, resolveHubWindowFromWebContents } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';

const MAX_TAB_KEY_LENGTH = 256;
/**
 * Timeout for the load of a tab that comes back from eviction, before it gets input or a screenshot is
 * taken.
 */
const PAGE_LOAD_TIMEOUT_MS = 1000;

export const isTextUpTo = (value: unknown, length: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= length;

export const isTabKey = (value: unknown): value is string => isTextUpTo(value, MAX_TAB_KEY_LENGTH);

/** The window of the calling Hub page, which always has one. */
export const windowOf = ({ sender }: SenderEvent) => resolveHubWindowFromWebContents(sender)!;

export function requireMainFrame(event: SenderEvent): void {
  if (!isLocalHubTopFrame(event)) throw new Error('Unauthorized WCV IPC caller');
}

interface TabCall {
  tabKey: string;
  page: WebContents;
  window: HubWindow;
  /** Whether an agent's step on the tab has ended since the call. */
  isAfterStep?: boolean;
}

/** Handles a call for a tab. It must check all arguments but the tab's key itself. */
type TabHandler = (call: TabCall, ...args: never[]) => unknown;

export class TabCalls {
  readonly #registry: WcvBrowserRegistry;

  constructor(registry: WcvBrowserRegistry) {
    this.#registry = registry;
  }

  /** Whether the caller owns the tab. Any Hub page may use a key that no tab has yet. */
  mayName({ sender }: SenderEvent, tabKey: unknown): boolean {
    const key = tabKey as string;
    const owner =
      this.#registry.getEntry(key)?.hubSenderId ?? this.#registry.getEvictedSenderId(key);
    return owner === undefined || owner === sender.id;
  }

  requireOwner(event: SenderEvent, tabKey: unknown): void {
    if (this.mayName(event, tabKey)) return;
    throw new Error(`WCV tab ${tabKey} is not owned by calling renderer`);
  }

  forOwner(handler: TabHandler): Handler {
    return (event, tabKey, ...args) => {
      this.requireOwner(event, tabKey);
      const call = { tabKey: tabKey as string, page: event.sender, window: windowOf(event) };
      return handler(call, ...(args as never[]));
    };
  }

  /**
   * For calls that need the tab's page: an evicted tab is restored first, and kept until the call is done.
   */
  onLiveTab(handler: TabHandler): Handler {
    return this.forOwner((call, ...args) =>
      this.#registry.withOperationPin(call.tabKey, async () => {
        const registry = this.#registry;
        const returning = registry.rehydrateEvicted(call.window, call.page, call.tabKey);
        const tab = registry.getEntry(call.tabKey);
        const endedSteps = tab?.endedSteps;
        if (await returning) {
          // Click positions and screenshots are meant for the page as it looks when loaded.
          await within(PAGE_LOAD_TIMEOUT_MS, waitForWebContentsCanExecuteJs(tab?.guest));
        }
        return handler({ ...call, isAfterStep: tab?.endedSteps !== endedSteps }, ...args);
      }),
    );
  }

  /** Like `onLiveTab`, for the input of the user or of an agent's step. */
  forInput(handler: TabHandler): Handler {
    return this.onLiveTab((call, ...args) => {
      // The user may have stopped the agent for this very input.
      if (call.isAfterStep) return undefined;
      this.takeFromRemoteViewer(call.tabKey);
      return handler(call, ...args);
    });
  }

  /** Ends a remote viewer's control of the tab, unless it is an agent that acts on the tab. */
  takeFromRemoteViewer(tabKey: string): void {
    if (this.#registry.getEntry(tabKey)?.isAgentStepActive) return;
    this.#registry.requestRemoteControlRevocation(tabKey, 'local-user-interaction');
  }
}
