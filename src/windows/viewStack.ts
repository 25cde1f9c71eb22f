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
 * Stacks the views of a local window, the lowest first. Two layers: a curtain hides parked tabs, and
 * the Hub view lies above it. Three layers: a plain view holds all tabs, the Hub view lies above it,
 * and a see-through page on top catches the input meant for a tab.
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
  // The window answers for its page as one with a page of its own does.
  Object.defineProperty(window, 'webContents', { value: hubView.webContents });

  const { contentView } = window;
  contentView.addChildView(lowest);
  contentView.addChildView(hubView);
  if (hasThreeLayers) attachCatcher(window, createCatcherView());
  const filling = hasThreeLayers ? [hubView] : [lowest, hubView];
  const fill = () => fillWindow(window, filling);
  window.on('resize', fill);
  // On Linux a resize that also moves the window comes before the content area has its final size.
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
    // Repainted after a crash, it must leave the focus where it is.
    webPreferences: { sandbox: true, javascript: false, focusOnNavigation: false },
  });
  const { webContents } = curtainView;
  curtainView.setBackgroundColor(color);
  record.curtainView = curtainView;
  record.curtain = { queue: loadCurtain(webContents, color) };
  webContents.on('render-process-gone', () => {
    if (window.isDestroyed() || webContents.isDestroyed()) return;
    // Not behind what was under way: a page that is gone may never answer.
    record.curtain = { queue: loadCurtain(webContents, record.curtainColor ?? color) };
  });
  return curtainView;
}

const loadCurtain = (contents: WebContents, color: string) =>
  contents.loadURL(buildHubCurtainDataUrl(color)).catch(() => {});

/** Its page must react at once and never take the focus from the Hub page. */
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
  // A minimized window can report no size at all.
  if (width === 0 || height === 0) return;
  for (const view of views) view.setBounds({ x: 0, y: 0, width, height });
}
