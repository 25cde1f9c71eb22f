/** Decides about every download of a session: whose it is, whether it may go on, and where it is saved. */
import type { Session, WebContents } from 'electron';
import { atMostIn } from '../../util/rateLimits.ts';
import { isGuestAgentControlled } from '../agentControl.ts';
import { configuredWebviewOf, getConfiguredWebview } from '../configuredGuests.ts';
import { GuestParts } from '../guestParts.ts';
import {
  prepareChildPopupDownloadCleanup,
  resolveOpenerWebContents,
} from '../popups/popupDownloads.ts';
import { askForApproval } from './agentApproval.ts';
import { getAgentControlReleasedAtMs, getArmedGuestDownloadDirectory } from './agentMarks.ts';
import { collectItemCandidateUrls } from './downloadUrls.ts';
import { isBlockedAgentDownloadFormat } from './formats.ts';
import { isFormResponse, watchFormResponses } from './formResponses.ts';
import { PDF, refetchInlinePdfs } from './inlinePdf.ts';
import {
  type ArrivedDownload,
  keepRefetchesOnTheirSites,
  type Refetch,
  takeRefetch,
} from './refetches.ts';
import {
  type DownloadSaveTarget,
  isStillFree,
  resolveSynchronousDownloadTarget,
} from './savePaths.ts';
import {
  type BlockedReason,
  type DownloadOwner,
  TrackedWebviewDownload,
  upsertTrackedDownload,
} from './trackedDownloads.ts';

/** How long after the user's click a download of a guest that an agent has just released counts as the user's. */
const HUMAN_DOWNLOAD_AFTER_RELEASE_ACTIVATION_WINDOW_MS = 10_000;
const MAX_INLINE_PDF_DOWNLOAD_BYTES = 200 * 1024 * 1024;

/** Downloads that a page may begin without a click in each period: it could fill the disk. */
const MAX_UNCLICKED_DOWNLOADS = 50;
const UNCLICKED_PERIOD_MS = 10 * 60_000;
/** Downloads that a page may begin after a click: enough for all photos of an album. */
const MAX_DOWNLOADS_AFTER_CLICK = 1_000;
const allowances = new GuestParts(() => ({
  mayBeginUnclicked: atMostIn(UNCLICKED_PERIOD_MS, MAX_UNCLICKED_DOWNLOADS),
  clickedMs: 0,
  leftAfterClick: 0,
}));

const configuredDownloadSessions = new WeakSet<Session>();

export function ensureSessionDownloadListener(session: Session): void {
  if (configuredDownloadSessions.has(session)) return;
  configuredDownloadSessions.add(session);
  watchFormResponses(session);
  refetchInlinePdfs(session);
  keepRefetchesOnTheirSites(session);
  session.on('will-download', (event, item, page: WebContents | null | undefined) => {
    const urls = collectItemCandidateUrls(item);
    onDownload({ event, item, session, page: page ?? undefined, urls });
  });
}

/** Whether the guest is the agent's, or was until a moment ago. */
export function isAgentAssociatedGuest(guestId: number): boolean {
  const guest = getConfiguredWebview(guestId);
  if (
    isGuestAgentControlled(guestId) ||
    guest?.navigation.takeInFlightArmedDir({ peek: true }) !== undefined
  ) {
    return true;
  }
  const releasedMs = getAgentControlReleasedAtMs(guestId);
  if (releasedMs === undefined) return false;
  // What was clicked before may have been the agent's doing.
  const inputMs = guest?.guestUserActivation.lastInputMs() ?? 0;
  const isRecent = performance.now() - inputMs <= HUMAN_DOWNLOAD_AFTER_RELEASE_ACTIVATION_WINDOW_MS;
  return inputMs <= releasedMs || !isRecent;
}

function isFlood(guestId: number): boolean {
  const state = getConfiguredWebview(guestId);
  if (!state) return false;
  const clickedMs = state.guestUserActivation.lastInputMs();
  const allowance = allowances.of(state.guest);
  if (allowance.clickedMs !== clickedMs) {
    Object.assign(allowance, { clickedMs, leftAfterClick: MAX_DOWNLOADS_AFTER_CLICK });
  }
  return allowance.leftAfterClick-- <= 0 && !allowance.mayBeginUnclicked();
}

/** What becomes of a download, decided when it begins. */
type Fate =
  | { is: 'refused'; isAgentDownload: boolean; blockedReason?: BlockedReason }
  | { is: 'saved' | 'asked about'; isAgentDownload: boolean; place: DownloadSaveTarget };

/**
 * Handles a download that has just begun. When this returns the download must have a path or be cancelled:
 * otherwise Electron opens a dialog of its own.
 */
