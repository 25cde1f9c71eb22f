/** Judges every download of a session: whose it is, whether it may go on, and where to. */
import type { DownloadItem, Event, Session, WebContents } from 'electron';
import { atMostIn } from '../../util/perSecond.ts';
import { isGuestAgentControlled } from '../agentControl.ts';
import { configuredWebviewOf, getConfiguredWebview } from '../configuredGuests.ts';
import { GuestParts } from '../guestParts.ts';
import { POPUP_USER_ACTIVATION_WINDOW_MS } from '../navigation/userActivation.ts';
import {
  prepareChildPopupDownloadCleanup,
  resolveOpenerWebContents,
} from '../popups/popupDownloads.ts';
import { askForApproval, takeApprovedRedownloadToken } from './agentApproval.ts';
import { getAgentControlReleasedAtMs, getArmedGuestDownloadDirectory } from './agentMarks.ts';
import { type ArrivedDownload, refuseDownload, takeDroppedDownload } from './awaitedDownloads.ts';
import { collectItemCandidateUrls } from './downloadUrls.ts';
import { followItem } from './followItem.ts';
import { isBlockedAgentDownloadFormat } from './formats.ts';
import {
  clearInlinePdfDedupeForItem,
  consumeInFlightInlinePdfArmedDir,
  type InFlightInlinePdfDownload,
  isStillPdf,
  refetchInlinePdfs,
} from './inlinePdf.ts';
import { type DownloadSaveTarget, resolveSynchronousDownloadTarget } from './savePaths.ts';
import {
  type DownloadOwner,
  type DownloadState,
  describeDownload,
  TrackedWebviewDownload,
  upsertTrackedDownload,
  type WebviewDownloadProgress,
} from './trackedDownloads.ts';

/** After the agent let a guest go, a click makes a download the user's own for this long. */
const HUMAN_DOWNLOAD_AFTER_RELEASE_ACTIVATION_WINDOW_MS = 10_000;
const MAX_INLINE_PDF_DOWNLOAD_BYTES = 200 * 1024 * 1024;

/** A page needs no click to download, and could fill the disk. Whoever wants all of an album still gets it. */
const MAX_UNCLICKED_DOWNLOADS = 50;
const UNCLICKED_PERIOD_MS = 10 * 60_000;
const mayComeUnclicked = new GuestParts(() =>
  atMostIn(UNCLICKED_PERIOD_MS, MAX_UNCLICKED_DOWNLOADS),
);

const configuredDownloadSessions = new WeakSet<Session>();

export function ensureSessionDownloadListener(session: Session): void {
  if (configuredDownloadSessions.has(session)) return;
  configuredDownloadSessions.add(session);
  refetchInlinePdfs(session);
  session.on('will-download', (event, item, page) => onDownload(session, event, item, page));
}

/** Whether the guest is the agent's, or was until a moment ago. */
export function isAgentAssociatedGuest(guestId: number): boolean {
  const guest = getConfiguredWebview(guestId);
  if (
    isGuestAgentControlled(guestId) ||
    guest?.isOpenerCurrentlyAgentControlled() ||
    guest?.navigation.takeInFlightArmedDir({ peek: true }) !== undefined
  ) {
    return true;
  }
  const releasedMs = getAgentControlReleasedAtMs(guestId);
  if (releasedMs === undefined) return false;
  // What was clicked before may have been the agent's doing.
  const inputMs = guest?.guestUserActivation.lastInputMs() ?? 0;
  const age = Date.now() - inputMs;
  const isUsers =
    inputMs > releasedMs && age >= 0 && age <= HUMAN_DOWNLOAD_AFTER_RELEASE_ACTIVATION_WINDOW_MS;
  return !isUsers;
}

function isFlood(guestId: number): boolean {
  const state = getConfiguredWebview(guestId);
  if (!state) return false;
  const { guest, guestUserActivation } = state;
  const isClicked =
    Date.now() - guestUserActivation.lastInputMs() < POPUP_USER_ACTIVATION_WINDOW_MS;
  return !isClicked && !mayComeUnclicked.of(guest)();
}

