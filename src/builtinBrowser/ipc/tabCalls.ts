/** Calls of the Hub page for its tabs. That it is a Hub page has been checked before. */
import type { WebContents } from 'electron';
import { waitForWebContentsCanExecuteJs } from '../../guest/scripts/isolatedWorlds.ts';
import { within } from '../../util/within.ts';
import type { Handler, SenderEvent } from '../../windows/ipc/registerHandlers.ts';
import { isLocalHubTopFrame } from '../../windows/ipc/senders.ts';
import { type HubWindow, resolveHubWindowFromWebContents } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';

const MAX_TAB_KEY_LENGTH = 256;
/** A page may load for ever. */
const PAGE_LOAD_TIMEOUT_MS = 1000;

export const isTextUpTo = (value: unknown, length: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= length;

export const isTabKey = (value: unknown): value is string => isTextUpTo(value, MAX_TAB_KEY_LENGTH);

/** A Hub page always has its window. */
export const windowOf = ({ sender }: SenderEvent) => resolveHubWindowFromWebContents(sender)!;

export function requireMainFrame(event: SenderEvent): void {
  if (!isLocalHubTopFrame(event)) throw new Error('Unauthorized WCV IPC caller');
}

export interface TabCall {
  tabKey: string;
  page: WebContents;
  window: HubWindow;
  /** An agent's step on the tab has ended since the call. */
  isAfterStep?: boolean;
}

/** What the page sent beside the key is judged by whom it goes to. */
export type TabHandler = (call: TabCall, ...args: never[]) => unknown;

export class TabCalls {
  readonly #registry: WcvBrowserRegistry;

  constructor(registry: WcvBrowserRegistry) {
    this.#registry = registry;
  }

  /** Only the Hub page that owns a tab may name it. A key that no tab has may become one. */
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

  /** Brings an evicted tab back first, and keeps it for as long as the work takes. */
  onLiveTab(handler: TabHandler): Handler {
    return this.forOwner((call, ...args) =>
      this.#registry.withOperationPin(call.tabKey, async () => {
        const registry = this.#registry;
        const returning = registry.rehydrateEvicted(call.window, call.page, call.tabKey);
        const tab = registry.getEntry(call.tabKey);
        const endedSteps = tab?.endedSteps;
        if (await returning) {
          // Points and pictures are meant for the whole page.
          await within(PAGE_LOAD_TIMEOUT_MS, waitForWebContentsCanExecuteJs(tab?.guest));
        }
        return handler({ ...call, isAfterStep: tab?.endedSteps !== endedSteps }, ...args);
      }),
    );
  }

  /** The same for what the user does with a tab, or the agent during its step. */
  forInput(handler: TabHandler): Handler {
    return this.onLiveTab((call, ...args) => {
      // The user may have stopped the agent for this very input.
      if (call.isAfterStep) return undefined;
      this.takeFromRemoteViewer(call.tabKey);
      return handler(call, ...args);
    });
  }

  /** A user who acts on a tab has it back from whoever controls it from afar. */
  takeFromRemoteViewer(tabKey: string): void {
    if (this.#registry.getEntry(tabKey)?.isAgentStepActive) return;
    this.#registry.requestRemoteControlRevocation(tabKey, 'local-user-interaction');
  }
}
