import type { WebContents } from 'electron';
import { hasLiveFrames } from '../guest/liveFrames.ts';
import { getActiveLsPort } from '../languageServer/endpoint.ts';
import { WINDOW_ORIGIN } from '../util/product.ts';
import { DEV_URL } from '../util/runMode.ts';
import type { SenderEvent } from '../windows/ipc/channelHandlers.ts';
import { isMainFrame } from '../windows/ipc/senders.ts';
import { getHubWebContents, getLocalHubPageWindows } from '../windows/registry.ts';

/** Whether this is the Hub page of a local window. */
export const isHubPage = (contents: WebContents): boolean =>
  !contents.isDestroyed() &&
  getLocalHubPageWindows().some((window) => getHubWebContents(window) === contents);

/** Whether this is the Hub page of a local window, and shows the Hub now. */
export const showsHub = (contents: WebContents, devUrl = DEV_URL): boolean =>
  isHubPage(contents) &&
  hasLiveFrames(contents) &&
  isHubUiUrl(contents.mainFrame.url, getActiveLsPort(), devUrl);

/** Whether a message comes from the Hub itself, not from a frame in it or from another page in its window. */
export const isFromHub = (event: SenderEvent): boolean =>
  isMainFrame(event) && event.sender.getType() === 'window' && showsHub(event.sender);

/** Whether the address belongs to the language server's web interface, or to its development server. */
export function isHubUiUrl(url: string, lsPort: number, devUrl?: string): boolean {
  const origin = URL.parse(url)?.origin;
  // The origin of `data:` and `file:` addresses, among others.
  if (!origin || origin === 'null') return false;
  if (devUrl && URL.parse(devUrl)?.origin === origin) return true;
  return lsPort > 0 && origin === `${WINDOW_ORIGIN}:${lsPort}`;
}