function onDownload(arrived: ArrivedDownload): void {
  const { item, page } = arrived;
  const refetch = takeRefetch(arrived);
  if (refetch?.purpose.is === 'approved') {
    return receiveApproved(arrived, refetch, refetch.purpose.download);
  }
  const opener = page && resolveOpenerWebContents(page);
  const pdf = pdfOf(refetch);
  // A popup's download counts for the guest that opened the popup.
  const guest = opener ?? page ?? pdf?.owner;
  const fate = judge(arrived, opener, refetch);
  const place = fate.is === 'refused' ? undefined : fate.place;
  const owner: DownloadOwner = {
    host: guest && configuredWebviewOf(guest)?.getHost(),
    webContentsId: guest?.id ?? 0,
    ...(opener && { openerWebContentsId: opener.id }),
    isAgentDownload: fate.isAgentDownload,
  };
  const closePopup = page && prepareChildPopupDownloadCleanup(page);
  const download = new TrackedWebviewDownload(owner, item, place?.savePath ?? '', () => {
    place?.release();
    pdf?.onEnd();
    closePopup?.();
  });
  if (fate.is === 'refused') {
    refuse(arrived);
    download.end('cancelled', fate.blockedReason);
    return;
  }
  upsertTrackedDownload(download);
  if (fate.is === 'saved') return download.save(item, pdf && MAX_INLINE_PDF_DOWNLOAD_BYTES);
  if (isFormResponse(arrived.session, item.getURL())) download.end('interrupted');
  // There is a guest, since only guests have an agent's folder.
  else askForApproval(download, guest as WebContents, arrived);
  // Not only paused, since a paused download may still finish. Its file is downloaded again once approved.
  refuse(arrived);
}

/** Decides about every download but the second one of an approved file. */
function judge(
  { item, page, urls }: ArrivedDownload,
  opener: WebContents | undefined,
  refetch: Refetch | undefined,
): Fate {
  const pdf = pdfOf(refetch);
  const pageIds = [page, opener].flatMap((each) => each?.id ?? []);
  const armedDir =
    pageIds.map(getArmedGuestDownloadDirectory).find((folder) => folder !== undefined) ??
    pdf?.folder;
  const isArmed = armedDir !== undefined;
  const isAgentDownload = isArmed || refetch !== undefined || pageIds.some(isAgentAssociatedGuest);
  const refused: Fate = { is: 'refused', isAgentDownload };
  // An agent without a folder gets no file, least of all in the user's folder.
  if (!isArmed && (isAgentDownload || pageIds.some(isFlood))) return refused;
  // The file may no longer be wanted, and the PDF's address may serve something else by now.
  const isStillPdf =
    pdf && item.getMimeType().toLowerCase() === PDF && !refetch?.isFromOtherSite(urls);
  if (refetch && !isStillPdf) return refused;

  const filename = item.getFilename();
  const givenPath = item.getSavePath();
  const isBlocked = (path: string) =>
    isArmed &&
    (isBlockedAgentDownloadFormat(filename, item.getMimeType()) ||
      isBlockedAgentDownloadFormat(path));
  if (isBlocked(givenPath)) return { ...refused, blockedReason: 'blocked_format' };
  const place = givenPath
    ? { savePath: givenPath, release() {} }
    : resolveSynchronousDownloadTarget(armedDir, filename);
  if (!place) return refused;
  if (isBlocked(place.savePath)) {
    place.release();
    return { ...refused, blockedReason: 'blocked_format' };
  }
  const isUnasked = !isArmed || pdf?.needsApproval === false;
  return { is: isUnasked ? 'saved' : 'asked about', isAgentDownload, place };
}

/** The shown PDF that is downloaded again, while the guest lives whose folder it is for. */
function pdfOf(refetch: Refetch | undefined) {
  const purpose = refetch?.purpose;
  return purpose?.is === 'shown PDF' && !purpose.owner.isDestroyed() ? purpose : undefined;
}

/** Saves the second download of an approved file to the path of the first, if it is still what the user approved. */
function receiveApproved(
  arrived: ArrivedDownload,
  refetch: Refetch,
  download: TrackedWebviewDownload,
): void {
  const { item, urls } = arrived;
  const isBlocked = isBlockedAgentDownloadFormat(item.getFilename(), item.getMimeType());
  // Meanwhile the agent may have put a file or a link in the way.
  if (isBlocked || refetch.isFromOtherSite(urls) || !isStillFree(download.savePath)) {
    refuse(arrived);
    download.end('cancelled', isBlocked ? 'blocked_format' : undefined);
    return;
  }
  download.save(item);
  download.enter({ is: 'progressing' });
}

/** Cancels the download before any of it reaches the disk. */
function refuse({ event, item }: ArrivedDownload): void {
  event.preventDefault();
  item.cancel();
}
