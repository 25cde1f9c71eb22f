import type { WebContents } from 'electron';
import { getActiveLsBaseUrl } from '../languageServer/endpoint.ts';
import { DEV_URL } from '../util/runMode.ts';
import { isSameOrigin, openExternalSafely } from './externalLinks.ts';
import { type HubWindow, hubWindowRecord } from './registry.ts';

/** Which addresses stay in a window, and where the others go. */
export interface NavigationPolicy {
  allowsNavigation(url: string, contents: WebContents): boolean;
  openOutside(url: string, contents: WebContents): void;
}

const defaultPolicy: NavigationPolicy = {
  allowsNavigation: (url, contents) => isSameOrigin(url, contents.getURL()),
  openOutside: (url) => void openExternalSafely(url, 'unconfirmed'),
};

/** Frames in the page may open windows without a click, each a tab of the user's browser. */
const MAX_OPENED = 10;
const OPENED_PERIOD_MS = 10_000;

/** Keeps a Hub page on its own server: all else opens outside, and never in a second window. */
export function guardNavigation(
  window: HubWindow,
  contents: WebContents,
  policy: NavigationPolicy = defaultPolicy,
): void {
  let opened: number[] = [];
  const openOutside = (url: string) => {
    const now = performance.now();
    opened = opened.filter((time) => now - time < OPENED_PERIOD_MS);
    if (opened.push(now) > MAX_OPENED) return;
    try {
      policy.openOutside(url, contents);
    } catch (error) {
      console.error('openOutside failed:', error);
    }
  };
  const allows = (url: string) => {
    try {
      if (policy.allowsNavigation(url, contents)) return true;
    } catch (error) {
      // Without the address, which can carry tokens.
      console.error('allowsNavigation failed:', error);
    }
    return policy === defaultPolicy && belongsToServer(window, contents, url);
  };
  const guard = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
    // Redirects of frames inside the page are reported as well.
    if (!event.isMainFrame || allows(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  };
  contents.on('will-navigate', guard);
  contents.on('will-redirect', guard);
  contents.setWindowOpenHandler(({ url }) => {
    openOutside(url);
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
