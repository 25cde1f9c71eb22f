/*
 * Connects messages from Hub pages to the live preview of agents and to the Stop commands. Each
 * register function builds a table of handlers and passes it to handleChannels with a guard.
 * PreviewSessions records under each page the sessions it opened, and answer, renew and close work
 * only on those. The preview itself is looked up again for each call, since it may be absent or go
 * away between calls.
 */
import { ipcMain, type WebContents } from 'electron';
import { isActorId } from '../desktopHost/viewers/viewerProtocol.ts';
import { onDocumentGone } from '../guest/documentEnd.ts';
import {
  type Guard,
  type Handlers,
  handleChannels,
  type SenderEvent,
} from '../windows/ipc/channelHandlers.ts';
import { isMainFrame } from '../windows/ipc/senders.ts';
import { isFromHub, isHubPage } from './hubPages.ts';
import type { PreviewViewers } from './previewViewers.ts';

/** Characters of an error that the Hub page gets. */
const MAX_ERROR_CHARS = 200;

interface ComputerIpcOptions {
  /** Absent if agents can't be watched in this run. */
  viewers: PreviewViewers | undefined;
  /** Returns nothing until the language server runs. */
  computerUse: () => typeof import('./computerUse.ts') | undefined;
}

/** Lets Hub pages watch the agents that use this computer. */
export function registerComputerPreviewIpc(options: ComputerIpcOptions): void {
  const { viewers } = options;
  const sessions = new PreviewSessions(options);
  const handlers: Handlers = {
    'computer-preview:open': ({ sender }) => sessions.open(sender),
    'computer-preview:answer': ({ sender }, id, sdp) => sessions.answer(sender, id, sdp),
    'computer-preview:renew': ({ sender }, id) => sessions.renew(sender, id),
    'computer-preview:close': ({ sender }, id) => sessions.close(sender, id),
    'computer-preview:get-active': () => viewers?.isActive,
    'computer-preview:get-active-agents': () => viewers?.activeAgents,
  };
  // Previews need a page that shows the Hub now, a stricter condition than the one for the Stop
  // buttons.
  handleChannels(ipcMain, handlers, { hub: only(viewers, isFromHub) });
}

/** Serves the Stop buttons. They do nothing, and never fail, if no agent can use this computer. */
export function registerComputerStopIpc(isOn: boolean, options: ComputerIpcOptions): void {
  const { viewers, computerUse } = options;
  const handlers: Handlers = {
    'computer-preview:stop-all': () => computerUse()?.stopAllComputerAgents('Agents pane Stop'),
    'computer-preview:stop-agent'(_event, actorId) {
      if (!isActorId(actorId)) throw new Error('computer preview: bad actor id');
      computerUse()?.stopComputerAgent(actorId);
    },
  };
  // Whatever the window shows: agents go on while the language server is away, and must be stoppable.
  const isHubWindow = (event: SenderEvent) => isMainFrame(event) && isHubPage(event.sender);
  if (isOn) return handleChannels(ipcMain, handlers, { hub: only(viewers, isHubWindow) });
  // The same channels get empty handlers, so a page's call is answered instead of failing. The
  // guard lets every caller through, as there is nothing to run.
  const idle = Object.fromEntries(Object.keys(handlers).map((channel) => [channel, () => {}]));
  handleChannels(ipcMain, idle, { hub: () => {} });
}

/**
 * Makes a guard that refuses every call if there are no viewers, whatever mayCall would say.
 */
const only =
  (viewers: PreviewViewers | undefined, mayCall: (event: SenderEvent) => boolean): Guard =>
  (_channel, event) => {
    if (viewers && mayCall(event)) return;
    throw new Error('computer preview: not allowed from this frame');
  };

/** The preview sessions of each Hub page. They end with the page's document. */
class PreviewSessions {
  readonly #options: ComputerIpcOptions;
  /**
   * Each set stands for one document of the page. It leaves the map when that document goes, so
   * comparing sets by identity tells whether the document is still there.
   */
  readonly #ofPage = new Map<WebContents, Set<string>>();

