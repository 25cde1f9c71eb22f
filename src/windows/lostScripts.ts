import type { Session, WebContents } from 'electron';
import { atMostIn } from '../util/rateLimits.ts';
import { isSameOrigin } from './externalLinks.ts';

/** Errors of requests that a change of network or a restart of the server has broken off. */
const BROKEN_OFF = /ERR_(NETWORK_CHANGED|CONNECTION_(RESET|CLOSED)|EMPTY_RESPONSE)/;
/** Reloads for lost scripts that a page gets in a minute. */
const MAX_RELOADS_A_MINUTE = 3;

/** Hub pages whose current document lacks a script. */
const incomplete = new WeakSet<WebContents>();
/** Browsing sessions whose requests are watched. */
const followed = new WeakSet<Session>();

/** Reloads a Hub page that has loaded without one of its scripts, since Chromium doesn't request it again. */
export function reloadIfScriptIsLost(page: WebContents, reload: () => void): void {
  followRequests(page.session);
  const mayReload = atMostIn(60_000, MAX_RELOADS_A_MINUTE);
  page.on('did-navigate', () => incomplete.delete(page));
  page.on('did-finish-load', () => {
    if (incomplete.delete(page) && mayReload()) reload();
  });
}

function followRequests(session: Session): void {
  if (followed.has(session)) return;
  followed.add(session);
  const scripts = { urls: ['<all_urls>'], types: ['script' as const] };
  session.webRequest.onErrorOccurred(scripts, ({ url, error, webContents, frame }) => {
    if (!BROKEN_OFF.test(error)) return;
    // Scripts of embedded frames and of other servers are no reason to reload the Hub page.
    if (frame?.parent !== null || !isSameOrigin(url, frame.url)) return;
    if (webContents?.isLoadingMainFrame()) incomplete.add(webContents);
  });
}
