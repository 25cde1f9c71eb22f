import {
  BaseWindow,
  BrowserWindow,
  type View,
  type WebContents,
  type WebContentsView,
} from 'electron';
import { isAuxWindow } from './auxWindows.ts';
import { isLocalAppWindow } from './backends.ts';

/** A top-level window that shows a Hub page: its own, or that of its Hub view. */
export type HubWindow = BaseWindow;

/** The curtain's page changes one step at a time. */
export interface CurtainState {
  queue: Promise<unknown>;
  /** The style rule that colours the page now. */
  styleKey?: string;
}

/** What the application knows of a window that `createWindow` made. */
export interface HubWindowRecord {
  hubView?: WebContentsView;
  /** Three-layer windows: the plain view that holds all tabs, and the one that takes their input. */
  clipView?: View;
  catcherView?: WebContentsView;
  /** Two-layer windows: hides parked tabs. */
  curtainView?: WebContentsView;
  curtain?: CurtainState;
  /** "#RRGGBB" in upper case. */
  curtainColor?: string;
  /** Whether tabs show through the Hub view. */
  isSeeThrough: boolean;
  /** A tab's page has brought the window into fullscreen, for as long as it wants. */
  isLentToPage?: boolean;
  hasCustomControls: boolean;
  /** Value of the focus counter when the window was last focused, 0 if it never was. */
  lastFocus: number;
  isBootstrapping: boolean;
  /** What was last loaded into the window. Its page may not have come yet. */
  address?: string;
  /** Number of loads begun: the newest wins. */
  navigations: number;
  reload?(ignoringCache: boolean): void;
}

const records = new WeakMap<BaseWindow, HubWindowRecord>();
const popups = new WeakSet<BaseWindow>();

/** Pages of Hub windows: Hub pages and tabs, and apart from them the pages that catch input. */
const windowOfPage = new Map<number, HubWindow>();
const windowOfCatcher = new Map<number, HubWindow>();

const focusListeners = new Set<() => void>();
let focusCounter = 0;
let quitConfirmation = false;

export function registerHubWindow(window: HubWindow): HubWindowRecord {
  const record: HubWindowRecord = {
    isSeeThrough: false,
    hasCustomControls: false,
    lastFocus: 0,
    isBootstrapping: false,
    navigations: 0,
  };
  records.set(window, record);
  return record;
}

export const hubWindowRecord = (window: HubWindow | undefined | null) =>
  window ? records.get(window) : undefined;

/** Ends every page's tie to a window that has closed. */
export function forgetWindowPages(window: HubWindow): void {
  for (const pages of [windowOfPage, windowOfCatcher]) {
    for (const [id, owner] of pages) if (owner === window) pages.delete(id);
  }
}

/** Every open top-level window but auxiliary ones and popups of guest pages. */
export function getHubWindows(): HubWindow[] {
  return BaseWindow.getAllWindows().filter(
    (window) => !window.isDestroyed() && !isAuxWindow(window) && !popups.has(window),
  );
}

export const getLocalHubWindows = () => getHubWindows().filter(isLocalAppWindow);

/** Local windows that show a Hub page, which an installer's or a splash window never does. */
export const getLocalHubPageWindows = () =>
  getLocalHubWindows().filter((window) => records.has(window));

export function getFocusedHubWindow(): HubWindow | undefined {
  const window = BaseWindow.getFocusedWindow();
  if (!window || window.isDestroyed() || isAuxWindow(window)) return undefined;
  return popups.has(window) && !records.has(window) ? undefined : window;
}

export function getLastFocusedLocalHubWindow(): HubWindow | undefined {
  const focusOf = (window: HubWindow) => records.get(window)?.lastFocus ?? 0;
  return getLocalHubPageWindows().reduce<HubWindow | undefined>(
    (last, window) => (last && focusOf(last) >= focusOf(window) ? last : window),
    undefined,
  );
}

/** The window's Hub page. A window with a Hub view answers for that one's. */
export function getHubWebContents(window: HubWindow | undefined | null): WebContents | undefined {
  return window && !window.isDestroyed() ? (window as BrowserWindow).webContents : undefined;
}

export const getHubView = (window: HubWindow) => records.get(window)?.hubView;
export const getHubClipView = (window: HubWindow) => records.get(window)?.clipView;
export const getHubCurtainView = (window: HubWindow) => records.get(window)?.curtainView;
export const getHubCatcherView = (window: HubWindow) => records.get(window)?.catcherView ?? null;
export const hasCustomWindowControls = (window: HubWindow | undefined | null) =>
  hubWindowRecord(window)?.hasCustomControls ?? false;
export const isHubWindowBootstrapping = (window: HubWindow | undefined | null) =>
  hubWindowRecord(window)?.isBootstrapping ?? false;

/** Lookups pass over this window from now on. */
export function markWebviewPopupWindow(window: BaseWindow): void {
  popups.add(window);
}

/** Ties a page to its window. A tab that moves is registered again with its new one. */
export function registerWindowWebContents(window?: HubWindow, contents?: WebContents): void {
  tie(windowOfPage, window, contents);
}

export function registerCatcherWebContents(window: HubWindow, contents: WebContents): void {
  tie(windowOfCatcher, window, contents);
}

function tie(pages: Map<number, HubWindow>, window?: HubWindow, contents?: WebContents): void {
  if (!window || !contents) return;
  const { id } = contents;
  if (!pages.has(id)) contents.once('destroyed', () => pages.delete(id));
  pages.set(id, window);
}

const isUsable = (window: BaseWindow | undefined | null): window is HubWindow =>
  window != null && !window.isDestroyed() && !popups.has(window);

/** The Hub window that a Hub page, a tab or an embedded guest belongs to. */
export function resolveHubWindowFromWebContents(contents?: WebContents): HubWindow | undefined {
  if (!contents || contents.isDestroyed() || windowOfCatcher.has(contents.id)) return undefined;
  const host = contents.hostWebContents;
  if (host && !host.isDestroyed() && windowOfCatcher.has(host.id)) return undefined;
  const registered = windowOfPage.get(contents.id);
  if (isUsable(registered)) return registered;
  const ofHost = host && host !== contents ? resolveHubWindowFromWebContents(host) : undefined;
  if (ofHost) return ofHost;
  const shown = getHubWindows().find((window) => getHubWebContents(window) === contents);
  if (shown) return shown;
  const platform = BrowserWindow.fromWebContents(host ?? contents);
  return isUsable(platform) ? platform : undefined;
}

/** The window whose input the page catches now. Never scans: it is asked at every pointer move. */
export function resolveHubWindowFromCatcherWebContents(contents?: WebContents) {
  if (!contents || contents.isDestroyed()) return undefined;
  const window = windowOfCatcher.get(contents.id);
  if (!isUsable(window)) return undefined;
  return records.get(window)?.catcherView?.webContents === contents ? window : undefined;
}

/** Tells when a Hub window gains or loses the focus or closes. Returns the listener's removal. */
export function onHubWindowFocusChange(listener: () => void): () => void {
  focusListeners.add(listener);
  return () => focusListeners.delete(listener);
}

export function announceFocusChange(): void {
  for (const listener of [...focusListeners]) {
    try {
      listener();
    } catch (error) {
      console.error('Hub focus listener failed:', error);
    }
  }
}

export function noteFocus(window: HubWindow): void {
  const record = records.get(window);
  if (record) record.lastFocus = ++focusCounter;
}

/** Whether the next request to quit asks the user first. */
export const showQuitConfirmation = () => quitConfirmation;
export function setShowQuitConfirmation(show: boolean): void {
  quitConfirmation = show;
}