  constructor(options: ComputerIpcOptions) {
    this.#options = options;
  }

  async open(page: WebContents): Promise<object> {
    const { viewers, computerUse } = this.#options;
    const rtc = this.#rtc;
    if (!rtc) {
      return computerUse()?.previewSidecarMissing()
        ? failure('SIDECAR_MISSING', 'live preview unavailable: vmr-desktop-rtc is not installed')
        : failure('UNAVAILABLE', 'computer preview is not available');
    }
    viewers?.applyPolicy(page);
    const own = this.#sessionsOf(page);
    // Sessions can end without this class hearing of it, so the page's ended ones are dropped here
    // before a new one is added.
    for (const id of own) if (!rtc.hasSession(id)) own.delete(id);
    // A failure becomes a value with an error field, which the next line tells from an offer and
    // returns to the page.
    const offer = await rtc.open().catch(openFailure);
    if ('error' in offer) return offer;
    // The document may have gone during the wait. Its cleanup could not know this session, which
    // is not in the set yet, so it must be closed here or it would be left without an owner.
    if (this.#ofPage.get(page) !== own) {
      rtc.close(offer.sessionId);
      throw new Error('computer preview: the window closed');
    }
    own.add(offer.sessionId);
    return { ok: true, ...offer };
  }

  async answer(page: WebContents, id: unknown, sdp: unknown): Promise<void> {
    const session = this.#owned(page, id);
    await session.rtc.answer(session.id, sdp);
  }

  renew(page: WebContents, id: unknown): boolean {
    const session = this.#owned(page, id);
    return session.rtc.renew(session.id);
  }

  /** Does nothing if the session is gone already. */
  close(page: WebContents, id: unknown): void {
    // The deletion succeeds only for an id that this page holds, so another page's id or a second
    // close never reaches the preview.
    if (this.#ofPage.get(page)?.delete(String(id))) this.#rtc?.close(String(id));
  }

  /** Absent while the preview isn't running. */
  get #rtc() {
    return this.#options.computerUse()?.computerPreview()?.sender;
  }

  /**
   * Returns the preview together with the id, now known to be a string. An ended session and one
   * of another page give the same error.
   */
  #owned(page: WebContents, id: unknown) {
    const rtc = this.#rtc;
    if (!rtc) throw new Error('computer preview is not available');
    const isOwn = typeof id === 'string' && this.#ofPage.get(page)?.has(id);
    if (!isOwn || !rtc.hasSession(id)) throw new Error('computer preview: unknown session');
    return { rtc, id };
  }

  /**
   * The watcher is added only along with a new set, so a document has one watcher however many
   * sessions it opens.
   */
  #sessionsOf(page: WebContents): Set<string> {
    const known = this.#ofPage.get(page);
    if (known) return known;
    const sessions = new Set<string>();
    this.#ofPage.set(page, sessions);
    // The entry goes first, which makes an open call that is still waiting notice the end and
    // close its own session. The loop closes those already recorded.
    const unwatch = onDocumentGone(page, () => {
      unwatch();
      this.#ofPage.delete(page);
      for (const id of sessions) this.#rtc?.close(id);
    });
    return sessions;
  }
}

/**
 * A helper that could not be started keeps its own code; all else is OPEN_FAILED. The log gets the
 * whole error, the page only the start of its message.
 */
function openFailure(error: Error) {
  console.error('[ComputerUse] preview open failed:', error);
  const hasStarted = !('code' in error && error.code === 'SPAWN_FAILED');
  const code = hasStarted ? 'OPEN_FAILED' : 'SPAWN_FAILED';
  return failure(code, error.message.slice(0, MAX_ERROR_CHARS));
}

const failure = (code: string, message: string) => ({ ok: false, error: { code, message } });
