/**
 * The downloads of guests that the Hub page knows of. It hears of each through progress records and
 * acts on its own ones by their id; whatever it may not or can't do is answered with false.
 */
import { randomUUID } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { type DownloadItem, shell, type WebContents } from 'electron';
import { getDownloadUrlChain } from './downloadUrls.ts';
import { isExecutableDownloadPath } from './formats.ts';

const WEBVIEW_DOWNLOAD_PROGRESS_CHANNEL = 'webview:download-progress';
const MAX_TRACKED_DOWNLOADS = 256;

export type FinalState = 'completed' | 'cancelled' | 'interrupted';
export type DownloadState = 'started' | 'awaiting_approval' | 'progressing' | FinalState;

/** What the engine knows of a download. */
export interface DownloadFacts {
  url: string;
  urlChain: string[];
  filename: string;
  receivedBytes: number;
  /** 0 when nobody has told. */
  totalBytes: number;
  mimeType: string;
}

/** Whose a download is, decided at its start. */
export interface DownloadOwner {
  /** The Hub page that hears of it. */
  host: WebContents | undefined;
  /** The guest that it counts for, 0 if there is none. */
  webContentsId: number;
  /** Only when it came through another guest's popup. */
  openerWebContentsId?: number;
  isAgentDownload: boolean;
}

/** What the Hub page is sent. */
export interface WebviewDownloadProgress extends DownloadFacts, Omit<DownloadOwner, 'host'> {
  id: string;
  /** Empty for a download that was refused before it had a place. */
  savePath: string;
  state: DownloadState;
  blockedReason?: 'blocked_format';
}

export const describeDownload = (item: DownloadItem): DownloadFacts => ({
  url: item.getURL(),
  urlChain: getDownloadUrlChain(item),
  filename: item.getFilename(),
  receivedBytes: item.getReceivedBytes(),
  totalBytes: item.getTotalBytes(),
  mimeType: item.getMimeType(),
});

/** One download from its start on, even if its file is fetched in two attempts. */
export class TrackedWebviewDownload {
  readonly id = `dl-${randomUUID()}`;
  readonly savePath: string;
  readonly ownerHostWcId: number | undefined;
  state: DownloadState = 'started';
  /** Stops it. Called once at most. */
  cancel: (() => void) | undefined;
  /** There while the user is asked. */
  resolveApproval: ((approve: boolean) => boolean) | undefined;
  readonly #owner: DownloadOwner;

  constructor(owner: DownloadOwner, savePath: string) {
    this.#owner = owner;
    this.savePath = savePath;
    this.ownerHostWcId = isLiving(owner.host) ? owner.host.id : undefined;
  }

  report(
    state: DownloadState,
    facts: DownloadFacts,
    blockedReason?: WebviewDownloadProgress['blockedReason'],
  ): void {
    this.state = state;
    if (isTerminalDownloadState(state)) this.cancel = undefined;
    const { host, ...owner } = this.#owner;
    if (!isLiving(host)) return;
    const { id, savePath } = this;
    const progress: WebviewDownloadProgress = { id, ...owner, ...facts, savePath, state };
    if (blockedReason) progress.blockedReason = blockedReason;
    host.send(WEBVIEW_DOWNLOAD_PROGRESS_CHANNEL, progress);
  }

  takeCancel(): (() => void) | undefined {
    const { cancel } = this;
    this.cancel = undefined;
    return cancel;
  }
}

/** The oldest first. A row stays when its download is over, since its file can still be opened. */
const trackedDownloadsById = new Map<string, TrackedWebviewDownload>();

/** Makes the download known to its owner's actions, in the place of the one least missed. */
export function upsertTrackedDownload(download: TrackedWebviewDownload): void {
  if (trackedDownloadsById.size >= MAX_TRACKED_DOWNLOADS) {
    const rows = [...trackedDownloadsById.values()];
    const victim = rows.find(({ state }) => isTerminalDownloadState(state)) ?? rows[0];
    if (victim) {
      trackedDownloadsById.delete(victim.id);
      // Nobody could stop it any more.
      victim.takeCancel()?.();
    }
  }
  trackedDownloadsById.set(download.id, download);
}

/** Opens a finished file. What would run is only shown in its folder. */
export async function openTrackedWebviewDownload(
  callerHostWcId: number,
  downloadId: string,
): Promise<boolean> {
  const download = ownDownload(callerHostWcId, downloadId);
  if (download?.state !== 'completed') return false;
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
  const cancel = ownDownload(callerHostWcId, downloadId)?.takeCancel();
  cancel?.();
  return cancel !== undefined;
}

/** The user's answer to an agent's download, which counts once. */
export function resolveTrackedWebviewDownload(
  callerHostWcId: number,
  downloadId: string,
  approve: boolean,
): boolean {
  return ownDownload(callerHostWcId, downloadId)?.resolveApproval?.(approve) ?? false;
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

const isTerminalDownloadState = (state: DownloadState): state is FinalState =>
  state === 'completed' || state === 'cancelled' || state === 'interrupted';

const isLiving = (page: WebContents | undefined): page is WebContents =>
  page !== undefined && !page.isDestroyed();
