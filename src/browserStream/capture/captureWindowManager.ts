import type { WebContents } from 'electron';
import { failed, Refusal } from '../refusal.ts';
import { type CaptureViewerMessage, readCaptureViewerMessage } from '../wire/channelMessages.ts';
import {
  type CaptureOffer,
  type CaptureSessionState,
  GATHER_TIMEOUT_MS,
} from './captureMessages.ts';
import { CaptureWindow } from './captureWindow.ts';

/** Timeout for the capture page's answer to a command. */
const ACK_TIMEOUT_MS = 5000;

/** Callbacks of a capture session. */
interface CaptureListener {
  onViewerMessage(message: CaptureViewerMessage): void;
  /** The session has ended without a call of `closeSession`. */
  onEnded(reason: string): void;
}

/** The live streams of tabs. One capture window serves all of them, and is closed with the last one. */
export class CaptureWindowManager {
  readonly #sessions = new Map<string, CaptureListener>();
  /** Listeners whose session is open. Earlier events with its id belong to an older session. */
  readonly #answered = new WeakSet<CaptureListener>();
  #window: CaptureWindow | undefined;
  /** Sessions that the page is still closing. */
  #closingCount = 0;

  /** Resolves with the answer to the viewer's offer. */
  async openSession(
    tab: WebContents,
    offer: Omit<CaptureOffer, 'mediaSourceId'>,
    listener: CaptureListener,
  ): Promise<string> {
    const { sessionId } = offer;
    this.#sessions.set(sessionId, listener);
    const requireCurrent = (step: string) => {
      if (this.#sessions.get(sessionId) === listener) return;
      throw failed(`Capture session closed or superseded while ${step}`);
    };
    try {
      const window = this.#liveWindow();
      await window.ready;
      requireCurrent('warming');
      if (tab.isDestroyed()) throw failed('Target WebContents is destroyed');
      // Requested only now, as the id is valid for a short time.
      const mediaSourceId = window.mediaSourceIdOf(tab);
      const { ok, answerSdp, error, isSdpFault } = await window.command(
        { type: 'open_session', mediaSourceId, ...offer },
        GATHER_TIMEOUT_MS + ACK_TIMEOUT_MS,
      );
      if (!ok || !answerSdp) {
        const code = isSdpFault ? 'INVALID_SDP' : 'FAILED_PRECONDITION';
        throw new Refusal(code, error || 'Failed to open capture session');
      }
      requireCurrent('opening');
      this.#answered.add(listener);
      return answerSdp;
    } catch (error) {
      if (this.#sessions.get(sessionId) === listener) void this.closeSession(sessionId);
      throw error;
    }
  }

  async updateState(sessionId: string, patch: Partial<CaptureSessionState>): Promise<void> {
    const command = { type: 'update_state', sessionId, ...patch } as const;
    await this.#window?.command(command, ACK_TIMEOUT_MS);
  }

  /** Closes the session. If the capture page doesn't answer, closes its window. Never rejects. */
  async closeSession(sessionId: string): Promise<void> {
    this.#sessions.delete(sessionId);
    const window = this.#window;
    this.#closingCount++;
    if (window?.state === 'ready') {
      const command = { type: 'close_session', sessionId } as const;
      await window.command(command, ACK_TIMEOUT_MS).catch(() => window.disposeUnresponsive());
    }
    this.#closingCount--;
    this.#endWindowIfIdle();
  }

  /** Ends all streams at once. */
  dispose(): void {
    this.#sessions.clear();
    this.#window?.dispose('window_disposed');
  }

  #liveWindow(): CaptureWindow {
    if (this.#window && this.#window.state !== 'ended') return this.#window;
    this.#window = new CaptureWindow({
      onPageEvent: (event) => this.#onPageEvent(event),
      onEnd: (reason) => {
        const ended = [...this.#sessions.values()];
        this.#sessions.clear();
        for (const listener of ended) listener.onEnded(reason);
      },
    });
    return this.#window;
  }

  #endWindowIfIdle(): void {
    if (this.#sessions.size === 0 && this.#closingCount === 0) {
      this.#window?.dispose('Capture window idle');
    }
  }

  #onPageEvent({ type, sessionId, reason, message }: Record<string, unknown>): void {
    const listener = this.#sessions.get(String(sessionId));
    // The session was closed meanwhile, or the event belongs to an older one with the same id.
    if (!listener || !this.#answered.has(listener)) return;
    if (type === 'session_ended') {
      this.#sessions.delete(String(sessionId));
      this.#endWindowIfIdle();
      listener.onEnded(String(reason));
      return;
    }
    const command = type === 'viewer_message' ? readCaptureViewerMessage(message) : undefined;
    if (command) listener.onViewerMessage(command);
  }
}
