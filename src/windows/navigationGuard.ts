import type { WebContents } from 'electron';
import { getActiveLsBaseUrl } from '../languageServer/endpoint.ts';
import { atMostIn } from '../util/perSecond.ts';
import { DEV_URL } from '../util/runMode.ts';
import { isSameOrigin, openExternalSafely } from './externalLinks.ts';
import { type HubWindow, hubWindowRecord } from './registry.ts';

/** Which addresses stay in a window, and where the others go. */
export interface NavigationPolicy {
  allowsNavigation(url: string, contents: WebContents): boolean;
  openOutside(url: string, contents: WebContents): void;
}

/** Keeps a page of the local server there. */
export const localNavigation = (window: HubWindow): NavigationPolicy => ({
  allowsNavigation: (url, contents) =>
    isSameOrigin(url, contents.getURL()) || belongsToServer(window, contents, url),
  openOutside: (url) => void openExternalSafely(url, 'unconfirmed'),
});

/** Frames in the page may open windows without a click, each a tab of the user's browser. */
export const MAX_OPENED = 10;
export const OPENED_PERIOD_MS = 60_000;

/**
 * Keeps a Hub page where its policy lets it: all else opens outside. A link to a page of its own that is to
 * get a new window gets a Hub window, if there is `openWindow`: only those are signed in.
 */
export function guardNavigation(
  contents: WebContents,
  policy: NavigationPolicy,
  openWindow?: (url: string) => void,
): void {
  const mayOpen = atMostIn(OPENED_PERIOD_MS, MAX_OPENED);
  const openOutside = (url: string, open = policy.openOutside) => {
    if (!mayOpen()) return;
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
    // Redirects of frames inside the page are reported as well.
    if (!event.isMainFrame || allows(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  };
  contents.on('will-navigate', guard);
  contents.on('will-redirect', guard);
  contents.setWindowOpenHandler(({ url, referrer }) => {
    // Frames of others have no say in what a Hub window shows.
    const isOwn = isSameOrigin(referrer.url, contents.getURL()) && allows(url);
    openOutside(url, isOwn ? openWindow : undefined);
    return { action: 'deny' };
  });
}

/** The server may have moved to another port, and a first load may be redirected. */
function belongsToServer(window: HubWindow, contents: WebContents, url: string): boolean {
  const base = getActiveLsBaseUrl();
  if (!DEV_URL && base && isSameOrigin(url, base)) return true;
  const expected = hubWindowRecord(window)?.expectedOrigin;
  return contents.getURL() === '' && expected !== undefined && isSameOrigin(url, expected);
}
