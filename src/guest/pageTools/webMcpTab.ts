import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import { type FrameSessions, frameSessionsOf } from '../frameSessions.ts';
import { ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import {
  failure,
  PROTECTED_SURFACE_FAILURE,
  WEBMCP_DISABLED_FAILURE,
  type WebMcpFailure,
} from './failures.ts';
import { hasProtectedCdpFrame } from './protectedSurfaces.ts';
import { ToolCalls } from './toolCalls.ts';
import { ToolList } from './toolList.ts';

/** The tools of a tab's current document, and the calls of them that are under way. */
export class WebMcpTab {
  readonly tools = new ToolList();
  readonly calls: ToolCalls;
  readonly #guest: WebContents;
  readonly #sessions: FrameSessions;
  readonly #isEnabled: () => boolean;
  readonly #syncTimeoutMs: number;
  /** Changes whenever the known tools and the calls under way become void. */
  #epoch = 0;
  #mainFrameId = '';
  /** Whether the tools of the current document are known. */
  #isSynced = false;
  #syncing: Promise<WebMcpFailure | undefined> | undefined;
  /** Whether the protocol's WebMCP domain is enabled. */
  #isListening = false;

  constructor(guest: WebContents, isEnabled: () => boolean, syncTimeoutMs: number) {
    this.#guest = guest;
    this.#sessions = frameSessionsOf(guest);
    this.#isEnabled = isEnabled;
    this.#syncTimeoutMs = syncTimeoutMs;
    this.calls = new ToolCalls(guest.debugger);
    guest.debugger.on('message', (_event, method, params, sessionId) => {
      if (!sessionId) this.#onMessage(method, params);
    });
    guest.debugger.on('detach', () => {
      this.#isListening = false;
      this.#reset(failure('OUTCOME_UNKNOWN', 'Guest debugger detached'));
    });
    guest.on('did-navigate', () =>
      this.#reset(failure('NAVIGATED', 'Guest navigated during tool call')),
    );
    guest.on('render-process-gone', () => this.#reset(failure('OUTCOME_UNKNOWN', 'Guest exited')));
  }

  dispose(): void {
    this.#reset(failure('OUTCOME_UNKNOWN', 'Guest destroyed'));
  }

  get mainFrameId(): string {
    return this.#mainFrameId;
  }

  /** Loads the tools of the current document, once for all callers. Resolves with the failure, if any. */
  async sync(): Promise<WebMcpFailure | undefined> {
    if (this.#isSynced) return undefined;
    this.#syncing ??= this.#learnTools().finally(() => {
      this.#syncing = undefined;
    });
    const told = this.#syncing.then((problem) => ({ problem }));
    // A page that hangs answers once it runs again, if it ever does.
    const { problem } = (await within(this.#syncTimeoutMs, told)) ?? {
      problem: this.#unavailable(),
    };
    return problem;
  }

  disable(): void {
    const reason = failure('OUTCOME_UNKNOWN', WEBMCP_DISABLED_FAILURE.error);
    this.calls.cancelAll(reason);
    if (this.#isListening) this.#stopListening();
    this.#reset(reason);
  }

  async #learnTools(retries = 1): Promise<WebMcpFailure | undefined> {
    const epoch = this.#epoch;
    const isStale = () => epoch !== this.#epoch;
    // The guest may have been closed since the first attempt.
    if (!this.#isEnabled() || this.#guest.isDestroyed()) return this.#unavailable();
    if (!ensureGuestDebuggerAttached(this.#guest.debugger)) return this.#unavailable();
    try {
      // Chromium lists all tools of the document when the domain is enabled anew.
      if (this.#isListening) await this.#stopListening();
      const tree = isStale() ? undefined : await this.#sessions.send('', 'Page.getFrameTree');
      if (tree && !isStale()) {
        if (hasProtectedCdpFrame(tree.frameTree)) return PROTECTED_SURFACE_FAILURE;
        this.#mainFrameId = tree.frameTree.frame.id;
        this.tools.clear();
        this.#isListening = true;
        await this.#sessions.send('', 'WebMCP.enable');
        this.#isSynced = !isStale();
      }
    } catch {
      // Chromium has no such feature, or the guest is going away.
    }
    if (this.#isSynced) return undefined;
    return isStale() && retries > 0 ? this.#learnTools(retries - 1) : this.#unavailable();
  }

  #unavailable(): WebMcpFailure {
    if (!this.#isEnabled()) return WEBMCP_DISABLED_FAILURE;
    return failure('GUEST_UNAVAILABLE', 'WebMCP is unavailable in this guest');
  }

  async #stopListening(): Promise<void> {
    this.#isListening = false;
    await this.#sessions.send('', 'WebMCP.disable').catch(() => {});
  }

  #onMessage(method: string, params: unknown): void {
    if (method === 'WebMCP.toolsAdded') {
      for (const tool of this.#ofMainFrame(params as Protocol.WebMCP.ToolsAddedEvent)) {
        this.tools.add(tool);
      }
    } else if (method === 'WebMCP.toolsRemoved') {
      for (const { name } of this.#ofMainFrame(params as Protocol.WebMCP.ToolsRemovedEvent)) {
        this.tools.remove(name);
      }
    } else if (method === 'WebMCP.toolResponded') {
      this.calls.onResponded(params as Protocol.WebMCP.ToolRespondedEvent);
    }
  }

  #ofMainFrame<Tool extends { frameId: string }>({ tools }: { tools: Tool[] }): Tool[] {
    return tools.filter(({ frameId }) => frameId === this.#mainFrameId);
  }

  #reset(reason: WebMcpFailure): void {
    this.#epoch++;
    this.#isSynced = false;
    this.tools.clear();
    this.calls.failAll(reason);
  }
}
