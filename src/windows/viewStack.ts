import {
  type BaseWindow,
  type View,
  type WebContents,
  WebContentsView,
  type WebPreferences,
} from 'electron';
import { getHubWebContents, type HubWindowRecord } from './registry.ts';
import { buildHubCurtainDataUrl, getHubCurtainColor, queueOnCurtain } from './surfaces.ts';

/** Stacks the views of a local window, the lowest first, and keeps them as large as the window. */
export function buildViewStack(
  window: BaseWindow,
  record: HubWindowRecord,
  hubPage: WebPreferences,
): void {
  const color = record.curtainColor ?? getHubCurtainColor();
  const { contentView } = window;
  const curtainView = new WebContentsView({ webPreferences: { sandbox: true, javascript: false } });
  curtainView.setBackgroundColor(color);
  record.curtainView = curtainView;
  record.curtain = { queue: loadCurtain(curtainView.webContents, color) };
  repaintAfterCrash(window, record, curtainView.webContents, color);

  const hubView = new WebContentsView({ webPreferences: hubPage });
  hubView.setBackgroundColor(color);
  record.hubView = hubView;
  // The window answers for its page as one with a page of its own does.
  Object.defineProperty(window, 'webContents', { value: hubView.webContents });

  contentView.addChildView(curtainView);
  contentView.addChildView(hubView);
  const fill = () => fillWindow(window, [curtainView, hubView]);
  window.on('resize', fill);
  // On Linux a resize that also moves the window comes before the content area has its final size.
  contentView.on('bounds-changed', fill);
  fill();
}

function fillWindow(window: BaseWindow, views: View[]): void {
  if (window.isDestroyed() || getHubWebContents(window)?.isDestroyed()) return;
  const { width, height } = window.getContentBounds();
  // A minimized window can report no size at all.
  if (width === 0 || height === 0) return;
  for (const view of views) view.setBounds({ x: 0, y: 0, width, height });
}

const loadCurtain = (contents: WebContents, color: string) =>
  contents.loadURL(buildHubCurtainDataUrl(color)).catch(() => {});

function repaintAfterCrash(
  window: BaseWindow,
  record: HubWindowRecord,
  contents: WebContents,
  firstColor: string,
): void {
  contents.on('render-process-gone', () => {
    if (window.isDestroyed() || contents.isDestroyed() || !record.curtain) return;
    delete record.curtain.styleKey;
    queueOnCurtain(window, () => loadCurtain(contents, record.curtainColor ?? firstColor));
  });
}