/** Must give the download a place or stop it before it returns, or the engine asks the user. */
function onDownload(
  session: Session,
  event: Event,
  item: DownloadItem,
  page: WebContents | null | undefined,
): void {
  const opener = page && resolveOpenerWebContents(page);
  const pageIds = [page, opener].flatMap((each) => each?.id ?? []);
  const urls = collectItemCandidateUrls(item);
  const arrived: ArrivedDownload = { event, item, session, pageIds, urls };
  const approved = takeApprovedRedownloadToken(arrived);
  if (approved) return approved.start(arrived);

  const pdf = consumeInFlightInlinePdfArmedDir(arrived);
  const closePopup = page && prepareChildPopupDownloadCleanup(page);
  const verdict = judge(arrived, pdf);
  const onEnd = () => {
    if ('release' in verdict) verdict.release();
    if (pdf) clearInlinePdfDedupeForItem(pdf);
    closePopup?.();
  };
  // What a popup downloads counts for the guest that opened it.
  const guest = opener ?? page ?? (pdf && getConfiguredWebview(pdf.armedOwnerWcId)?.guest);
  const owner: DownloadOwner = {
    host: guest && configuredWebviewOf(guest)?.getHost(),
    webContentsId: guest?.id ?? 0,
    ...(opener && { openerWebContentsId: opener.id }),
    isAgentDownload: verdict.isAgentDownload,
  };

  if (!('savePath' in verdict)) {
    const facts = describeDownload(item);
    refuseDownload(arrived);
    new TrackedWebviewDownload(owner, '').report('cancelled', facts, verdict.blockedReason);
    return onEnd();
  }
  const { savePath } = verdict;
  if (verdict.isAgentDownload && (!pdf || pdf.needsApproval)) {
    // Without a page there would be no place.
    return askForApproval({ arrived, owner, guest: guest as WebContents, savePath, onEnd });
  }
  item.setSavePath(savePath);
  follow(item, new TrackedWebviewDownload(owner, savePath), pdf !== undefined, onEnd);
}

interface Refusal {
  isAgentDownload: boolean;
  blockedReason?: WebviewDownloadProgress['blockedReason'];
}

/** The download's place, or why it gets none. */
function judge(
  arrived: ArrivedDownload,
  pdf: InFlightInlinePdfDownload | undefined,
): DownloadSaveTarget | Refusal {
  const { item, pageIds } = arrived;
  const armedDir =
    pageIds.map(getArmedGuestDownloadDirectory).find((folder) => folder !== undefined) ??
    pdf?.capturedArmedDir;
  const isArmed = armedDir !== undefined;
  // An agent without a folder gets nothing, least of all in the user's.
  const isDropped = takeDroppedDownload(arrived, isArmed);
  if (isDropped || (!isArmed && pageIds.some(isAgentAssociatedGuest))) {
    return { isAgentDownload: true };
  }
  // By now the address may lead to anything, and nobody may be there to be asked.
  const isNobodyThere = pdf?.needsApproval && !getConfiguredWebview(pdf.armedOwnerWcId);
  if (isNobodyThere || (pdf && !isStillPdf(pdf, arrived))) return { isAgentDownload: true };
  if (!isArmed && pageIds.some(isFlood)) return { isAgentDownload: false };

  const filename = item.getFilename();
  const blocked: Refusal = { isAgentDownload: true, blockedReason: 'blocked_format' };
  const isBlocked = (path: string) =>
    isBlockedAgentDownloadFormat(filename, item.getMimeType()) ||
    isBlockedAgentDownloadFormat(path);
  const givenPath = item.getSavePath();
  if (isArmed && isBlocked(givenPath)) return blocked;
  const target = givenPath
    ? { savePath: givenPath, isAgentDownload: isArmed, release() {} }
    : resolveSynchronousDownloadTarget(armedDir, filename);
  if (!target) return { isAgentDownload: isArmed };
  if (!target.isAgentDownload || !isBlocked(target.savePath)) return target;
  target.release();
  return blocked;
}

/** Tells the Hub page of a download that needs nobody's approval, until it is over. */
function follow(
  item: DownloadItem,
  download: TrackedWebviewDownload,
  isPdf: boolean,
  onEnd: () => void,
): void {
  const report = (state: DownloadState) => download.report(state, describeDownload(item));
  const isTooLarge = () =>
    isPdf &&
    Math.max(item.getTotalBytes(), item.getReceivedBytes()) > MAX_INLINE_PDF_DOWNLOAD_BYTES;
  download.cancel = () => item.cancel();
  upsertTrackedDownload(download);
  report('started');
  const progressed = () => (isTooLarge() ? item.cancel() : report('progressing'));
  followItem(item, progressed, (state) => {
    report(state);
    onEnd();
  });
  if (isTooLarge()) item.cancel();
}
