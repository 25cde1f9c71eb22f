import {
  BaseWindow,
  BrowserWindow,
  type View,
  type WebContents,
  type WebContentsView,
} from 'electron';
import { isAuxWindow } from './auxWindows.ts';
import { isLocalAppWindow } from './backends.ts';

/** A top-level window with a Hub page. */
export type HubWindow = BaseWindow;

/** Work on the page of a window's curtain, which is done one step after the other. */
interface CurtainState {
  queue: Promise<unknown>;
  /** Key of the inserted CSS that colours the page now. */
  styleKey?: string;
}

/** State of a window that `createWindow` has made. */
export interface HubWindowRecord {
  /** The view with the Hub page. Windows of SSH hosts have none, as they are plain `BrowserWindow`s. */
  hubView?: WebContentsView;
  /** In three-layer windows, the plain view that holds all tabs. */
  clipView?: View;
  /** In three-layer windows, the transparent view on top that gets the input for the tabs. */
  catcherView?: WebContentsView;
  /** In two-layer windows, the view that hides parked tabs. */
  curtainView?: WebContentsView;
  curtain?: CurtainState;
  /** Background colour of the window: "#RRGGBB" in upper case. */
  curtainColor?: string;
  /** Whether the Hub view is transparent, so that tabs below it can be seen. */
  isSeeThrough: boolean;
  /** Whether a tab's page has put the window into fullscreen. Such a state isn't saved. */
  isLentToPage?: boolean;
  /** Whether the Hub page draws the window buttons. */
  hasCustomControls: boolean;
  /** Value of the focus counter when the window was last focused, 0 if it never was. */
  lastFocus: number;
  /** Whether the Hub page is being loaded with a one-time token. */
  isBootstrapping: boolean;
  /** The address that was loaded last, without its token. Its page may not have arrived yet. */
  address?: string;
  /** Number of loads so far, by which an older load knows that it has been replaced. */
  navigations: number;
  reload?(ignoringCache: boolean): void;
}

const records = new WeakMap<BaseWindow, HubWindowRecord>();
const popups = new WeakSet<BaseWindow>();

/** The windows of Hub pages and tabs, by the page's id. Catchers' pages have a map of their own. */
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

/** Removes all pages of a closed window from the lookups. */
export function forgetWindowPages(window: HubWindow): void {
  for (const pages of [windowOfPage, windowOfCatcher]) {
    for (const [id, owner] of pages) if (owner === window) pages.delete(id);
  }
}

/** All open top-level windows except auxiliary ones and popups of guests. */
export function getHubWindows(): HubWindow[] {
  return BaseWindow.getAllWindows().filter(
    (window) => !window.isDestroyed() && !isAuxWindow(window) && !popups.has(window),
  );
}

export const getLocalHubWindows = () => getHubWindows().filter(isLocalAppWindow);

/** The open local windows that `createWindow` has made, and so no wizard or splash window. */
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

/** The window's Hub page. `buildViewStack` gives windows with a Hub view the same property. */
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

/** Excludes a guest's popup or a dialog window from all lookups of Hub windows. */
export function markWebviewPopupWindow(window: BaseWindow): void {
  popups.add(window);
}

/** Notes which window a page belongs to. Call it again when a tab moves to another window. */
export function registerWindowWebContents(window?: HubWindow, contents?: WebContents): void {
  register(windowOfPage, window, contents);
}

export function registerCatcherWebContents(window: HubWindow, contents: WebContents): void {
  register(windowOfCatcher, window, contents);
}

function register(pages: Map<number, HubWindow>, window?: HubWindow, contents?: WebContents): void {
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

/** The window whose current catcher has this page. Called at every pointer move, so it only looks into a map. */
export function resolveHubWindowFromCatcherWebContents(contents?: WebContents) {
  if (!contents || contents.isDestroyed()) return undefined;
  const window = windowOfCatcher.get(contents.id);
  if (!isUsable(window)) return undefined;
  return records.get(window)?.catcherView?.webContents === contents ? window : undefined;
}

/** Calls the listener when a Hub window gets or loses the focus, or closes. Returns the function that removes it. */
export function onHubWindowFocusChange(listener: () => void): () => void {
  focusListeners.add(listener);
  return () => focusListeners.delete(listener);
}

/** Calls the listeners of `onHubWindowFocusChange`. */
export function announceFocusChange(): void {
  for (const listener of [...focusListeners]) {
    try {
      listener();
    } catch (error) {
      console.error('Hub focus listener failed:', error);
    }
  }
}

/** Makes this the window that was focused last. */
export function noteFocus(window: HubWindow): void {
  const record = records.get(window);
  if (record) record.lastFocus = ++focusCounter;
}

/** Whether the next quit asks the user first. */
export const showQuitConfirmation = () => quitConfirmation;
export function setShowQuitConfirmation(show: boolean): void {
  quitConfirmation = show;
}
