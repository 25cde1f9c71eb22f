import type {
  BrowserWindow,
  DidCreateWindowDetails,
  HandlerDetails,
  WindowOpenHandlerResponse,
} from 'electron';
import { atMostIn } from '../../util/rateLimits.ts';
import { markWebviewPopupWindow } from '../../windows/registry.ts';
import { isGuestAgentControlled } from '../agentControl.ts';
import type { GuestContext } from '../configuredGuests.ts';
import { getArmedGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import { getOpenerOrigin } from '../navigation/openerOrigin.ts';
import { validateWebviewNavigationUrl } from '../urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl, isOAuthPopupUrl } from '../urls/signInUrls.ts';
import {
  extractHttpOrigin,
  extractOriginAndPathname,
  isBlankPopupUrl,
} from '../urls/webOrigins.ts';
import { ChildPopup } from './childPopup.ts';
import { subscribeHostNavigation } from './hostNavigation.ts';
import { popupWindowOptions } from './popupWindow.ts';
import { isPopupWindowRequest } from './windowRequests.ts';

const MAX_CONCURRENT_POPUPS_PER_WEBVIEW = 2;
const MIN_POPUP_INTERVAL_MS = 500;
const VISIBILITY_POLL_MS = 200;
/** New tabs that an agent's page may open in each period without a click: it could fill the Hub with them. */
const MAX_TABS_WITHOUT_CLICK = 10;
const TABS_PERIOD_MS = 10_000;

type Answer = 'nothing' | 'system browser' | 'new tab' | 'popup';

/**
 * Decides what a guest's page gets when it opens a window, and closes the guest's popups when it shows another
 * site or is hidden.
 */
export class GuestPopups {
  readonly #context: GuestContext;
  readonly #activePopups = new Set<BrowserWindow>();
  /** When the last popup was opened, even if it is closed by now. */
  #lastPopupOpenedMs = Number.NEGATIVE_INFINITY;
  /** Origin of the page or frame that asked for the last popup. */
  #openerOrigin: string | undefined;
  /** Origin of the guest's page when the last popup was opened. */
  #pageOrigin: string | undefined;
  /** Address of the Hub page when the last popup was opened. */
  #hostUrl: string | undefined;
  #openedWhileUnmuted = false;
  readonly #mayOpenTab = atMostIn(TABS_PERIOD_MS, MAX_TABS_WITHOUT_CLICK);
  /** Set while popups are open. */
  #stopWatching: (() => void) | undefined;

  constructor(context: GuestContext) {
    this.#context = context;
  }

  onWindowOpen(request: HandlerDetails): WindowOpenHandlerResponse {
    const { guest, webContentsId, guestUserActivation, getHost } = this.#context;
    const { url, features } = request;
    const time = this.#context.now();
    const isAgent = isGuestAgentControlled(webContentsId);
    const openerOrigin = getOpenerOrigin(guest, request);
    const answer = this.#answer(request, openerOrigin, time, isAgent);
    // A click opens one window or tab. Tabs for an agent don't use up the user's click.
    if (answer === 'popup' || (answer !== 'nothing' && !isAgent)) guestUserActivation.clear();
    if (answer === 'system browser') this.#context.maybeOpenExternal(url, time);
    if (answer === 'new tab') this.#context.forwardNewTabToHost(url);
    if (answer !== 'popup') return { action: 'deny' };

    this.#lastPopupOpenedMs = time;
    this.#openerOrigin = openerOrigin;
    this.#pageOrigin = guest.mainFrame.origin;
    this.#hostUrl = getHost()?.getURL();
    const isHidden = getArmedGuestDownloadDirectory(webContentsId) !== undefined;
    const parent = this.#context.getParentWindow();
    const options = popupWindowOptions(url, features, parent, isHidden);
    return { action: 'allow', overrideBrowserWindowOptions: options };
  }

  onWindowCreated(window: BrowserWindow, { url }: DidCreateWindowDetails): void {
    markWebviewPopupWindow(window);
    this.#activePopups.add(window);
    this.#openedWhileUnmuted = !this.#context.guest.isAudioMuted();
    this.#stopWatching ??= this.#watch();
    window.once('closed', () => {
      this.#activePopups.delete(window);
      if (this.#activePopups.size === 0) this.closeActivePopups();
    });
    new ChildPopup(window, {
      opener: this.#context,
      openerOrigin: this.#openerOrigin,
      requestedUrl: url,
    });
  }

  closeActivePopups(): void {
    this.#stopWatching?.();
    this.#stopWatching = undefined;
    const popups = [...this.#activePopups];
    this.#activePopups.clear();
    for (const popup of popups) if (!popup.isDestroyed()) popup.close();
  }

  /** Called when the guest navigates to the address. */
  closeActivePopupsIfCrossOrigin(url: string): void {
    if (this.#activePopups.size === 0) return;
    const origin = extractHttpOrigin(url);
    const own = [this.#pageOrigin, this.#openerOrigin].flatMap(
      (each) => extractHttpOrigin(each) ?? [],
    );
    const hasNoOrigin = own.length === 0 && this.#openerOrigin !== 'null';
    if (!origin || !(hasNoOrigin || own.includes(origin))) this.closeActivePopups();
  }

  #answer(
    request: HandlerDetails,
    openerOrigin: string | undefined,
    time: number,
    isAgent: boolean,
  ): Answer {
    const { url } = request;
    const isActivated = this.#context.guestUserActivation.hasRecentActivation(time);
    if (isExternalOnlyAuthUrl(url)) return isAgent || isActivated ? 'system browser' : 'nothing';
    const isBlank = isBlankPopupUrl(url);
    if (!isBlank && !validateWebviewNavigationUrl(url, openerOrigin).allowed) return 'nothing';
    // An agent can use tabs, but no windows. A sign-in still gets one, to report back to the page that opened it.
    if (isAgent && !isBlank && !isOAuthPopupUrl(url)) return this.#newTab(isActivated);
    if (isPopupWindowRequest(request)) {
      return isActivated && this.#hasRoom(time) ? 'popup' : 'nothing';
    }
    return !isBlank && (isAgent || isActivated) ? this.#newTab(isActivated) : 'nothing';
  }

  #newTab(isActivated: boolean): Answer {
    return isActivated || this.#mayOpenTab() ? 'new tab' : 'nothing';
  }

  #hasRoom(time: number): boolean {
    const isTooSoon = time - this.#lastPopupOpenedMs < MIN_POPUP_INTERVAL_MS;
    return !isTooSoon && this.#activePopups.size < MAX_CONCURRENT_POPUPS_PER_WEBVIEW;
  }

  /** Closes the popups when the tab is hidden, which also mutes it, or when the Hub page goes elsewhere. */
  #watch(): () => void {
    const { guest, getHost } = this.#context;
    const timer = setInterval(() => {
      if (guest.isDestroyed() || (this.#openedWhileUnmuted && guest.isAudioMuted())) {
        this.closeActivePopups();
      }
    }, VISIBILITY_POLL_MS).unref();
    const unsubscribe = subscribeHostNavigation(getHost(), (url, isMainFrame) => {
      const place = extractOriginAndPathname(url);
      const isElsewhere = !place || place !== extractOriginAndPathname(this.#hostUrl);
      if (isMainFrame && isElsewhere) this.closeActivePopups();
    });
    return () => {
      clearInterval(timer);
      unsubscribe();
    };
  }
}
