import { join } from 'node:path';
import {
  app,
  BaseWindow,
  type BaseWindowConstructorOptions,
  BrowserWindow,
  type WebPreferences,
} from 'electron';
import { getActiveLsPort } from '../languageServer/endpoint.ts';
import { redactUrlTokens } from '../languageServer/redaction.ts';
import type { StorageManager } from '../store/storageManager.ts';
import { PRODUCT_DISPLAY_NAME, WINDOW_ORIGIN } from '../util/product.ts';
import { DEV_URL } from '../util/runMode.ts';
import { guardNavigation, type NavigationPolicy } from './navigationGuard.ts';
import { loadHubWindowUrl } from './pageLoading.ts';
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
import { getHubCurtainColor } from './surfaces.ts';
import { getThemeMode, THEME_COLORS } from './theme.ts';
import { buildViewStack } from './viewStack.ts';
import { MIN_WINDOW_HEIGHT, MIN_WINDOW_WIDTH, type WindowState } from './windowGeometry.ts';
import { resolveInitialWindowState, trackWindowState } from './windowState.ts';

/** Longer page titles would widen the Window menu, which lists them. */
const MAX_TITLE_LENGTH = 25;

export interface HubWindowOptions {
  /** Staggers the window from an open one, if it has no state of its own. */
  rillow?: boolean;
  initialState?: WindowState;
  /** Shows the window at once, but without the focus. */
  inactive?: boolean;
  persistBounds?: boolean;
  partition?: string;
  titleSuffix?: string;
  additionalArguments?: string[];
  /** Whether the window has a place for tabs: false gives a plain window with one page. */
  builtInBrowser?: boolean;
  navigationPolicy?: NavigationPolicy;
  onNewWindow?: () => void;
}

/** Opens a Hub window on the page of a language server. Returns while the page still loads. */
export function createWindow(
  url: string,
  _store?: StorageManager,
  options: HubWindowOptions = {},
): HubWindow {
  const { builtInBrowser = true, partition, navigationPolicy, titleSuffix = '' } = options;
  const state = initialState(options);
  const settings = windowSettings(state, options);
  const hubPage = pageSettings(options);
  const window = builtInBrowser ? new BaseWindow(settings) : plainWindow(settings, hubPage);
  const record = registerHubWindow(window);
  if (builtInBrowser) {
    record.curtainColor = getHubCurtainColor();
    buildViewStack(window, record, hubPage);
  }

  if (state.isFullScreen) window.setFullScreen(true);
  else if (state.isMaximized) window.maximize();
  if (options.inactive) window.showInactive();
  if (options.persistBounds ?? true) trackWindowState(window, state);

  const contents = getHubWebContents(window);
  if (!contents) throw new Error('The Hub page failed to initialise');
  registerWindowWebContents(window, contents);
  window.on('focus', () => {
    noteFocus(window);
    announceFocusChange();
  });
  window.on('blur', announceFocusChange);
  contents.on('page-title-updated', (_event, title) => {
    if (!window.isDestroyed()) window.setTitle(shorten(title) + titleSuffix);
  });
  window.once('closed', () => closeViews(window, record));
  guardNavigation(window, contents, navigationPolicy);
  contents.on('did-fail-load', (_event, code, description, failedUrl, isMainFrame) => {
    if (!isMainFrame || code === -3) return;
    const address = redactUrlTokens(failedUrl);
    console.error(`[HubWindow] Main-frame load failed (${code} ${description}): ${address}`);
  });

  const skipBootstrapMint = partition !== undefined || navigationPolicy !== undefined;
  void loadHubWindowUrl(window, url, { skipBootstrapMint });
  return window;
}

/** Brings a local Hub window to the front, or opens one if the language server can serve it. */
export function showOrCreateWindow(port = getActiveLsPort()): void {
  const [window] = getLocalHubPageWindows();
  if (window) {
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
  } else if (DEV_URL) createWindow(DEV_URL);
  else if (port > 0) createWindow(`${WINDOW_ORIGIN}:${port}/`);
}

function initialState({ initialState: state, rillow }: HubWindowOptions): WindowState {
  const reference =
    rillow && !state ? (getFocusedHubWindow() ?? getHubWindows().at(-1)) : undefined;
  return resolveInitialWindowState({ state, rillowFromWindow: reference });
}

function windowSettings(
  state: WindowState,
  { inactive, titleSuffix = '', builtInBrowser = true }: HubWindowOptions,
): BaseWindowConstructorOptions {
  const { x, y, width, height, isFullScreen } = state;
  return {
    ...(x !== undefined && y !== undefined && { x, y }),
    width,
    height,
    minWidth: MIN_WINDOW_WIDTH,
    minHeight: MIN_WINDOW_HEIGHT,
    ...(isFullScreen && { fullscreen: true }),
    show: !inactive,
    title: PRODUCT_DISPLAY_NAME + titleSuffix,
    icon: join(app.getAppPath(), 'icon.png'),
    titleBarStyle: 'hidden',
    trafficLightPosition: { x: 12, y: 12 },
    backgroundColor: builtInBrowser
      ? getHubCurtainColor()
      : THEME_COLORS[getThemeMode()].background,
  };
}

function plainWindow(settings: BaseWindowConstructorOptions, webPreferences: WebPreferences) {
  const window = new BrowserWindow({ ...settings, webPreferences });
  // Its title follows the rules of all Hub windows.
  window.on('page-title-updated', (event) => event.preventDefault());
  return window;
}

function pageSettings(options: HubWindowOptions): WebPreferences {
  const { partition, additionalArguments = [], builtInBrowser = true } = options;
  return {
    nodeIntegration: false,
    contextIsolation: true,
    devTools: !app.isPackaged,
    webviewTag: builtInBrowser,
    ...(partition !== undefined && { partition }),
    ...(additionalArguments.length > 0 && { additionalArguments }),
  };
}

const shorten = (title: string) =>
  title.length > MAX_TITLE_LENGTH ? `${title.slice(0, MAX_TITLE_LENGTH)}...` : title;

/** The pages of a window's views outlive it: they are ours to close. */
function closeViews(window: HubWindow, record: HubWindowRecord): void {
  announceFocusChange();
  forgetWindowPages(window);
  const { hubView, curtainView } = record;
  for (const view of [curtainView, hubView]) {
    if (view && !view.webContents.isDestroyed()) view.webContents.close();
  }
}
