/** An agent's download reaches the disk only after the user has agreed to it in the Hub page. */
import type { DownloadItem, WebContents } from 'electron';
import { pageCall } from '../../util/pageCall.ts';
import { GuestParts } from '../guestParts.ts';
import { liveFramesOf } from '../liveFrames.ts';
import {
  executeScriptInFrameIsolatedWorld,
  POPUP_GUARD_ISOLATED_WORLD_ID,
} from '../scripts/isolatedWorlds.ts';
import { downloadForPage, Errand } from '../session/requestsForPages.ts';
import {
  type ArrivedDownload,
  type AwaitedDownload,
  dropAwaitedDownload,
  isAwaited,
  refuseDownload,
} from './awaitedDownloads.ts';
import { downloadUrlSiteKey } from './downloadUrls.ts';
import { followItem } from './followItem.ts';
import { isBlockedAgentDownloadFormat } from './formats.ts';
import { isStillFree } from './savePaths.ts';
import {
  type DownloadFacts,
  type DownloadOwner,
  type DownloadState,
  describeDownload,
  type FinalState,
  TrackedWebviewDownload,
  upsertTrackedDownload,
  type WebviewDownloadProgress,
} from './trackedDownloads.ts';

const AGENT_DOWNLOAD_APPROVAL_TIMEOUT_MS = 10 * 60_000;
/** The file must have begun to come again by then. */
const APPROVED_REDOWNLOAD_TOKEN_TTL_MS = 30_000;
const MAX_PENDING_APPROVALS_PER_GUEST = 8;

interface ApprovedRedownloadToken extends AwaitedDownload {
  start(redownload: ArrivedDownload): void;
}

export interface AgentDownloadRequest {
  /** The first attempt, whose file isn't kept. */
  arrived: ArrivedDownload;
  owner: DownloadOwner;
  /** The guest that fetches the file again. */
  guest: WebContents;
  savePath: string;
  /** Called once, when the download is over, whatever became of it. */
  onEnd(): void;
}

const approvedRedownloadTokens = new Set<ApprovedRedownloadToken>();
const pendingApprovals = new GuestParts(() => ({ count: 0 }));

/** Refuses the download for now and asks the Hub page. */
export function askForApproval(request: AgentDownloadRequest): void {
  new AgentDownload(request).ask();
}

/** What lets an approved download go on, if this is its second attempt. Good for one. */
export function takeApprovedRedownloadToken(
  arrived: ArrivedDownload,
): ApprovedRedownloadToken | undefined {
  const token = [...approvedRedownloadTokens].find((token) => isAwaited(token, arrived));
  if (token) approvedRedownloadTokens.delete(token);
  return token;
}

/**
 * First it waits for the answer, then for the file to come again, then for the file's end. Whatever
 * ends it first wins.
 */
class AgentDownload {
  readonly #request: AgentDownloadRequest;
  readonly #download: TrackedWebviewDownload;
  readonly #firstAttempt: DownloadFacts;
  /** What the user agrees to: the file may come from these sites only. */
  readonly #approvedSites: ReadonlySet<string>;
  readonly #referrer: string | undefined;
  #errand: Errand | undefined;
  #secondAttempt: DownloadItem | undefined;
  /** Takes back what the current stage has set up. */
  #leaveStage: (end?: FinalState) => void = () => {};
  #isOver = false;

  constructor(request: AgentDownloadRequest) {
    this.#request = request;
    const { item, urls } = request.arrived;
    this.#firstAttempt = describeDownload(item);
    this.#approvedSites = new Set([...urls].map(downloadUrlSiteKey).filter(Boolean));
    this.#referrer = referrerFor(request.guest.getURL(), this.#firstAttempt.url);
    this.#download = new TrackedWebviewDownload(request.owner, request.savePath);
  }

  ask(): void {
    const { arrived, owner, guest } = this.#request;
    // A paused download could still end, so it is given up and fetched again.
    refuseDownload(arrived);
    upsertTrackedDownload(this.#download);
    this.#report('started');
    const { host } = owner;
    const pending = pendingApprovals.of(guest);
    if (!host || host.isDestroyed() || pending.count >= MAX_PENDING_APPROVALS_PER_GUEST) {
      return this.#finish('cancelled');
    }
    pending.count++;
    const giveUp = () => this.#finish('cancelled');
    const timer = setTimeout(giveUp, AGENT_DOWNLOAD_APPROVAL_TIMEOUT_MS).unref();
    for (const page of [host, guest]) page.once('destroyed', giveUp);
    this.#download.cancel = giveUp;
    this.#download.resolveApproval = (approve) => this.#resolve(approve);
    this.#leaveStage = () => {
      pending.count--;
      clearTimeout(timer);
      for (const page of [host, guest]) page.off('destroyed', giveUp);
      this.#download.resolveApproval = undefined;
    };
    this.#report('awaiting_approval');
  }

