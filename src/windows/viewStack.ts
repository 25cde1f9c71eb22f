import {
  type BaseWindow,
  View,
  type WebContents,
  WebContentsView,
  type WebPreferences,
} from 'electron';
import { isFlagOn } from '../store/flags.ts';
import { getPageScriptPath } from '../util/paths.ts';
import { WCV_THREE_LAYER_STACK_FLAG } from '../util/product.ts';
import { WCV_THREE_LAYER_STACK_ARG } from './bridge/pageArguments.ts';
import { attachCatcher } from './catcher.ts';
import { mainStore } from './mainStore.ts';
import type { HubWindowRecord } from './registry.ts';
import { buildHubCurtainDataUrl, getHubCurtainColor, TRANSPARENT } from './surfaces.ts';

/**
 * Adds the views of a local window. With two layers, the Hub view lies above a curtain that hides parked tabs. With
 * three layers, it lies above a plain view with all tabs, and below a transparent page that gets the input for them.
 */
export function buildViewStack(
  window: BaseWindow,
  record: HubWindowRecord,
  hubPage: WebPreferences,
): void {
  const color = getHubCurtainColor();
  const hasThreeLayers = isFlagOn(mainStore().getItemsSync(), WCV_THREE_LAYER_STACK_FLAG);
  record.curtainColor = color;
  const lowest = hasThreeLayers ? addClipView(record, color) : addCurtain(window, record, color);
  const hubView = new WebContentsView({
    webPreferences: hasThreeLayers ? withArgument(hubPage, WCV_THREE_LAYER_STACK_ARG) : hubPage,
  });
  hubView.setBackgroundColor(color);
  record.hubView = hubView;
  // Gives the window the property that a `BrowserWindow` has for its page.
  Object.defineProperty(window, 'webContents', { value: hubView.webContents });

  const { contentView } = window;
  contentView.addChildView(lowest);
  contentView.addChildView(hubView);
  if (hasThreeLayers) attachCatcher(window, createCatcherView());
  const filling = hasThreeLayers ? [hubView] : [lowest, hubView];
  const fill = () => fillWindow(window, filling);
  window.on('resize', fill);
  // On Linux, "resize" may come before the content area has its final size.
  contentView.on('bounds-changed', fill);
  fill();
}

function addClipView(record: HubWindowRecord, color: string): View {
  const clipView = new View();
  clipView.setBackgroundColor(color);
  clipView.setBounds({ x: 0, y: 0, width: 1280, height: 800 });
  clipView.setVisible(false);
  record.clipView = clipView;
  return clipView;
}

function addCurtain(window: BaseWindow, record: HubWindowRecord, color: string): View {
  const curtainView = new WebContentsView({
    // The curtain must not take the focus when it is loaded again after a crash.
    webPreferences: { sandbox: true, javascript: false, focusOnNavigation: false },
  });
  const { webContents } = curtainView;
  curtainView.setBackgroundColor(color);
  record.curtainView = curtainView;
  record.curtain = { queue: loadCurtain(webContents, color) };
  webContents.on('render-process-gone', () => {
    if (window.isDestroyed() || webContents.isDestroyed()) return;
    // A new queue, since work on the crashed page may never end.
    record.curtain = { queue: loadCurtain(webContents, record.curtainColor ?? color) };
  });
  return curtainView;
}

const loadCurtain = (contents: WebContents, color: string) =>
  contents.loadURL(buildHubCurtainDataUrl(color)).catch(() => {});

/** Creates the view that gets the tabs' input. Its page is never throttled, and never takes the focus. */
function createCatcherView(): WebContentsView {
  const catcher = new WebContentsView({
    webPreferences: {
      preload: getPageScriptPath('catcherBridge'),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      backgroundThrottling: false,
      focusOnNavigation: false,
      transparent: true,
    },
  });
  catcher.setBackgroundColor(TRANSPARENT);
  catcher.setVisible(false);
  return catcher;
}

function withArgument(page: WebPreferences, argument: string): WebPreferences {
  return { ...page, additionalArguments: [...(page.additionalArguments ?? []), argument] };
}

function fillWindow(window: BaseWindow, views: View[]): void {
  if (window.isDestroyed()) return;
  const { width, height } = window.getContentBounds();
  // A minimised window can report a size of 0.
  if (width === 0 || height === 0) return;
  for (const view of views) view.setBounds({ x: 0, y: 0, width, height });
}
