/**
 * The capture page: captures tabs and streams each to its viewer. It never acts on a tab. Viewers' messages
 * go to the main process, which knows who controls the tab.
 */
import { atMostPerSecond, tokenBucket } from '../../util/rateLimits.ts';
import {
  BROWSER_STREAM_DATA_CHANNEL_LABEL,
  encodeCaptureHostMessage,
  parseCaptureViewerMessage,
} from '../wire/channelMessages.ts';
import { sanitizeAnswerSdp } from './answerSdp.ts';
import {
  type CaptureBridge,
  type CaptureCommand,
  type CaptureOffer,
  type CaptureSessionState,
  GATHER_TIMEOUT_MS,
} from './captureMessages.ts';
import {
  buildTabCaptureConstraints,
  buildTrackCapConstraints,
  computeCaptureDimensions,
} from './captureSize.ts';

const MAX_ERROR_CHARS = 256;
/** Messages a second that a viewer may send. Mice report up to a thousand moves. */
const MAX_MESSAGES_PER_SECOND = 2000;
/** Messages from this length on (pasted texts, addresses) take long to read, so fewer of them are allowed. */
const LONG_MESSAGE_CHARS = 1024;
const MAX_LONG_MESSAGES_PER_SECOND = 10;
/** Long messages that may arrive at once: a viewer must paste a long text in pieces. */
const MAX_LONG_MESSAGES_AT_ONCE = 64;
/** Delay after which the tab's state is sent again: Chromium may lose messages sent as a channel opens. */
const REPEAT_STATE_MS = 500;
/**
 * Lines of an SDP that may not get into an error: addresses, and what would let others into the connection.
 */
const SDP_LINE = /(^|\s)(v=0|m=video|a=candidate:|a=fingerprint:|a=ice-(ufrag|pwd):)/i;

declare const vmrBrowserCapture: CaptureBridge;

const sessions = new Map<string, PageCaptureSession>();

vmrBrowserCapture.onCommand(async (command) => {
  const { requestId } = command;
  try {
    vmrBrowserCapture.ackCommand({ requestId, ok: true, answerSdp: await obey(command) });
  } catch (reason) {
    const error = formatCaptureError(reason);
    // Only the text of the engine's errors shows this.
    const isSdpFault = /\bsdp\b/i.test(error);
    vmrBrowserCapture.ackCommand({ requestId, ok: false, error, isSdpFault });
  }
});
vmrBrowserCapture.sendEvent({ type: 'ready' });

async function obey(command: CaptureCommand): Promise<string | undefined> {
  const session = sessions.get(command.sessionId);
  switch (command.type) {
    case 'open_session':
      session?.end();
      return open(command);
    case 'update_state': {
      const { type, sessionId, ...patch } = command;
      session?.update(patch);
      return undefined;
    }
    case 'close_session':
      session?.end();
      return undefined;
  }
}

async function open(offer: CaptureOffer): Promise<string> {
  const session = new PageCaptureSession(offer);
  sessions.set(offer.sessionId, session);
  try {
    // The capture of a tab may never begin: the command must end with the session.
    return await Promise.race([session.answer(offer), session.closed]);
  } catch (error) {
    session.end();
    throw error;
  }
}

/** The text of an error, without the viewer's offer, which the engine may quote. */
function formatCaptureError(error: unknown): string {
  const { message = 'Capture session failed' } = error as Partial<Error>;
  const text = SDP_LINE.test(message) ? 'WebRTC SDP negotiation failed' : message;
  return text.slice(0, MAX_ERROR_CHARS);
}

class PageCaptureSession {
  /** Rejects when the session ends. */
  readonly closed: Promise<never>;
  readonly #sessionId: string;
  readonly #peer: RTCPeerConnection;
  readonly #ended = new AbortController();
  /** Option for event listeners: removes them when the session ends, so that closing doesn't call them. */
  readonly #untilEnd = { signal: this.#ended.signal };
  #state: CaptureSessionState;
  #track?: MediaStreamTrack;
  #channel?: RTCDataChannel;
  /** The offer was answered. If the session ends before that, its command fails instead. */
  #hasAnswered = false;
  /** The size limits that the video track was last given, as JSON. */
  #caps = '';

