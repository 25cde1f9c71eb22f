import type { WebContents } from 'electron';
import { GuestParts } from '../guestParts.ts';
import { hasLiveFrames } from '../liveFrames.ts';
import {
  extractComparableOrigin,
  getGuestMainOrigin,
  isGuestOnBlankOrEmptyUrl,
} from '../urls/comparableOrigins.ts';
import {
  failure,
  PROTECTED_SURFACE_FAILURE,
  WEBMCP_DISABLED_FAILURE,
  type WebMcpFailure,
} from './failures.ts';
import { isGuestOnProtectedSurface, isSecureWebMcpUrl } from './protectedSurfaces.ts';
import { parseToolCall, type ToolCallResult } from './toolCalls.ts';
import type { WebMcpToolInfo } from './toolList.ts';
import { WebMcpTab } from './webMcpTab.ts';

type ToolListResult =
  { ok: true; nativeAvailable: boolean; tools: WebMcpToolInfo[] } | WebMcpFailure;

/** How long a page may take to list its tools. */
const SYNC_TIMEOUT_MS = 10_000;

/**
 * Lists, calls and cancels the tools (WebMCP) that pages of tabs offer to agents. Injects nothing into the
 * pages.
 */
export class GuestWebMcpController {
  #isEnabled = false;
  readonly #tabs: GuestParts<WebMcpTab>;
  /** Guests that were created with Chromium's WebMCP feature, which can't be enabled later. */
  readonly #guestsWithFeature = new Set<number>();

  constructor({ syncTimeoutMs = SYNC_TIMEOUT_MS } = {}) {
    const isEnabled = () => this.#isEnabled;
    this.#tabs = new GuestParts((guest) => new WebMcpTab(guest, isEnabled, syncTimeoutMs));
  }

  isEnabled(): boolean {
    return this.#isEnabled;
  }
  setEnabled(enabled: boolean): void {
    if (enabled === this.#isEnabled) return;
    this.#isEnabled = enabled;
    if (!enabled) for (const tab of this.#tabs.all) tab.disable();
  }

  noteGuestCreated(guestId: number, hasFeature: boolean): void {
    if (hasFeature) this.#guestsWithFeature.add(guestId);
  }
  noteGuestDisposed(guestId: number): void {
    this.#guestsWithFeature.delete(guestId);
  }

  async listTools(guest: WebContents, origin: unknown): Promise<ToolListResult> {
    const tab = await this.#ready(guest, origin);
    if (tab instanceof WebMcpTab) return { ok: true, nativeAvailable: true, tools: tab.tools.all };
    return tab ?? { ok: true, nativeAvailable: false, tools: [] };
  }

  async callTool(
    guest: WebContents,
    sender: WebContents,
    origin: unknown,
    request: unknown,
  ): Promise<ToolCallResult> {
    const owner = sender.id;
    const tab = await this.#ready(guest, origin);
    if (tab && !(tab instanceof WebMcpTab)) return tab;
    const call = parseToolCall(request);
    if (!call) return failure('INVALID_ARGS', 'Invalid tool call parameters');
    if (!tab?.tools.has(call.name)) {
      return failure('TOOL_NOT_FOUND', `Tool "${call.name}" not found`);
    }
    if (tab.calls.has(call.callId)) return failure('INVALID_ARGS', 'Duplicate callId');
    return tab.calls.run(tab.mainFrameId, call, owner);
  }

  /** Cancels a call for the Hub page that has made it. False for any other sender. */
  cancelToolCall(guestId: number, callId: unknown, senderId: number): boolean {
    return this.#tabs.find(guestId)?.calls.cancel(callId, senderId) ?? false;
  }

  /**
   * Resolves with the tab once its tools are known, with a failure, or with undefined for a page that can't
   * have tools.
   */
  async #ready(
    guest: WebContents,
    origin: unknown,
  ): Promise<WebMcpTab | WebMcpFailure | undefined> {
    const gate = this.#gate(guest, origin);
    if (gate !== 'open') return gate;
    const tab = this.#tabs.of(guest);
    const problem = await tab.sync();
    if (problem) return problem;
    // The guest may have navigated meanwhile.
    const gateNow = this.#gate(guest, origin);
    return gateNow === 'open' ? tab : gateNow;
  }

  /** "open" if the page's tools may be used. Undefined for a page that can't have tools, which is no failure. */
  #gate(guest: WebContents, origin: unknown): 'open' | WebMcpFailure | undefined {
    if (!this.#isEnabled) return WEBMCP_DISABLED_FAILURE;
    if (!hasLiveFrames(guest)) return failure('GUEST_UNAVAILABLE', 'Guest is unavailable');
    if (isGuestOnBlankOrEmptyUrl(guest)) return undefined;
    const ownOrigin = getGuestMainOrigin(guest);
    const callerOrigin = typeof origin === 'string' ? extractComparableOrigin(origin) : '';
    if (!callerOrigin || callerOrigin !== ownOrigin) {
      return failure('ORIGIN_MISMATCH', 'Guest origin does not match');
    }
    const url = guest.getURL();
    if (![guest.mainFrame.url || url, url, ownOrigin].every(isSecureWebMcpUrl)) {
      return failure('INSECURE_CONTEXT', 'WebMCP requires https or loopback http');
    }
    if (isGuestOnProtectedSurface(guest)) return PROTECTED_SURFACE_FAILURE;
    return this.#guestsWithFeature.has(guest.id) ? 'open' : undefined;
  }
}

export const guestWebMcpController = new GuestWebMcpController();