  #resolve(approve: boolean): boolean {
    const { arrived, owner, guest } = this.#request;
    // A guest that is gone says so a little later.
    if (!approve || guest.isDestroyed()) {
      this.#finish('cancelled');
      return !approve;
    }
    this.#leaveStage();
    const { url } = this.#firstAttempt;
    this.#download.state = 'progressing';
    const token: ApprovedRedownloadToken = {
      guestSession: arrived.session,
      guestWcId: owner.webContentsId,
      url,
      start: (redownload) => this.#receive(redownload),
    };
    approvedRedownloadTokens.add(token);
    const timer = setTimeout(() => this.#finish('interrupted'), APPROVED_REDOWNLOAD_TOKEN_TTL_MS);
    timer.unref();
    this.#leaveStage = (end) => {
      clearTimeout(timer);
      if (!approvedRedownloadTokens.delete(token)) return;
      dropAwaitedDownload(token, end === 'cancelled');
    };
    this.#fetchAgain();
    return true;
  }

  #fetchAgain(): void {
    const { guest } = this.#request;
    const { url, filename } = this.#firstAttempt;
    if (/^https?:/i.test(url)) {
      this.#errand = new Errand(url, (next) => this.#approvedSites.has(downloadUrlSiteKey(next)));
      downloadForPage(guest, this.#errand, this.#referrer ? { Referer: this.#referrer } : {});
      return;
    }
    // The engine gives a blob to nobody but its page, nor to frames of other sites.
    const maker = /^blob:/i.test(url) ? URL.parse(url)?.origin : undefined;
    const frame = liveFramesOf(guest).find(({ origin }) => origin === maker) ?? guest.mainFrame;
    const scripts = [{ code: pageCall('downloadAgain', url, filename) }];
    executeScriptInFrameIsolatedWorld(frame, POPUP_GUARD_ISOLATED_WORLD_ID, scripts).catch(() =>
      this.#finish('interrupted'),
    );
  }

  #receive(redownload: ArrivedDownload): void {
    this.#leaveStage();
    this.#leaveStage = () => {};
    const { item, urls } = redownload;
    const { savePath } = this.#request;
    const isBlocked = isBlockedAgentDownloadFormat(item.getFilename(), item.getMimeType());
    const isElsewhere =
      this.#errand?.isAstray ||
      [...urls].some((url) => !this.#approvedSites.has(downloadUrlSiteKey(url)));
    // While the user was asked, the agent may have put a file or a link in the way.
    if (isBlocked || isElsewhere || !isStillFree(savePath)) {
      refuseDownload(redownload);
      return this.#finish('cancelled', isBlocked ? 'blocked_format' : undefined);
    }
    item.setSavePath(savePath);
    this.#secondAttempt = item;
    this.#download.cancel = () => item.cancel();
    const progressed = () => this.#report('progressing');
    followItem(item, progressed, (state) => this.#finish(state));
    this.#report('progressing');
  }

  #finish(state: FinalState, blockedReason?: WebviewDownloadProgress['blockedReason']): void {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#leaveStage(state);
    this.#report(state, blockedReason);
    this.#request.onEnd();
  }

  #report(state: DownloadState, blockedReason?: WebviewDownloadProgress['blockedReason']): void {
    const item = this.#secondAttempt;
    const facts = {
      ...this.#firstAttempt,
      receivedBytes: item?.getReceivedBytes() ?? 0,
      totalBytes: item?.getTotalBytes() || this.#firstAttempt.totalBytes,
    };
    this.#download.report(state, facts, blockedReason);
  }
}

/** What the engine itself told of the page at the first attempt: to other sites its origin alone. */
function referrerFor(pageUrl: string, url: string): string | undefined {
  const page = URL.parse(pageUrl);
  if (!page || !/^https?:$/.test(page.protocol)) return undefined;
  const target = URL.parse(url);
  if (page.origin === target?.origin) return page.origin + page.pathname + page.search;
  const isDowngrade = page.protocol === 'https:' && target?.protocol === 'http:';
  return isDowngrade ? undefined : `${page.origin}/`;
}