  constructor({ sessionId, initialState, iceServers }: CaptureOffer) {
    this.#sessionId = sessionId;
    this.#state = initialState;
    const { promise, reject } = Promise.withResolvers<never>();
    this.closed = promise;
    this.#ended.signal.addEventListener('abort', () => {
      reject(new Error('Session closed while opening'));
    });
    this.#peer = new RTCPeerConnection({ iceServers, bundlePolicy: 'max-bundle' });
    this.#peer.addEventListener('datachannel', this.#accept, this.#untilEnd);
    this.#peer.addEventListener('connectionstatechange', this.#followConnection, this.#untilEnd);
  }

  /**
   * Returns the answer to the viewer's offer, with the ICE candidates that were found in time. Rejects if the
   * session ends meanwhile.
   */
  async answer({ offerSdp, mediaSourceId }: CaptureOffer): Promise<string> {
    const stream = await this.#capture(mediaSourceId);
    const [track] = stream.getVideoTracks();
    if (!track) throw new Error('Captured stream contains no video track');
    this.#track = track;
    if (this.#ended.signal.aborted) track.stop();
    const ended = () => this.end('track_ended');
    track.addEventListener('ended', ended, this.#untilEnd);
    this.#capSize();
    this.#peer.addTrack(track, stream);
    await this.#peer.setRemoteDescription({ type: 'offer', sdp: offerSdp });
    // Send only: else video that a viewer sends would be decoded for nothing.
    for (const transceiver of this.#peer.getTransceivers()) {
      transceiver.direction = transceiver.sender.track === track ? 'sendonly' : 'inactive';
    }
    await this.#peer.setLocalDescription();
    await this.#gatherCandidates();
    this.#hasAnswered = true;
    return sanitizeAnswerSdp(this.#peer.localDescription?.sdp ?? '', offerSdp);
  }

  update(patch: Partial<CaptureSessionState>): void {
    this.#state = { ...this.#state, ...patch };
    this.#capSize();
    this.#sendState(patch);
  }

  /** Ends the session. The main process is told the reason, unless it has closed the session itself. */
  end(reason?: string): void {
    if (this.#ended.signal.aborted) return;
    this.#ended.abort();
    const sessionId = this.#sessionId;
    if (sessions.get(sessionId) === this) sessions.delete(sessionId);
    this.#peer.close();
    this.#track?.stop();
    if (reason && this.#hasAnswered) {
      vmrBrowserCapture.sendEvent({ type: 'session_ended', sessionId, reason });
    }
  }

  async #capture(mediaSourceId: string): Promise<MediaStream> {
    const request = (size?: ReturnType<typeof computeCaptureDimensions>) =>
      navigator.mediaDevices.getUserMedia(buildTabCaptureConstraints(mediaSourceId, size));
    try {
      return await request(computeCaptureDimensions(this.#state));
    } catch (error) {
      if (this.#ended.signal.aborted || !isOverconstrained(error)) throw error;
      return request().catch(() => {
        throw error;
      });
    }
  }

  /** Limits the video's size to that of the tab. */
  #capSize(): void {
    const caps = buildTrackCapConstraints(computeCaptureDimensions(this.#state));
    const text = JSON.stringify(caps);
    if (!this.#track || text === this.#caps) return;
    this.#caps = text;
    this.#track.applyConstraints(caps).catch(() => {});
  }

  #gatherCandidates(): Promise<void> {
    const peer = this.#peer;
    return new Promise((resolve) => {
      const check = () => peer.iceGatheringState === 'complete' && resolve();
      peer.addEventListener('icegatheringstatechange', check, this.#untilEnd);
      setTimeout(resolve, GATHER_TIMEOUT_MS);
      check();
    });
  }

  /** Accepts the viewer's data channel: the first one with the right label. All others are closed. */
  #accept = ({ channel }: RTCDataChannelEvent): void => {
    if (this.#channel || channel.label !== BROWSER_STREAM_DATA_CHANNEL_LABEL) {
      channel.close();
      return;
    }
    this.#channel = channel;
    const sessionId = this.#sessionId;
    const mayReceive = atMostPerSecond(MAX_MESSAGES_PER_SECOND);
    const mayReceiveLong = tokenBucket(MAX_LONG_MESSAGES_PER_SECOND, MAX_LONG_MESSAGES_AT_ONCE);
    const receive = ({ data }: MessageEvent) => {
      if (!mayReceive() || (data.length > LONG_MESSAGE_CHARS && !mayReceiveLong())) return;
      const message = parseCaptureViewerMessage(data);
      if (message) vmrBrowserCapture.sendEvent({ type: 'viewer_message', sessionId, message });
    };
    const closed = () => this.end('datachannel_closed');
    const introduce = () => {
      this.#sendState(this.#state);
      setTimeout(() => this.#sendState(this.#state), REPEAT_STATE_MS);
    };
    channel.addEventListener('message', receive, this.#untilEnd);
    channel.addEventListener('close', closed, this.#untilEnd);
    channel.addEventListener('open', introduce, this.#untilEnd);
  };

  #followConnection = (): void => {
    const { connectionState: state } = this.#peer;
    if (state === 'failed' || state === 'closed') this.end(`connection_${state}`);
  };

  #sendState({ tabMeta, cssCursor, agentCursor }: Partial<CaptureSessionState>): void {
    const { tabId } = this.#state.tabMeta;
    if (tabMeta) this.#send({ type: 'tab_meta', ...tabMeta });
    if (cssCursor !== undefined) this.#send({ type: 'css_cursor', tabId, cursor: cssCursor });
    if (agentCursor !== undefined) this.#send({ type: 'agent_cursor', tabId, cursor: agentCursor });
  }

  #send(message: Parameters<typeof encodeCaptureHostMessage>[0]): void {
    const text = encodeCaptureHostMessage(message);
    if (text && this.#channel?.readyState === 'open') this.#channel.send(text);
  }
}

/**
 * Whether the tab can't be captured at the requested size. Some versions of the engine show it only in the
 * message.
 */
function isOverconstrained(error: unknown): boolean {
  const { name = '', message = '' } = error as Partial<Error>;
  return (
    ['OverconstrainedError', 'ConstraintNotSatisfiedError'].includes(name) ||
    /overconstrained|constraint.*not.*satisfied|(min|max)(Width|Height|FrameRate)/i.test(message)
  );
}
