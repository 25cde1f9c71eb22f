import { type BaseWindow, type WebContents, WebContentsView } from 'electron';
import { pageAddress } from '../util/html.ts';
import { ERR_ABORTED } from '../util/netErrors.ts';
import { getHubWebContents } from './registry.ts';

const MARK = `<svg viewBox="0 0 64 64" width="64" height="64" fill="none" stroke="currentColor"
  stroke-width="7" stroke-linecap="round"><circle cx="30" cy="30" r="22"/><path d="M38 38l16 16"/></svg>`;

/** Covers a new window with a loading animation until its Hub page has loaded. */
export function attachLoadingOverlay(
  window: BaseWindow,
  foreground: string,
  background: string,
): void {
  // Leaves the focus to the Hub page below.
  const overlay = new WebContentsView({ webPreferences: { focusOnNavigation: false } });
  // Without this the overlay would be white until its own page has loaded.
  overlay.setBackgroundColor(background);
  const { webContents } = overlay;
  const { contentView } = window;
  webContents.loadURL(overlayUrl(foreground, background)).catch(() => {});
  contentView.addChildView(overlay);

  const fill = () => overlay.setBounds({ ...contentView.getBounds(), x: 0, y: 0 });
  contentView.on('bounds-changed', fill);
  fill();

  whenLoaded(getHubWebContents(window), () => {
    if (window.isDestroyed()) return;
    contentView.off('bounds-changed', fill);
    contentView.removeChildView(overlay);
    webContents.close();
  });
  window.once('closed', () => {
    if (!webContents.isDestroyed()) webContents.close();
  });
}

/**
 * Calls `action` after the first successful load. A failed one also emits "did-finish-load", for Chromium's error page,
 * and `navigate` may load a blank page between two documents.
 */
function whenLoaded(contents: WebContents | undefined, action: () => void): void {
  let hasFailed = false;
  contents?.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) hasFailed = false;
  });
  contents?.on('did-fail-load', (_event, code, _description, _url, isMainFrame) => {
    // An aborted load shows no error page.
    if (isMainFrame && code !== ERR_ABORTED) hasFailed = true;
  });
  contents?.on('did-finish-load', function finished() {
    if (hasFailed || contents.getURL() === 'about:blank') return;
    contents.off('did-finish-load', finished);
    action();
  });
}

function overlayUrl(foreground: string, background: string): string {
  return pageAddress(`<!doctype html><style>
    html, body { height: 100%; margin: 0; overflow: hidden }
    body {
      display: flex; flex-direction: column; align-items: center; justify-content: center;
      color: ${foreground}; background: ${background}; font-family: system-ui;
      user-select: none; -webkit-app-region: drag;
    }
    svg { animation: pulse 2.2s ease-in-out infinite }
    @keyframes pulse { 0%, 100% { opacity: 0.25 } 50% { opacity: 0.5 } }
  </style>${MARK}`);
}
