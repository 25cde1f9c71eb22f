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

/** Characters of a page's title in its window's title. Longer ones would widen the Window menu. */
const MAX_TITLE_LENGTH = 25;
/** Time after which a window that opens without the focus shows, even if its page hasn't loaded. */
const INACTIVE_SHOW_FALLBACK_MS = 5000;

export interface HubWindowOptions {
  /** Places the window a little below and right of an open one, unless `initialState` is given. */
  rillow?: boolean;
  initialState?: WindowState;
  /** Shows the window at once, but without the focus. */
  inactive?: boolean;
  /** Whether the window's geometry is saved for the next window. */
  persistBounds?: boolean;
  partition?: string;
  /** Text after the page's title. By default it names the WSL distribution, if there is one. */
  titleSuffix?: string;
  additionalArguments?: string[];
  /** Whether the window can show tabs of the built-in browser. Without them it has only one page. */
  builtInBrowser?: boolean;
  navigationPolicy?: NavigationPolicy;
  onNewWindow?: () => void;
  /** Replaces the default way to load the page's last address again, after a crash for instance. */
  reload?: (url: string) => void;
}

/** Opens a Hub window and begins to load the address. If that is empty, the caller loads one later. */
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
  // The window may have got the focus before these listeners were added.
  if (window.isFocused()) focused();
  forwardMaximizedState(window, () => getHubWebContents(window));
  contents.on('page-title-updated', (_event, title) => {
    if (!window.isDestroyed()) window.setTitle(shorten(title) + titleSuffix);
  });
  window.once('closed', () => closeViews(window, record));
  guardNavigation(contents, navigationPolicy ?? localNavigation(window, openSibling));
  // Ignores the page's "beforeunload": it could keep a window from closing, or from leaving a server that is gone.
  contents.on('will-prevent-unload', (event) => event.preventDefault());
  limitDownloads(contents);
  logLoadFailures(contents);
  attachLoadingOverlay(window, theme.foreground, theme.background);
  // One-time tokens are for pages of the local language server only.
  const skipBootstrapMint = partition !== undefined || navigationPolicy !== undefined;
  const load = (address: string) => loadHubWindowUrl(window, address, { skipBootstrapMint });
  const currentUrl = (address: string) => {
    // `navigate` loads a blank page between two documents with the same address.
    const wanted = address === 'about:blank' ? (record.address ?? url) : address;
    // The language server's port may have changed since the page was loaded.
    return skipBootstrapMint ? wanted : resolveCurrentHubUrl(wanted);
  };
  const reload = options.reload ?? ((address) => void load(currentUrl(address)));
  reloadAfterCrash(contents, (current) => reload(current || url));
  // `options.reload` also signs the page in again, which it may need at any reload.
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

/** Hides the title bar, but keeps the system's frame, with its resizing and snapping. */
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
    // Offers the user to block further message boxes of the page.
    safeDialogs: true,
    // With these, an SSH host's page could cover questions about the host. `bridge/messageBoxes.page.ts` replaces them.
    disableDialogs: isRemotePage(additionalArguments),
    // Plug-ins' pages are frames, and need the replacements too.
    nodeIntegrationInSubFrames: isRemotePage(additionalArguments),
    ...(partition !== undefined && { partition }),
    ...(pageArguments.length > 0 && { additionalArguments: pageArguments }),
  };
}

function plainWindow(settings: BaseWindowConstructorOptions, webPreferences: WebPreferences) {
  const window = new BrowserWindow({ ...settings, webPreferences });
  // `createWindow` sets the title itself.
  window.on('page-title-updated', (event) => event.preventDefault());
  return window;
}

function wslBadge(): string {
  const distro = getActiveWslDistro();
  return distro && ` (WSL: ${distro})`;
}

function shorten(title: string): string {
  // Split into characters, so that no emoji is cut in half. Some invisible ones would reverse the text after the title.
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

/** Shows the window without the focus once its page has loaded, or after a timeout. */
function showAfterLoad(window: HubWindow, contents: WebContents): void {
  const show = () => {
    clearTimeout(timer);
    contents.off('did-finish-load', show);
    if (!window.isDestroyed() && !window.isVisible()) window.showInactive();
  };
  const timer = setTimeout(show, INACTIVE_SHOW_FALLBACK_MS).unref();
  contents.once('did-finish-load', show);
}

/** Closes the pages of the window's views, which Electron keeps when the window closes. */
function closeViews(window: HubWindow, record: HubWindowRecord): void {
  announceFocusChange();
  forgetWindowPages(window);
  for (const view of [record.curtainView, record.hubView]) {
    // A view has no `webContents` any more once its page is destroyed.
    if (view?.webContents?.isDestroyed() === false) view.webContents.close();
  }
  for (const view of ['hubView', 'clipView', 'catcherView', 'curtainView', 'curtain'] as const) {
    delete record[view];
  }
}
