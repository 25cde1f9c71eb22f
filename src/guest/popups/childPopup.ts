import type {
  BrowserWindow,
  Event,
  HandlerDetails,
  WebContentsWillFrameNavigateEventParams,
  WindowOpenHandlerResponse,
} from 'electron';
import { ERR_ABORTED } from '../../util/netErrors.ts';
import { isGuestAgentControlled } from '../agentControl.ts';
import type { GuestContext } from '../configuredGuests.ts';
import { isServerless } from '../navigation/guestNavigationChecks.ts';
import { ExternalAuthNavigationGate } from '../navigation/signInGate.ts';
import {
  attachGuestUserActivationTracker,
  type GuestUserActivationTracker,
} from '../navigation/userActivation.ts';
import { trackGuestSecurityState, type WebviewSecurityState } from '../security/securityState.ts';
import { findAskingOrigin, isLoopbackOrigin } from '../urls/hostClasses.ts';
import { validateWebviewNavigationUrl } from '../urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../urls/signInUrls.ts';
import { extractHttpOrigin, isBlankPopupUrl } from '../urls/webOrigins.ts';
import { attachPopupConnectionInfoMenu, formatPopupSecurityLabel } from './connectionInfo.ts';
import { trackChildPopupDownloadLifecycle } from './popupDownloads.ts';
import { formatPopupWindowTitle } from './windowRequests.ts';

/** How long a popup's page may take to close before its window is destroyed. */
const CLOSING_LIMIT_MS = 1_000;

/** How a popup began. */
interface PopupOrigin {
  /** The guest that opened it, whose rights and limits it shares. */
  opener: GuestContext;
  /** Origin of the page or frame that asked for the popup. */
  openerOrigin: string | undefined;
  requestedUrl: string;
}

/**
 * A window that a guest's page has opened. It has no address bar, so its title tells where its page comes from.
 * It can't open further windows.
 */
export class ChildPopup {
  readonly #window: BrowserWindow;
  readonly #origin: PopupOrigin;
  readonly #userActivation: GuestUserActivationTracker;
  readonly #externalAuthGate: ExternalAuthNavigationGate;
  #hasCommitted = false;
  #url: string;
  #pageTitle = '';
  /** The address that the window's title shows. */
  #titleUrl = '';
  /** Origin of the main frame's current load, as of the last redirect that was allowed. */
  #inFlightOrigin: string | undefined;
  #securityState: WebviewSecurityState | undefined;

