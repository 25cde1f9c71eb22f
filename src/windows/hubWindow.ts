import { join } from 'node:path';
import {
  app,
  BaseWindow,
  type BaseWindowConstructorOptions,
  BrowserWindow,
  type WebContents,
  type WebPreferences,
} from 'electron';
import { getActiveLsPort } from '../languageServer/endpoint.ts';
import { redactUrlTokens } from '../languageServer/redaction.ts';
import { getActiveWslDistro } from '../languageServer/wsl/distros.ts';
import { replaceMisleading } from '../util/invisible.ts';
import { restartsInstead } from '../util/lifecycle.ts';
import { ERR_ABORTED } from '../util/netErrors.ts';
import { getPageScriptPath } from '../util/paths.ts';
import { PRODUCT_DISPLAY_NAME, WINDOW_ORIGIN } from '../util/product.ts';
import { DEV_URL } from '../util/runMode.ts';
import { CUSTOM_WINDOW_CONTROLS_ARG, isRemotePage } from './bridge/pageArguments.ts';
import { bringToFront } from './bringToFront.ts';
import { bringIntoDock, startInactive } from './dock.ts';
import { attachLoadingOverlay } from './loadingOverlay.ts';
import { reloadIfScriptIsLost } from './lostScripts.ts';
import { guardNavigation, localNavigation, type NavigationPolicy } from './navigationGuard.ts';
import { limitDownloads } from './pageDownloads.ts';
import { loadHubWindowUrl, resolveCurrentHubUrl } from './pageLoading.ts';
import { makeReloadable, reloadAfterCrash } from './pageRecovery.ts';
import {
  announceFocusChange,
  forgetWindowPages,
  getFocusedHubWindow,
  getHubWebContents,
  getHubWindows,
  getLocalHubPageWindows,
  type HubWindow,
  type HubWindowRecord,
  noteFocus,
  registerHubWindow,
  registerWindowWebContents,
} from './registry.ts';
import { registerKeybindings } from './shortcuts.ts';
import { getHubCurtainColor } from './surfaces.ts';
import { getThemeMode, THEME_COLORS } from './theme.ts';
import { buildViewStack } from './viewStack.ts';
import {
  forwardMaximizedState,
  isCustomWindowControlsEnabled,
  isDebugConsoleEnabled,
} from './windowControls.ts';
import {
  DEFAULT_TITLE_BAR_OVERLAY_HEIGHT,
  MIN_WINDOW_HEIGHT,
  MIN_WINDOW_WIDTH,
  type WindowState,
} from './windowGeometry.ts';
import { resolveInitialWindowState, trackWindowState } from './windowState.ts';
import { keepHubZoom, zoomByWheel } from './zoom.ts';

/** Longer page titles would widen the Window menu, which lists them. */
const MAX_TITLE_LENGTH = 25;
const INACTIVE_SHOW_FALLBACK_MS = 5000;

export interface HubWindowOptions {
  /** Staggers the window from an open one, if it has no state of its own. */
  rillow?: boolean;
  initialState?: WindowState;
  /** Shows the window at once, but without the focus. */
  inactive?: boolean;
  /** Whether the window's place is remembered for the next one. */
  persistBounds?: boolean;
  partition?: string;
  /** In place of the WSL distribution's name. */
  titleSuffix?: string;
  additionalArguments?: string[];
  /** Whether the window has a place for tabs: false gives a plain window with one page. */
  builtInBrowser?: boolean;
  navigationPolicy?: NavigationPolicy;
  onNewWindow?: () => void;
  /** Loads the page's last address again after a crash, where that takes more than the address. */
  reload?: (url: string) => void;
}

/**
 * Opens a Hub window on the page of a language server. Returns while the page still loads. Without an
 * address it is up to the caller to load one.
 */
