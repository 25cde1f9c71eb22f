/** Applies all rules for guests of the built-in browser to a page, once for its whole life. */
import type { BaseWindow, WebContents } from 'electron';
import { openExternalSafely } from '../windows/externalLinks.ts';
import { getFocusedHubWindow, resolveHubWindowFromWebContents } from '../windows/registry.ts';
import {
  isGuestAgentControlled,
  onGuestAgentControlArmed,
  onGuestAgentLeft,
  registerGuestAgentControlPredicate,
} from './agentControl.ts';
import {
  type ConfiguredWebviewState,
  configuredWebviewOf,
  configuredWebviews,
  type GuestContext,
  getConfiguredWebview,
} from './configuredGuests.ts';
import { askBeforeUnload } from './dialogs/beforeUnload.ts';
import { guestDialogController } from './dialogs/guestDialogController.ts';
import {
  forgetAgentMarks,
  getArmedGuestDownloadDirectory,
  isGuestMarkedAgentControlled,
  recordAgentControlTombstone,
} from './downloads/agentMarks.ts';
import { ensureSessionDownloadListener } from './downloads/downloadGate.ts';
import { GuestFavicons } from './favicons/guestFavicons.ts';
import { guestFileChooserController } from './files/guestFileChooserController.ts';
import type { GuestHostContext } from './guestHosts.ts';
import { createExternalLaunchDispatcher } from './navigation/externalLaunch.ts';
import { GuestNavigationChecks } from './navigation/guestNavigationChecks.ts';
import { ExternalAuthNavigationGate } from './navigation/signInGate.ts';
import { attachGuestUserActivationTracker } from './navigation/userActivation.ts';
import { guestNetworkController } from './network/guestNetworkController.ts';
import { GuestPopups } from './popups/guestPopups.ts';
import { configureSessionFrameScript } from './scripts/frameScript.ts';
import {
  trackGuestSecurityState,
  WEBVIEW_SECURITY_STATE_CHANNEL,
} from './security/securityState.ts';
import { configureSessionCrossSiteCredentialPolicy } from './session/crossSiteCredentials.ts';
import { configureSessionAgentPermissionPolicy } from './session/permissions.ts';
import { configureGuestUserAgent } from './session/userAgent.ts';
import { isUserInControl } from './userInControl.ts';

export const WEBVIEW_OPEN_NEW_TAB_CHANNEL = 'webview:open-new-tab';

export interface BrowserGuestOptions {
  /** The tab that the guest is. Without it the guest must be a `webview`, which belongs to the page around it. */
  getTab?(): GuestHostContext;
  /** The window over which popups open. By default the Hub page's own, or else the focused Hub window. */
  getParentWindow?(): BaseWindow | undefined;
  /** Opens an address in the system browser. Its result isn't awaited. */
  openExternal?(url: string): unknown;
}

/** Defines when a guest counts as driven by an agent, and what ends then. Called once, before the first guest. */
export function startGuestPolicy(): void {
  registerGuestAgentControlPredicate(
    (id) => getConfiguredWebview(id)?.getTab?.().isAgentStepActive ?? false,
  );
  registerGuestAgentControlPredicate(isGuestMarkedAgentControlled);
  registerGuestAgentControlPredicate((id) => getArmedGuestDownloadDirectory(id) !== undefined);
  registerGuestAgentControlPredicate((id) => guestDialogController.isAgentDialogArmed(id));
  onGuestAgentControlArmed((id) => {
    const configured = getConfiguredWebview(id);
    if (configured) closeGuestDevToolsIfOpen(configured.guest);
  });
  onGuestAgentLeft((id) => {
    forgetAgentMarks(id);
    guestDialogController.endPolicy(id);
    guestFileChooserController.endPolicy(id);
  });
}

/** All rules are attached when this returns, so the caller may load a page right after. */
export function configureWebviewBrowserContents(
  contents: WebContents | undefined,
  options: BrowserGuestOptions = {},
): void {
  if (!contents || configuredWebviewOf(contents)) return;
  if (contents.getType() !== 'webview' && !options.getTab) return;

  const context = createContext(contents, options);
  const popups = new GuestPopups(context);
  const navigation = new GuestNavigationChecks(context, popups);
  const favicons = new GuestFavicons(context);
  const state: ConfiguredWebviewState = {
    ...context,
    popups,
    navigation,
    favicons,
    dispose: () => endGuest(state),
  };
  // Added first, since parts are disposed of in this order and this one's `dispose` still asks the others.
  configuredWebviews.of(contents, state);

  configureSessionOf(contents);
  keepDevToolsFromAgents(state);
  forgetWithRenderer(state);
  reportToHost(state, options);
  attachRules(state);
}

