import type { WebContents } from 'electron';
import { getActiveLsBaseUrl } from '../languageServer/endpoint.ts';
import { DEV_URL } from '../util/runMode.ts';
import { isSameOrigin, openExternalSafely } from './externalLinks.ts';
import { interruptionLimits } from './interruptions.ts';
import { type HubWindow, hubWindowRecord } from './registry.ts';

/** Which addresses stay in a window, and where the others go. */
export interface NavigationPolicy {
  allowsNavigation(url: string, contents: WebContents): boolean;
  /** Called as often as the page likes. */
  openOutside(url: string, contents: WebContents): void;
  /** Opens links to pages of its own that are to get a window; without it they open outside too. */
  openWindow?(url: string, contents: WebContents): void;
}

/** Keeps a page of the local server there. Only Hub windows sign its further pages in. */
export function localNavigation(
  window: HubWindow,
  openWindow: (url: string) => void,
): NavigationPolicy {
  // Frames in the page may open windows, each a tab of the user's browser.
  const mayOpen = interruptionLimits();
  return {
    allowsNavigation: (url, contents) =>
      isSameOrigin(url, contents.getURL()) || belongsToServer(window, contents, url),
    openOutside: (url, contents) =>
      void (mayOpen(contents) && openExternalSafely(url, 'unconfirmed')),
    openWindow: (url, contents) => void (mayOpen(contents) && openWindow(url)),
  };
}

/** Frames inside a Hub page show these. Electron starts a program of this machine for any other scheme. */
const SHOWN_IN_FRAMES = /^(https?|about|blob|data|plugin|chrome-extension):/i;

/** Keeps a Hub page where its policy lets it. */
export function guardNavigation(contents: WebContents, policy: NavigationPolicy): void {
  const openOutside = (url: string, open = policy.openOutside) => {
    try {
      open(url, contents);
    } catch (error) {
      console.error('openOutside failed:', error);
    }
  };
  const allows = (url: string) => {
    try {
      return policy.allowsNavigation(url, contents);
    } catch (error) {
      // Without the address, which can carry tokens.
      console.error('allowsNavigation failed:', error);
      return false;
    }
  };
  const guard = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
    if (event.isMainFrame ? allows(event.url) : SHOWN_IN_FRAMES.test(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  };
  contents.on('will-frame-navigate', guard);
  contents.on('will-redirect', guard);
  contents.setWindowOpenHandler(({ url, referrer }) => {
    // Frames of others have no say in what a Hub window shows.
    const isOwn = isSameOrigin(referrer.url, contents.getURL()) && allows(url);
    openOutside(url, isOwn ? policy.openWindow : undefined);
    return { action: 'deny' };
  });
}

/** The server may have moved to another port, and a first load may be redirected. */
function belongsToServer(window: HubWindow, contents: WebContents, url: string): boolean {
  const base = getActiveLsBaseUrl();
  if (!DEV_URL && base && isSameOrigin(url, base)) return true;
  const expected = hubWindowRecord(window)?.address;
  return contents.getURL() === '' && expected !== undefined && isSameOrigin(url, expected);
}
