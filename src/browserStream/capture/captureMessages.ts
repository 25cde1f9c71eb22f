/** Between the main process and the hidden page that captures tabs. */
import type { CaptureViewerMessage } from '../wire/channelMessages.ts';

export const BROWSER_STREAM_COMMAND_CHANNEL = 'vmr-browser-stream:command';
export const BROWSER_STREAM_ACK_CHANNEL = 'vmr-browser-stream:ack';
export const BROWSER_STREAM_EVENT_CHANNEL = 'vmr-browser-stream:event';

/** How long the page looks for ways to itself before it answers an offer. */
export const GATHER_TIMEOUT_MS = 5000;

export interface TabMeta {
  /** The tab's key. */
  tabId: string;
  widthDip: number;
  heightDip: number;
  url: string;
  title: string;
  canGoBack: boolean;
  canGoForward: boolean;
  isLoading: boolean;
  isAgentStepActive: boolean;
  /** Differs from viewer to viewer. */
  remoteControlGranted: boolean;
}

/** All that a live viewer is told of its tab, beside the picture. */
export interface CaptureSessionState {
  tabMeta: TabMeta;
  cssCursor: string;
  /** The cursor that the Hub page draws for the agent. */
  agentCursor: object | null;
  devicePixelRatio: number;
}

export interface IceServer {
  urls: string[];
  username?: string;
  credential?: string;
}

export interface CaptureOffer {
  sessionId: string;
  /** Names the tab, once and for a short time. */
  mediaSourceId: string;
  offerSdp: string;
  iceServers: IceServer[];
  initialState: CaptureSessionState;
}

/** Each is acknowledged once, by its `requestId`. */
export type CaptureCommand =
  | ({ type: 'open_session' } & CaptureOffer)
  | ({ type: 'update_state'; sessionId: string } & Partial<CaptureSessionState>)
  | { type: 'close_session'; sessionId: string };

export interface CaptureAck {
  requestId: string;
  ok: boolean;
  answerSdp?: string;
  error?: string;
  /** The viewer's offer, or the answer to it, is at fault. */
  isSdpFault?: boolean;
}

type CapturePageEvent =
  /** By itself: nobody has asked for it. */
  | { type: 'session_ended'; sessionId: string; reason: string }
  | { type: 'viewer_message'; sessionId: string; message: CaptureViewerMessage };

/** What the page finds in its window. */
export interface CaptureBridge {
  onCommand(handler: (command: CaptureCommand & { requestId: string }) => void): void;
  ackCommand(ack: CaptureAck): void;
  sendEvent(event: CapturePageEvent | { type: 'ready' }): void;
}