export function createWindow(url: string, options: HubWindowOptions = {}): HubWindow {
  const { builtInBrowser = true, partition, navigationPolicy, titleSuffix = wslBadge() } = options;
  const showsLater = startInactive();
  bringIntoDock(showsLater);
  const state = initialState(options);
  const theme = THEME_COLORS[getThemeMode()];
  const hasCustomControls =
    isCustomWindowControlsEnabled() && !isRemotePage(options.additionalArguments ?? []);
  const settings: BaseWindowConstructorOptions = {
    ...frameSettings(state, hasCustomControls, theme),
    show: !options.inactive && !showsLater,
    title: PRODUCT_DISPLAY_NAME + titleSuffix,
    backgroundColor: builtInBrowser ? getHubCurtainColor() : theme.background,
  };
  const hubPage = pageSettings(options, hasCustomControls);
  const window = builtInBrowser ? new BaseWindow(settings) : plainWindow(settings, hubPage);
  const record = registerHubWindow(window);
  record.hasCustomControls = hasCustomControls;
  if (builtInBrowser) buildViewStack(window, record, hubPage);

  if (state.isFullScreen) {
    if (!window.isFullScreen()) window.setFullScreen(true);
  } else if (state.isMaximized) window.maximize();
  if (options.inactive) window.showInactive();
  if (options.persistBounds ?? true) trackWindowState(window, state);

  const contents = getHubWebContents(window);
  if (!contents) throw new Error('The Hub page failed to initialise');
  registerWindowWebContents(window, contents);
  const focused = () => {
    noteFocus(window);
    announceFocusChange();
  };
  window.on('focus', focused);
  window.on('blur', announceFocusChange);
  // A window can have the focus before anybody is able to listen.
  if (window.isFocused()) focused();
  forwardMaximizedState(window, () => getHubWebContents(window));
  contents.on('page-title-updated', (_event, title) => {
    if (!window.isDestroyed()) window.setTitle(shorten(title) + titleSuffix);
  });
  window.once('closed', () => closeViews(window, record));
  guardNavigation(contents, navigationPolicy ?? localNavigation(window, openSibling));
  // A page that asks before it is left would stay on a server that is gone, in a window that can't close.
  contents.on('will-prevent-unload', (event) => event.preventDefault());
  limitDownloads(contents);
  logLoadFailures(contents);
  attachLoadingOverlay(window, theme.foreground, theme.background);
  // Other servers sign their pages in by other means than a token of the local one.
  const skipBootstrapMint = partition !== undefined || navigationPolicy !== undefined;
  const load = (address: string) => loadHubWindowUrl(window, address, { skipBootstrapMint });
  const currentUrl = (address: string) => {
    // `navigate` puts a blank page between two documents of one address.
    const wanted = address === 'about:blank' ? (record.address ?? url) : address;
    // The server may have moved since the page came.
    return skipBootstrapMint ? wanted : resolveCurrentHubUrl(wanted);
  };
  const reload = options.reload ?? ((address) => void load(currentUrl(address)));
  reloadAfterCrash(contents, (current) => reload(current || url));
  // A page that is signed in by other means may have lost that, and gets it anew at each reload.
  const isOutdated = (address: string) =>
    options.reload !== undefined || currentUrl(address) !== address;
  const reloadPage = makeReloadable(contents, reload, isOutdated);
  record.reload = reloadPage;
  reloadIfScriptIsLost(contents, () => reloadPage(false));
  registerKeybindings(window, {
    createNewWindow: options.onNewWindow ?? (() => openSibling(url)),
    reload: reloadPage,
  });
  keepHubZoom(contents);
  zoomByWheel(window);
  if (showsLater) showAfterLoad(window, contents);

  if (url) void load(url);
  return window;
}

/** Brings a local Hub window to the front, or opens one if the language server can serve it. */
export function showOrCreateWindow(): void {
  if (restartsInstead()) return;
  const port = getActiveLsPort();
  const [window] = getLocalHubPageWindows();
  if (window) bringToFront(window);
  else if (DEV_URL) createWindow(DEV_URL);
  else if (port > 0) createWindow(`${WINDOW_ORIGIN}:${port}/`);
}

/** Opens a further window beside one that shows `url`, unless its server is gone. */
function openSibling(url: string): void {
  const needsServer = !DEV_URL && url.startsWith(`${WINDOW_ORIGIN}:`);
  if (needsServer && getActiveLsPort() <= 0) return;
  createWindow(resolveCurrentHubUrl(url), { rillow: true });
}

