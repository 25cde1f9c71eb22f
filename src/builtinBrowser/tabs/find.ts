import type { FindInPageOptions, Result } from 'electron';
import { isGuestAgentControlled } from '../../guest/agentControl.ts';
import type { WcvFindResult } from './messages.ts';
import type { WcvTabEntry } from './tab.ts';

const MAX_TRACKED_FIND_TOKENS_PER_TAB = 64;

export type WcvStopFindAction = 'clearSelection' | 'keepSelection' | 'activateSelection';

/** Text searches in a tab's page. The Hub page identifies each by a token of its own. */
export class TabSearches {
  readonly #tab: WcvTabEntry;
  /** Tokens by the engine's request ids. Undefined when no search is active. */
  #tokens: Map<number, number> | undefined;
  /** Token of the search that is being started: its first results may come before its request id is known. */
  #beginning: number | undefined;

  constructor(tab: WcvTabEntry) {
    this.#tab = tab;
  }

  get isActive(): boolean {
    return this.#tokens !== undefined;
  }

  find(text: string, options: Required<FindInPageOptions>, token: number): void {
    const { guest, crashed } = this.#tab;
    if (crashed || guest.isDestroyed() || this.#isAgents) return;
    const { forward, findNext, matchCase } = options;
    const tokens = this.#tokens ?? new Map<number, number>();
    this.#tokens = tokens;
    this.#beginning = token;
    try {
      const requestId = guest.findInPage(text, { forward, findNext, matchCase });
      const [oldest] = tokens.keys();
      if (!tokens.has(requestId) && tokens.size >= MAX_TRACKED_FIND_TOKENS_PER_TAB) {
        tokens.delete(oldest!);
      }
      tokens.set(requestId, token);
    } finally {
      this.#beginning = undefined;
    }
  }

  /** The engine's result as the Hub page gets it; undefined if the search is no longer active. */
  resultOf(found: Result): WcvFindResult | undefined {
    const { requestId, activeMatchOrdinal, matches, finalUpdate } = found;
    const token = this.#tokens?.get(requestId) ?? this.#beginning;
    if (token === undefined || this.#isAgents) return undefined;
    return {
      requestId: token,
      activeMatchOrdinal: activeMatchOrdinal || 0,
      matches: matches || 0,
      finalUpdate,
    };
  }

  /** Also works during an agent's step, which begins by clearing the highlights. */
  stop(action: WcvStopFindAction): void {
    const { guest, crashed } = this.#tab;
    this.reset();
    if (!crashed && !guest.isDestroyed()) guest.stopFindInPage(action);
  }

  reset(): void {
    this.#tokens = undefined;
    this.#beginning = undefined;
  }

  /** Whether an agent has the tab. Highlights would get into its screenshots. */
  get #isAgents(): boolean {
    return isGuestAgentControlled(this.#tab.webContentsId);
  }
}
