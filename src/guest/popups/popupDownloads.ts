/**
 * Many pages open a popup only to start a download. Such a popup closes when its downloads are over. If an agent's
 * page has opened it, it stays hidden until it shows a page.
 */
import type { BrowserWindow, WebContents } from 'electron';
import { ERR_ABORTED } from '../../util/netErrors.ts';
import { getArmedGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import { isBlankPopupUrl } from '../urls/webOrigins.ts';

/** How long an agent's popup stays hidden after it has loaded a page, in case a download begins. */
const AGENT_POPUP_REVEAL_GRACE_MS = 750;

interface ChildPopupDownloadRecord {
  childWindow: BrowserWindow;
  openerContents: WebContents;
  /** Whether the guest had an agent's download folder. The popup was then created hidden. */
  openedWhileAgentArmed: boolean;
  /** Whether it shows more than the blank page that every window begins with. */
  hasCommittedNavigation(): boolean;
  hasDownloaded: boolean;
  inFlightDownloadCount: number;
}

const childPopupRecordByWc = new WeakMap<WebContents, ChildPopupDownloadRecord>();

export function trackChildPopupDownloadLifecycle(
  childWindow: BrowserWindow,
  openerContents: WebContents,
  hasCommittedNavigation: () => boolean,
): void {
  const popup = childWindow.webContents;
  const record: ChildPopupDownloadRecord = {
    childWindow,
    openerContents,
    openedWhileAgentArmed: getArmedGuestDownloadDirectory(openerContents.id) !== undefined,
    hasCommittedNavigation,
    hasDownloaded: false,
    inFlightDownloadCount: 0,
  };
  childPopupRecordByWc.set(popup, record);
  if (!record.openedWhileAgentArmed) return;
  const revealLater = (_event: unknown, url: string) => {
    if (isBlankPopupUrl(url)) return;
    popup.off('did-navigate', revealLater);
    setTimeout(() => {
      if (!record.hasDownloaded && !childWindow.isDestroyed() && !popup.isCrashed()) {
        childWindow.showInactive();
      }
    }, AGENT_POPUP_REVEAL_GRACE_MS).unref();
  };
  popup.on('did-navigate', revealLater);
  popup.on('did-fail-load', (_event, errorCode, _description, _url, isMainFrame) => {
    // The hidden window would stay for ever. A load that became a download counts as aborted.
    const isForNothing = isMainFrame && errorCode !== ERR_ABORTED && !hasCommittedNavigation();
    if (isForNothing && !childWindow.isDestroyed()) childWindow.close();
  });
}

/**
 * Called when a page begins a download. Returns what to call when that is over, or undefined for a page that
 * doesn't close with its downloads.
 */
export function prepareChildPopupDownloadCleanup(page: WebContents): (() => void) | undefined {
  const record = childPopupRecordByWc.get(page);
  if (!record) return undefined;
  const { childWindow, openedWhileAgentArmed, hasCommittedNavigation } = record;
  const isOnlyForDownloads = () => openedWhileAgentArmed || !hasCommittedNavigation();
  if (!isOnlyForDownloads()) return undefined;
  record.hasDownloaded = true;
  record.inFlightDownloadCount++;
  if (!childWindow.isDestroyed()) childWindow.hide();
  return () => {
    record.inFlightDownloadCount--;
    if (record.inFlightDownloadCount > 0 || childWindow.isDestroyed()) return;
    if (isOnlyForDownloads()) childWindow.close();
    else childWindow.showInactive();
  };
}

/** The guest that opened the popup with this page, while that guest lives. The page's own `opener` may be cut off. */
export function resolveOpenerWebContents(page: WebContents): WebContents | undefined {
  const opener = childPopupRecordByWc.get(page)?.openerContents;
  return opener?.isDestroyed() ? undefined : opener;
}
