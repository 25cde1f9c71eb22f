/** An agent's download reaches the disk only after the user has agreed to it in the Hub page. */
import type { WebContents } from 'electron';
import { onDocumentGone } from '../documentEnd.ts';
import { GuestParts } from '../guestParts.ts';
import { type ArrivedDownload, type KnownFile, Refetch } from './refetches.ts';
import type { TrackedWebviewDownload } from './trackedDownloads.ts';

const AGENT_DOWNLOAD_APPROVAL_TIMEOUT_MS = 10 * 60_000;
/** How long after its approval the second download of a file may take to begin. */
const APPROVED_REDOWNLOAD_TOKEN_TTL_MS = 30_000;
const MAX_PENDING_APPROVALS_PER_GUEST = 8;

const pendingApprovals = new GuestParts(() => ({ count: 0 }));

/** Has the Hub page ask the user about a download. Once approved, its file is downloaded again. */
export function askForApproval(
  download: TrackedWebviewDownload,
  guest: WebContents,
  { item, urls }: ArrivedDownload,
): void {
  const { host } = download;
  const pending = pendingApprovals.of(guest);
  const giveUp = () => void download.end('cancelled');
  if (!host || pending.count >= MAX_PENDING_APPROVALS_PER_GUEST) return giveUp();

  const url = item.getURL();
  const referrer = referrerFor(guest.getURL(), url);
  const file = { guest, url, knownUrls: urls, filename: item.getFilename(), referrer };
  const timer = setTimeout(giveUp, AGENT_DOWNLOAD_APPROVAL_TIMEOUT_MS).unref();
  // The Hub page's next document knows nothing of the question.
  const unwatchHost = onDocumentGone(host, giveUp);
  guest.once('destroyed', giveUp);
  pending.count++;
  download.enter({
    is: 'awaiting_approval',
    answer(approve) {
      // The `destroyed` event of a guest comes a little after its end.
      const canFetch = approve && !guest.isDestroyed();
      if (canFetch) fetchApproved(download, file);
      else giveUp();
      return canFetch || !approve;
    },
    leave() {
      pending.count--;
      clearTimeout(timer);
      unwatchHost();
      guest.off('destroyed', giveUp);
    },
  });
}

function fetchApproved(download: TrackedWebviewDownload, file: KnownFile): void {
  const refetch = new Refetch(file, { is: 'approved', download });
  const fail = () => download.end('interrupted');
  const timer = setTimeout(fail, APPROVED_REDOWNLOAD_TOKEN_TTL_MS).unref();
  download.enter({
    is: 'refetching',
    leave(next) {
      clearTimeout(timer);
      refetch.giveUp(next === 'cancelled');
    },
  });
  refetch.begin().catch(fail);
}

/** The referrer that the engine sent with the first download: to other sites only the page's origin. */
function referrerFor(pageUrl: string, url: string): string | undefined {
  const page = URL.parse(pageUrl);
  if (!page || !/^https?:$/.test(page.protocol)) return undefined;
  const target = URL.parse(url);
  if (page.origin === target?.origin) return page.origin + page.pathname + page.search;
  const isDowngrade = page.protocol === 'https:' && target?.protocol === 'http:';
  return isDowngrade ? undefined : `${page.origin}/`;
}
