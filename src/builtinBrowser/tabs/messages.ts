/** Messages to the Hub page about its tabs. */
import type { WcvLoadError } from './tab.ts';

export const WCV_GUEST_EVENT_CHANNEL = 'wcv:guest-event';

export interface WcvTabSnapshot {
  tabKey: string;
  webContentsId: number;
  url: string;
  title: string;
  canGoBack: boolean;
  canGoForward: boolean;
  isLoading: boolean;
  visible: boolean;
  pinned: boolean;
  crashed: boolean;
  remoteStreamActive: boolean;
  remoteControlActive: boolean;
  lastHttpResponseCode: number | null;
  lastLoadError: WcvLoadError | null;
}

export type WcvGuestEventType =
  | 'will-navigate'
  | 'did-start-navigation'
  | 'did-redirect-navigation'
  | 'dom-ready'
  | 'did-start-loading'
  | 'did-stop-loading'
  | 'did-navigate'
  | 'did-navigate-in-page'
  | 'page-title-updated'
  | 'page-favicon-updated'
  | 'context-menu'
  | 'found-in-page'
  | 'console-message'
  | 'did-fail-load'
  | 'render-process-gone'
  | 'remote-state-changed';

/** An event of a tab: the tab's state at that moment, and the event's own details. */
export interface WcvGuestEvent extends WcvTabSnapshot {
  type: WcvGuestEventType;
  [detail: string]: unknown;
}

export interface WcvConsoleMessage {
  level: 0 | 1 | 2 | 3;
  consoleLevel: 'debug' | 'info' | 'warning' | 'error';
  message: string;
  line: number;
  lineNumber: number;
  sourceId: string;
}

export interface WcvFindResult {
  /** The token by which the Hub page started the search. */
  requestId: number;
  activeMatchOrdinal: number;
  matches: number;
  finalUpdate: boolean;
}
