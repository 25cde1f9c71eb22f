/** Messages between the main process and the capture page, a hidden page that captures tabs. */
import type { CaptureViewerMessage } from '../wire/channelMessages.ts';

export const BROWSER_STREAM_COMMAND_CHANNEL = 'vmr-browser-stream:command';
export const BROWSER_STREAM_ACK_CHANNEL = 'vmr-browser-stream:ack';
export const BROWSER_STREAM_EVENT_CHANNEL = 'vmr-browser-stream:event';

/** How long the capture page gathers ICE candidates before it answers an offer. */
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
  /** Whether the viewer who gets this controls the tab. */
  remoteControlGranted: boolean;
}

/** The state of a tab that its live viewers are sent beside the video. */
export interface CaptureSessionState {
  tabMeta: TabMeta;
  cssCursor: string;
  /** The cursor that the Hub page draws for the agent; null if no agent has the tab. */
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
  /** Electron's id for capturing the tab. It is valid once, and for a short time. */
  mediaSourceId: string;
  offerSdp: string;
  iceServers: IceServer[];
  initialState: CaptureSessionState;
}

/** A command to the capture page, which acknowledges each by its `requestId`. */
export type CaptureCommand =
  | ({ type: 'open_session' } & CaptureOffer)
  | ({ type: 'update_state'; sessionId: string } & Partial<CaptureSessionState>)
  | { type: 'close_session'; sessionId: string };

export interface CaptureAck {
  requestId: string;
  ok: boolean;
  answerSdp?: string;
  error?: string;
  /** The command has failed because of the viewer's SDP, or the answer to it. */
  isSdpFault?: boolean;
}

type CapturePageEvent =
  /** A session has ended without a command to close it. */
  | { type: 'session_ended'; sessionId: string; reason: string }
  | { type: 'viewer_message'; sessionId: string; message: CaptureViewerMessage };

/** The object that the capture page's preload script offers it. */
export interface CaptureBridge {
  onCommand(handler: (command: CaptureCommand & { requestId: string }) => void): void;
  ackCommand(ack: CaptureAck): void;
  sendEvent(event: CapturePageEvent | { type: 'ready' }): void;
}
