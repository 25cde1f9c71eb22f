/** The hidden window of the capture page. */
import { randomUUID } from 'node:crypto';
import { BrowserWindow, type WebContents } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { within } from '../../util/within.ts';
import { registerAuxWindow } from '../../windows/auxWindows.ts';
import type { SenderEvent } from '../../windows/ipc/channelHandlers.ts';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import { failed } from '../refusal.ts';
import {
  BROWSER_STREAM_ACK_CHANNEL,
  BROWSER_STREAM_COMMAND_CHANNEL,
  BROWSER_STREAM_EVENT_CHANNEL,
  type CaptureAck,
  type CaptureCommand,
} from './captureMessages.ts';
import { CAPTURE_PAGE_URL, getCaptureSession } from './captureSession.ts';

/** Timeout for the capture page to load. */
const READY_TIMEOUT_MS = 10_000;

/**
 * Told about the page's messages and its unexpected end. A failure before the page is ready is
 * reported by the rejection of `ready` instead.
 */
interface CaptureWindowListener {
  onPageEvent(event: Record<string, unknown>): void;
  /** The window has failed or was closed from outside, after its page was ready. */
  onEnd(reason: string): void;
}

/**
 * The two ends of a promise on which a call of `command` is waiting.
 */
interface PendingAck {
  resolve(ack: CaptureAck): void;
  reject(error: Error): void;
}

export class CaptureWindow {
  /** Resolves when the capture page has loaded. */
  readonly ready: Promise<void>;
  readonly #window: BrowserWindow;
  /** Kept here, since a destroyed window no longer has it. */
  readonly #page: WebContents;
  readonly #listener: CaptureWindowListener;
  readonly #ready = Promise.withResolvers<void>();
  /**
   * Keyed by request id. `command` adds an entry and removes it again, whatever the outcome.
   */
  readonly #acks = new Map<string, PendingAck>();
  readonly #limit: NodeJS.Timeout;
  /**
   * Moves from 'warming' to 'ready' to 'ended', or straight to 'ended', and never back.
   */
  #state: 'warming' | 'ready' | 'ended' = 'warming';

  constructor(listener: CaptureWindowListener) {
    this.#listener = listener;
    this.ready = this.#ready.promise;
    // Callers of `dispose` needn't handle this rejection.
    this.ready.catch(() => {});
    this.#window = new BrowserWindow({
      show: false,
      skipTaskbar: true,
      focusable: false,
      webPreferences: {
        session: getCaptureSession(),
        preload: getPageScriptPath('captureBridge'),
        sandbox: true,
        contextIsolation: true,
        navigateOnDragDrop: false,
        backgroundThrottling: false,
      },
    });
    registerAuxWindow(this.#window);
    this.#page = this.#window.webContents;
    // Comes before the load, so that the page's `ready` event finds its handler.
    this.#guardPage();
    this.#limit = setTimeout(() => {
      this.dispose('', 'Capture window timed out waiting for ready');
    }, READY_TIMEOUT_MS);
    // A failure that arrives after the window has ended changes nothing, as `dispose` then returns
    // at once.
    this.#page.loadURL(CAPTURE_PAGE_URL).catch(({ errno, code }) => {
      this.dispose('', `Capture window load failed (${errno}: ${code})`);
    });
  }

  get state() {
    return this.#state;
  }

  /** Sends a command, and resolves with the page's answer, which may say that it has failed. */
  async command(command: CaptureCommand, timeoutMs: number): Promise<CaptureAck> {
    // The timeout starts after this wait, so the time to load the page doesn't count against it.
    await this.ready;
    const requestId = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<CaptureAck>();
    this.#acks.set(requestId, { resolve, reject });
    try {
      this.#page.send(BROWSER_STREAM_COMMAND_CHANNEL, { ...command, requestId });
      const ack = await within(timeoutMs, promise);
      if (ack) return ack;
      throw failed(`Capture command "${command.type}" timed out`);
    } finally {
      // An answer that comes after the timeout finds no entry and is dropped.
      this.#acks.delete(requestId);
    }
  }

  /**
   * The id is made for the capture page, and no other page can capture with it.
   */
  mediaSourceIdOf(tab: WebContents): string {
    return tab.getMediaSourceId(this.#page);
  }

  /** Destroys the window. Pending commands are rejected with the reason. */
  dispose(reason: string, whileWarming = 'Capture window destroyed before ready'): void {
    if (this.#state === 'ended') return;
    // Set before the window is destroyed, since that emits 'closed', which calls `#fail`. The
    // listener would otherwise be told of an end that its owner asked for.
    this.#state = 'ended';
    clearTimeout(this.#limit);
    // Has no effect once the page was ready, as the promise is then settled.
    this.#ready.reject(failed(whileWarming));
    for (const { reject } of this.#acks.values()) reject(failed(reason));
    if (!this.#window.isDestroyed()) this.#window.destroy();
  }

  /** Destroys a window whose page doesn't answer: its streams would go on. */
  disposeUnresponsive(): void {
    // Unlike `dispose`, tells the listener, since sessions other than the one that got no answer
    // end as well.
    this.#fail('unresponsive', 'Capture window unresponsive');
  }

  #guardPage(): void {
    const page = this.#page;
    // Viewers may be in the same local network, whose addresses other pages may have to hide.
    page.setWebRTCIPHandlingPolicy('default');
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    // Stops navigation that starts in the page. The `loadURL` call of the constructor doesn't emit
    // this event.
    page.on('will-frame-navigate', (event) => event.preventDefault());
    page.on('render-process-gone', (_event, { reason }) =>
      this.#fail(reason, `Capture window render process gone: ${reason}`),
    );
    this.#window.on('closed', () => this.#fail('window_closed', 'Capture window closed'));
    page.ipc.on(BROWSER_STREAM_ACK_CHANNEL, (event, ack) => {
      if (isFromPage(event, ack)) this.#acks.get(String(ack.requestId))?.resolve(readAck(ack));
    });
    page.ipc.on(BROWSER_STREAM_EVENT_CHANNEL, (event, pageEvent) => {
      if (!isFromPage(event, pageEvent)) return;
      if (pageEvent.type === 'ready') this.#becomeReady();
      else this.#listener.onPageEvent(pageEvent);
    });
  }

  #becomeReady(): void {
    // Ignores a repeated `ready`, and one that arrives after the end.
    if (this.#state !== 'warming') return;
    this.#state = 'ready';
    clearTimeout(this.#limit);
    this.#ready.resolve();
  }

  #fail(reason: string, whileWarming: string): void {
    // Read first, because `dispose` changes the state. The listener is called last and so finds
    // the window ended, and a session opened from there gets a new window.
    const wasReady = this.#state === 'ready';
    this.dispose(reason, whileWarming);
    if (wasReady) this.#listener.onEnd(reason);
  }
}

const isFromPage = (event: SenderEvent, message: unknown): message is Record<string, unknown> =>
  isMainFrame(event) && event.senderFrame?.url === CAPTURE_PAGE_URL && isRecord(message);

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

/**
 * Accepts just the expected types. An `ok` of 1 counts as false, and an `answerSdp` that isn't a
 * string becomes undefined, which `openSession` treats as a failure.
 */
const readAck = ({
  requestId,
  ok,
  answerSdp,
  error,
  isSdpFault,
}: Record<string, unknown>): CaptureAck => ({
  requestId: String(requestId),
  ok: ok === true,
  answerSdp: textOf(answerSdp),
  error: textOf(error),
  isSdpFault: isSdpFault === true,
});
