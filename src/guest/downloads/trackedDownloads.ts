/**
 * Downloads of guests as the Hub page sees them. It gets progress records, and opens, shows, cancels or approves
 * the downloads of its own guests by their id. What it may not or can't do is answered with false.
 */
import { randomUUID } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { type DownloadItem, shell, type WebContents } from 'electron';
import { cutForHubPage } from '../textLimits.ts';
import { getDownloadUrlChain } from './downloadUrls.ts';
import { isExecutableDownloadPath } from './formats.ts';

const WEBVIEW_DOWNLOAD_PROGRESS_CHANNEL = 'webview:download-progress';
const MAX_TRACKED_DOWNLOADS = 256;

type FinalState = 'completed' | 'cancelled' | 'interrupted';

/** The stage of a download. When the next one begins, `leave` undoes what this one has set up. */
type Stage =
  | { is: 'started' | 'progressing' | FinalState; leave?: undefined }
  | { is: 'awaiting_approval'; answer(approve: boolean): boolean; leave(): void }
  /** Approved, and being downloaded again. The Hub page is told once the file arrives. */
  | { is: 'refetching'; leave(next: string): void };

export type BlockedReason = 'blocked_format';

/** Whose a download is, decided at its start. */
export interface DownloadOwner {
  /** The Hub page that is told of the download. */
  host: WebContents | undefined;
  /** The guest that the download counts for, 0 if there is none. */
  webContentsId: number;
  /** The guest whose popup began the download, if one did. */
  openerWebContentsId?: number;
  isAgentDownload: boolean;
}

/** A progress record, as the Hub page is sent it. */
export interface WebviewDownloadProgress extends Omit<DownloadOwner, 'host'> {
  id: string;
  url: string;
  urlChain: string[];
  filename: string;
  mimeType: string;
  receivedBytes: number;
  /** 0 when the server hasn't said it. */
  totalBytes: number;
  /** Empty for a download that was refused before it had a place. */
  savePath: string;
  state: Exclude<Stage['is'], 'refetching'>;
  blockedReason?: BlockedReason;
}

/** One download from its start to its end, even if its file is downloaded only at the second attempt. */
export class TrackedWebviewDownload {
  readonly id = `dl-${randomUUID()}`;
  readonly savePath: string;
  readonly host: WebContents | undefined;
  readonly ownerHostWcId: number | undefined;
  readonly #facts;
  /** Dropped once the download is over, as it would keep the guest in memory. */
  #onEnd: (() => void) | undefined;
  /** Electron's object for the download that is saved. */
  #item: DownloadItem | undefined;
  #stage: Stage = { is: 'started' };

  constructor(
    { host, ...owner }: DownloadOwner,
    firstAttempt: DownloadItem,
    savePath: string,
    onEnd: () => void,
  ) {
    this.host = isLiving(host) ? host : undefined;
    this.ownerHostWcId = this.host?.id;
    this.savePath = savePath;
    this.#onEnd = onEnd;
    this.#facts = {
      ...owner,
      // A page may download data of any length by an address that holds it, with a name and a type as long.
      url: cutForHubPage(firstAttempt.getURL()),
      urlChain: getDownloadUrlChain(firstAttempt),
      filename: cutForHubPage(firstAttempt.getFilename()),
      mimeType: cutForHubPage(firstAttempt.getMimeType()),
      totalBytes: firstAttempt.getTotalBytes(),
    };
  }

  get isOver(): boolean {
    const { is } = this.#stage;
    return is === 'completed' || is === 'cancelled' || is === 'interrupted';
  }

  get isCompleted(): boolean {
    return this.#stage.is === 'completed';
  }

  enter(stage: Stage, blockedReason?: BlockedReason): void {
    const { leave } = this.#stage;
    this.#stage = stage;
    leave?.(stage.is);
    if (stage.is !== 'refetching') this.#report(stage.is, blockedReason);
  }

  /** Ends the download and its transfer. False if it was over already. */
  end(state: FinalState, blockedReason?: BlockedReason): boolean {
    if (this.isOver) return false;
    this.enter({ is: state }, blockedReason);
    if (state !== 'completed') this.#item?.cancel();
    this.#item = undefined;
    this.#onEnd?.();
    this.#onEnd = undefined;
    return true;
  }

  /**
   * Lets the engine save the file. A transfer that breaks off ends the download: the engine would wait for it to be
   * resumed, which the application never does.
   */
  save(item: DownloadItem, maxBytes = Number.POSITIVE_INFINITY): void {
    this.#item = item;
    item.setSavePath(this.savePath);
    const isTooLarge = () => Math.max(item.getTotalBytes(), item.getReceivedBytes()) > maxBytes;
    item.on('updated', (_event, state) => {
      if (state === 'interrupted') this.end('interrupted');
      else if (isTooLarge()) this.end('cancelled');
      else this.enter({ is: 'progressing' });
    });
    item.once('done', (_event, state) => this.end(state));
    if (isTooLarge()) this.end('cancelled');
  }

  /** The user's answer, which counts once. */
  answer(approve: boolean): boolean {
    return this.#stage.is === 'awaiting_approval' && this.#stage.answer(approve);
  }

  #report(state: WebviewDownloadProgress['state'], blockedReason?: BlockedReason): void {
    if (!isLiving(this.host)) return;
    const { id, savePath } = this;
    const progress: WebviewDownloadProgress = {
      id,
      savePath,
      state,
      ...this.#facts,
      receivedBytes: this.#item?.getReceivedBytes() ?? 0,
      totalBytes: this.#item?.getTotalBytes() || this.#facts.totalBytes,
      ...(blockedReason && { blockedReason }),
    };
    this.host.send(WEBVIEW_DOWNLOAD_PROGRESS_CHANNEL, progress);
  }
}