/** Sets up what holds for the whole session, which later calls skip, and the guest's user agent. */
function configureSessionOf(guest: WebContents): void {
  const { session } = guest;
  configureSessionFrameScript(session);
  ensureSessionDownloadListener(session);
  configureGuestUserAgent(guest, session);
  configureSessionAgentPermissionPolicy(session);
  configureSessionCrossSiteCredentialPolicy(session);
}

function createContext(guest: WebContents, options: BrowserGuestOptions): GuestContext {
  const now = () => performance.now();
  const openExternal =
    options.openExternal ?? ((url: string) => openExternalSafely(url, 'confirmed'));
  const webContentsId = guest.id;
  const { getTab } = options;
  const embedder = () => (guest.isDestroyed() ? undefined : guest.hostWebContents);
  const getHost = () => {
    const host = getTab ? getTab().hostSender : embedder();
    return host && !host.isDestroyed() ? host : undefined;
  };
  const sendToHost = (channel: string, ...args: unknown[]) => getHost()?.send(channel, ...args);
  const maybeOpenExternal = createExternalLaunchDispatcher(openExternal, now, () =>
    isUserInControl(guest),
  );
  const guestUserActivation = attachGuestUserActivationTracker(guest, now);
  return {
    guest,
    webContentsId,
    session: guest.session,
    getTab,
    getHost,
    sendToHost,
    forwardNewTabToHost: (url) => sendToHost(WEBVIEW_OPEN_NEW_TAB_CHANNEL, url, webContentsId),
    getParentWindow:
      options.getParentWindow ??
      (() => resolveHubWindowFromWebContents(getHost()) ?? getFocusedHubWindow()),
    now,
    maybeOpenExternal,
    guestUserActivation,
    guestExternalAuthGate: new ExternalAuthNavigationGate({
      userActivation: guestUserActivation,
      isAgentControlled: () => isGuestAgentControlled(webContentsId),
      maybeOpenExternal,
      now,
    }),
  };
}

/** DevTools would take away the debugger session that the agent works through. */
function keepDevToolsFromAgents({ guest, webContentsId }: GuestContext): void {
  const closeIfControlled = () => {
    if (isGuestAgentControlled(webContentsId)) closeGuestDevToolsIfOpen(guest);
  };
  closeIfControlled();
  guest.on('devtools-opened', closeIfControlled);
}

function closeGuestDevToolsIfOpen(guest: WebContents): void {
  if (guest.isDestroyed() || !guest.isDevToolsOpened()) return;
  console.info(
    `[WebviewBrowser] Closing guest DevTools (webContentsId=${guest.id}) while under agent control`,
  );
  guest.closeDevTools();
}

function forgetWithRenderer(state: ConfiguredWebviewState): void {
  const { guest, popups, guestUserActivation, guestExternalAuthGate } = state;
  guest.on('render-process-gone', () => {
    guestUserActivation.clear();
    guestExternalAuthGate.onCommittedRealNavigation();
    popups.closeActivePopups();
  });
}

function endGuest({ webContentsId, popups }: ConfiguredWebviewState) {
  if (isGuestAgentControlled(webContentsId)) recordAgentControlTombstone(webContentsId);
  popups.closeActivePopups();
}

function reportToHost({ guest, getHost, sendToHost }: GuestContext, options: BrowserGuestOptions) {
  const host = getHost();
  if (!host) return;
  trackGuestSecurityState(guest, {
    onChange: (securityState) => sendToHost(WEBVIEW_SECURITY_STATE_CHANNEL, securityState),
  });
  // The registry of tabs begins the network log of a tab itself, after the tab's first load.
  if (!options.getTab) guestNetworkController.trackGuest(guest, { sender: host });
}

/** Handlers of the same event run in the order of these lines. */
function attachRules(state: ConfiguredWebviewState): void {
  const { guest, navigation, favicons, popups } = state;
  guest.on('did-start-navigation', (details) => navigation.onNavigationStart(details));
  guest.on('did-navigate', (_event, url) => {
    navigation.onDocumentCommit(url);
    favicons.onDocumentCommit(url);
  });
  guest.on('did-navigate-in-page', (_event, url, isMainFrame) =>
    favicons.onInPageCommit(url, isMainFrame),
  );
  guest.on('did-fail-load', (_event, errorCode, _description, _url, isMainFrame) =>
    navigation.onLoadFailure(errorCode, isMainFrame),
  );
  guest.on('page-favicon-updated', (_event, urls) => favicons.onFaviconList(urls));
  guest.on('did-stop-loading', () => {
    navigation.onLoadingStopped();
    favicons.onLoadingStopped();
  });
  // Not `will-navigate` as well: it isn't emitted for subframes, and would use up the user's click twice.
  guest.on('will-frame-navigate', (event) => navigation.onNavigationRequest(event));
  guest.on('will-redirect', (event) => navigation.onRedirectRequest(event));
  askBeforeUnload(state);
  guest.setWindowOpenHandler((request) => popups.onWindowOpen(request));
  guest.on('did-create-window', (window, details) => popups.onWindowCreated(window, details));
}