function initialState({ initialState: state, rillow }: HubWindowOptions): WindowState {
  const reference =
    rillow && !state ? (getFocusedHubWindow() ?? getHubWindows().at(-1)) : undefined;
  return resolveInitialWindowState({ state, rillowFromWindow: reference });
}

/** A hidden title bar keeps the frame, and with it the system's snapping and edge resizing. */
function frameSettings(
  { x, y, width, height, isFullScreen }: WindowState,
  hasCustomControls: boolean,
  theme: { background: string; foreground: string },
): BaseWindowConstructorOptions {
  const hasOverlay = process.platform !== 'darwin' && !hasCustomControls;
  return {
    ...(x !== undefined && y !== undefined && { x, y }),
    width,
    height,
    minWidth: MIN_WINDOW_WIDTH,
    minHeight: MIN_WINDOW_HEIGHT,
    ...(isFullScreen && { fullscreen: true }),
    icon: join(app.getAppPath(), 'icon.png'),
    titleBarStyle: 'hidden',
    trafficLightPosition: { x: 12, y: 12 },
    ...(hasOverlay && {
      titleBarOverlay: {
        color: theme.background,
        symbolColor: theme.foreground,
        height: DEFAULT_TITLE_BAR_OVERLAY_HEIGHT,
      },
    }),
  };
}

function pageSettings(options: HubWindowOptions, hasCustomControls: boolean): WebPreferences {
  const { partition, additionalArguments = [], builtInBrowser = true } = options;
  const pageArguments = [
    ...additionalArguments,
    ...(hasCustomControls ? [CUSTOM_WINDOW_CONTROLS_ARG] : []),
  ];
  return {
    nodeIntegration: false,
    contextIsolation: true,
    preload: getPageScriptPath('hubBridge'),
    devTools: isDebugConsoleEnabled(),
    webviewTag: builtInBrowser,
    // Lets the user put an end to a page's message boxes.
    safeDialogs: true,
    // A host's page would lay them over questions about the host. It has others (bridge/messageBoxes.page.ts).
    disableDialogs: isRemotePage(additionalArguments),
    ...(partition !== undefined && { partition }),
    ...(pageArguments.length > 0 && { additionalArguments: pageArguments }),
  };
}

function plainWindow(settings: BaseWindowConstructorOptions, webPreferences: WebPreferences) {
  const window = new BrowserWindow({ ...settings, webPreferences });
  // Its title follows the rules of all Hub windows.
  window.on('page-title-updated', (event) => event.preventDefault());
  return window;
}

function wslBadge(): string {
  const distro = getActiveWslDistro();
  return distro && ` (WSL: ${distro})`;
}

function shorten(title: string): string {
  // By characters, so that no emoji is cut in two. A page may not turn round what follows its title.
  const characters = [...replaceMisleading(title, '')];
  if (characters.length <= MAX_TITLE_LENGTH) return characters.join('');
  return `${characters.slice(0, MAX_TITLE_LENGTH).join('')}...`;
}

function logLoadFailures(contents: WebContents): void {
  contents.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ERR_ABORTED) return;
    const address = redactUrlTokens(url);
    console.error(`[HubWindow] Main-frame load failed (${code} ${description}): ${address}`);
  });
}

/** Shows the window once, without the focus: a user who hides it later is not overruled. */
function showAfterLoad(window: HubWindow, contents: WebContents): void {
  const show = () => {
    clearTimeout(timer);
    contents.off('did-finish-load', show);
    if (!window.isDestroyed() && !window.isVisible()) window.showInactive();
  };
  const timer = setTimeout(show, INACTIVE_SHOW_FALLBACK_MS).unref();
  contents.once('did-finish-load', show);
}

/** The pages of a window's views outlive it: they are ours to close. */
function closeViews(window: HubWindow, record: HubWindowRecord): void {
  announceFocusChange();
  forgetWindowPages(window);
  for (const view of [record.curtainView, record.hubView]) {
    // A view whose page is gone has none.
    if (view?.webContents?.isDestroyed() === false) view.webContents.close();
  }
  for (const view of ['hubView', 'clipView', 'catcherView', 'curtainView', 'curtain'] as const) {
    delete record[view];
  }
}