/** Downloads by their id, the oldest first. They stay when they are over, since their files can still be opened. */
const trackedDownloadsById = new Map<string, TrackedWebviewDownload>();

/** Lets the Hub page act on the download. If there are too many, the oldest finished one is forgotten. */
export function upsertTrackedDownload(download: TrackedWebviewDownload): void {
  if (trackedDownloadsById.size >= MAX_TRACKED_DOWNLOADS) {
    const rows = [...trackedDownloadsById.values()];
    const victim = rows.find(({ isOver }) => isOver) ?? rows[0];
    if (victim) {
      trackedDownloadsById.delete(victim.id);
      // The Hub page could no longer cancel it.
      victim.end('cancelled');
    }
  }
  trackedDownloadsById.set(download.id, download);
  download.enter({ is: 'started' });
}

/** Opens a finished download. A file that may run something is only shown in its folder. */
export async function openTrackedWebviewDownload(
  callerHostWcId: number,
  downloadId: string,
): Promise<boolean> {
  const download = ownDownload(callerHostWcId, downloadId);
  if (!download?.isCompleted) return false;
  const { savePath } = download;
  if (isExecutableDownloadPath(savePath)) return reveal(savePath);
  if (!isSafeExistingRegularFile(savePath)) return false;
  return (await shell.openPath(savePath).catch(String)) === '';
}

export function showTrackedWebviewDownloadInFolder(
  callerHostWcId: number,
  downloadId: string,
): boolean {
  const download = ownDownload(callerHostWcId, downloadId);
  return download !== undefined && reveal(download.savePath);
}

/** The Hub page learns the outcome from the next progress record. */
export function cancelTrackedWebviewDownload(callerHostWcId: number, downloadId: string): boolean {
  return ownDownload(callerHostWcId, downloadId)?.end('cancelled') ?? false;
}

/** The user's answer to an agent's download. */
export function resolveTrackedWebviewDownload(
  callerHostWcId: number,
  downloadId: string,
  approve: boolean,
): boolean {
  return ownDownload(callerHostWcId, downloadId)?.answer(approve) ?? false;
}

function ownDownload(callerHostWcId: number, downloadId: string) {
  const download = trackedDownloadsById.get(downloadId);
  return download?.ownerHostWcId === callerHostWcId ? download : undefined;
}

function reveal(path: string): boolean {
  if (!isSafeExistingRegularFile(path)) return false;
  shell.showItemInFolder(path);
  return true;
}

/** A link in the file's place may lead anywhere. */
function isSafeExistingRegularFile(path: string): boolean {
  try {
    return isAbsolute(path) && lstatSync(path).isFile();
  } catch {
    return false;
  }
}

const isLiving = (page: WebContents | undefined): page is WebContents =>
  page !== undefined && !page.isDestroyed();
