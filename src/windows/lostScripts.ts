import type { Session, WebContents } from 'electron';
import { atMostIn } from '../util/rateLimits.ts';
import { isSameOrigin } from './externalLinks.ts';

/** How a change of network breaks off what is under way, also on this machine. */
const BROKEN_OFF = /ERR_(NETWORK_CHANGED|CONNECTION_(RESET|CLOSED)|EMPTY_RESPONSE)/;
const MAX_RELOADS_A_MINUTE = 3;

/** Loading Hub pages that lack one of their scripts. */
const incomplete = new WeakSet<WebContents>();
const followed = new WeakSet<Session>();

/** Reloads a Hub page that has loaded without one of its scripts: the engine doesn't ask for it again. */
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
    // Scripts of embedded frames and of other servers are no reason to reload the Hub page.
    if (frame?.parent !== null || !isSameOrigin(url, frame.url)) return;
    if (!BROKEN_OFF.test(error)) return;
    if (webContents?.isLoadingMainFrame()) incomplete.add(webContents);
  });
}
