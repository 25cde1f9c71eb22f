import type { WebContents } from 'electron';
import { getActiveLsBaseUrl } from '../languageServer/endpoint.ts';
import { DEV_URL } from '../util/runMode.ts';
import { isSameOrigin, openExternalSafely } from './externalLinks.ts';
import { interruptionLimitPerPage } from './interruptions.ts';
import { type HubWindow, hubWindowRecord } from './registry.ts';

/** Decides which addresses a Hub page may navigate to, and opens all others elsewhere. */
export interface NavigationPolicy {
  allowsNavigation(url: string, contents: WebContents): boolean;
  /** Opens an address outside the window. It must limit itself, as the page can cause calls without end. */
  openOutside(url: string, contents: WebContents): void;
  /** Opens a link to another Hub page in a new window. Without this function such links open outside too. */
  openWindow?(url: string, contents: WebContents): void;
}

/** The policy for pages of the local language server: they stay there, and only Hub windows open further ones. */
export function localNavigation(
  window: HubWindow,
  openWindow: (url: string) => void,
): NavigationPolicy {
  // Limited, since embedded frames too could open tabs in the user's browser without end.
  const mayOpen = interruptionLimitPerPage();
  return {
    allowsNavigation: (url, contents) =>
      isSameOrigin(url, contents.getURL()) || belongsToServer(window, contents, url),
    openOutside: (url, contents) =>
      void (mayOpen(contents) && openExternalSafely(url, 'unconfirmed')),
    openWindow: (url, contents) => void (mayOpen(contents) && openWindow(url)),
  };
}

/** Schemes that embedded frames may navigate to. For any other one Electron starts a program of this computer. */
const SHOWN_IN_FRAMES = /^(https?|about|blob|data|plugin|chrome-extension):/i;

/** Applies the policy to all navigations, redirects and new windows of a Hub page. */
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
      // The address isn't logged, as it can hold tokens.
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
    // Embedded frames of other origins may not open Hub windows.
    const isOwn = isSameOrigin(referrer.url, contents.getURL()) && allows(url);
    openOutside(url, isOwn ? policy.openWindow : undefined);
    return { action: 'deny' };
  });
}

/** Whether the address is on the language server, which may have moved to another port since the page was loaded. */
function belongsToServer(window: HubWindow, contents: WebContents, url: string): boolean {
  const base = getActiveLsBaseUrl();
  if (!DEV_URL && base && isSameOrigin(url, base)) return true;
  const expected = hubWindowRecord(window)?.address;
  return contents.getURL() === '' && expected !== undefined && isSameOrigin(url, expected);
}