  constructor(window: BrowserWindow, origin: PopupOrigin) {
    this.#window = window;
    this.#origin = origin;
    this.#url = origin.requestedUrl;
    const { now, webContentsId, maybeOpenExternal } = origin.opener;
    this.#userActivation = attachGuestUserActivationTracker(window.webContents, now);
    this.#externalAuthGate = new ExternalAuthNavigationGate({
      userActivation: this.#userActivation,
      isAgentControlled: () => isGuestAgentControlled(webContentsId),
      maybeOpenExternal,
      now,
      allowInitialNavigation: true,
    });
    this.#updatePopupTitle(this.#url);
    this.#followSecurity();
    this.#attachRules();
    trackChildPopupDownloadLifecycle(window, origin.opener.guest, () => this.#hasCommitted);
  }

  #followSecurity(): void {
    const window = this.#window;
    trackGuestSecurityState(window.webContents, {
      opener: this.#origin.opener.guest,
      onChange: (state) => this.#onSecurityChange(state),
    });
    attachPopupConnectionInfoMenu(window, () => this.#securityState);
  }

  #attachRules(): void {
    const popup = this.#window.webContents;
    this.#window.on('page-title-updated', (event, title) => {
      // The window would take the page's title alone, without its origin.
      event.preventDefault();
      this.#pageTitle = title;
      const isBlank = isBlankPopupUrl(this.#url);
      this.#updatePopupTitle((isBlank && popup.getURL()) || this.#url);
    });
    popup.on('did-start-navigation', ({ isMainFrame, isSameDocument, initiator }) => {
      if (!isMainFrame || isSameDocument) return;
      this.#externalAuthGate.onMainFrameNavigationStarted(Boolean(initiator));
    });
    popup.on('did-fail-load', (_event, errorCode, _description, _url, isMainFrame) => {
      if (errorCode !== ERR_ABORTED && isMainFrame) this.#endInFlight();
    });
    popup.on('did-stop-loading', () => {
      // Until then, the first load may still lead to a sign-in.
      if (this.#hasCommitted) this.#externalAuthGate.onInFlightReset();
    });
    popup.on('will-frame-navigate', (event) => this.#judge(event, false));
    popup.on('will-redirect', (event) => this.#judge(event, true));
    popup.on('render-process-gone', () => {
      this.#userActivation.clear();
      this.#externalAuthGate.onCommittedRealNavigation();
    });
    popup.on('did-navigate', (_event, url) => this.#onDocumentCommit(url));
    popup.on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (!isMainFrame) return;
      this.#url = url;
      this.#updatePopupTitle(url);
    });
    // A page can't keep its window open against the user or the rules.
    popup.on('will-prevent-unload', (event) => event.preventDefault());
    // Nor by hanging: the engine waits for ever for a page whose debugger is attached.
    this.#window.on('close', () => {
      setTimeout(() => {
        if (!this.#window.isDestroyed()) this.#window.destroy();
      }, CLOSING_LIMIT_MS).unref();
    });
    popup.setWindowOpenHandler((request) => this.#onWindowOpen(request));
  }

  #updatePopupTitle(url: string, pageTitle = this.#pageTitle): void {
    if (this.#window.isDestroyed()) return;
    this.#titleUrl = url;
    const label = formatPopupSecurityLabel(this.#securityState, url);
    this.#window.setTitle(formatPopupWindowTitle(url, pageTitle, label));
  }

  /** Also shows the address of a failed load, of which no other event tells. */
  #onSecurityChange(state: WebviewSecurityState): void {
    this.#securityState = state;
    const origin = extractHttpOrigin(state.url);
    if (!origin) return this.#updatePopupTitle(this.#titleUrl);
    const isSameSite = origin === extractHttpOrigin(this.#titleUrl);
    this.#updatePopupTitle(state.url, isSameSite ? this.#pageTitle : '');
  }

  #onDocumentCommit(url: string): void {
    const isBlank = isBlankPopupUrl(url);
    if (isBlank && !this.#hasCommitted) return;
    this.#userActivation.clear();
    this.#externalAuthGate.onCommittedRealNavigation();
    this.#inFlightOrigin = undefined;
    this.#url = url;
    this.#pageTitle = '';
    this.#hasCommitted = true;
    this.#updatePopupTitle(url);
  }

  /** Cancels the navigation if it isn't allowed, and closes a popup that hasn't shown a page yet. */
  #judge(event: Event<WebContentsWillFrameNavigateEventParams>, isRedirect: boolean): void {
    const { url, isMainFrame } = event;
    const gate = this.#externalAuthGate;
    if (isExternalOnlyAuthUrl(url)) {
      event.preventDefault();
      if (!isMainFrame) return;
      this.#inFlightOrigin = undefined;
      const isLaunched = gate.handleExternalOnlyAuthNavigation(url, { isRedirect });
      if (isLaunched || !this.#hasCommitted) this.#closePopupIfOpen();
      return;
    }
    if (!isMainFrame && isServerless(url)) return;
    const previousHop = isRedirect ? this.#inFlightOrigin : undefined;
    const origin =
      previousHop && !isLoopbackOrigin(previousHop)
        ? previousHop
        : this.#getPopupBaseValidationOrigin();
    if (!validateWebviewNavigationUrl(url, origin).allowed) {
      event.preventDefault();
      if (!isMainFrame) return;
      this.#endInFlight();
      if (!this.#hasCommitted) this.#closePopupIfOpen();
      return;
    }
    if (!isMainFrame) return;
    if (!isRedirect) gate.onWillNavigateAllowed();
    this.#inFlightOrigin = extractHttpOrigin(url);
  }

  /** The origin whose rights the popup's navigations have. */
  #getPopupBaseValidationOrigin(): string | undefined {
    if (this.#hasCommitted) return extractHttpOrigin(this.#url) ?? 'null';
    const { requestedUrl, openerOrigin } = this.#origin;
    return findAskingOrigin(extractHttpOrigin(requestedUrl), openerOrigin);
  }

  /** Opens a new tab in place of a window, if the user has just clicked in the popup. */
  #onWindowOpen({ url }: HandlerDetails): WindowOpenHandlerResponse {
    const { now, maybeOpenExternal, forwardNewTabToHost } = this.#origin.opener;
    const time = now();
    if (this.#userActivation.hasRecentActivation(time)) {
      if (isExternalOnlyAuthUrl(url)) {
        this.#userActivation.clear();
        maybeOpenExternal(url, time);
      } else if (
        !isBlankPopupUrl(url) &&
        validateWebviewNavigationUrl(url, this.#getPopupBaseValidationOrigin()).allowed
      ) {
        this.#userActivation.clear();
        forwardNewTabToHost(url);
      }
    }
    return { action: 'deny' };
  }

  #endInFlight(): void {
    this.#inFlightOrigin = undefined;
    this.#externalAuthGate.onInFlightReset();
  }

  #closePopupIfOpen(): void {
    if (!this.#window.isDestroyed()) this.#window.close();
  }
}
