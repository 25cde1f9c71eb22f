/**
 * Downloads that the application itself asks a guest for. They come through the gate like any other
 * and may do so without a page, so they are known by their session and address.
 */
import type { DownloadItem, Event, Session } from 'electron';
import { AGENT_CONTROL_TOMBSTONE_TTL_MS } from './agentMarks.ts';

export interface AwaitedDownload {
  guestSession: Session;
  /** The guest that was asked; 0 if it is gone. */
  guestWcId: number;
  url: string;
}

/** A download that has just begun. */
export interface ArrivedDownload {
  event: Event;
  item: DownloadItem;
  session: Session;
  /** Ids of the page that began it and of that page's opener, as far as there are any. */
  pageIds: number[];
  urls: ReadonlySet<string>;
}

export function isAwaited(awaited: AwaitedDownload, arrived: ArrivedDownload): boolean {
  const { session, pageIds, urls } = arrived;
  if (awaited.guestSession !== session || !urls.has(awaited.url)) return false;
  return pageIds.length === 0 || pageIds.includes(awaited.guestWcId);
}

/** Nothing of it reaches the disk. */
export function refuseDownload({ event, item }: ArrivedDownload): void {
  event.preventDefault();
  item.cancel();
}

interface DroppedDownload extends AwaitedDownload {
  expiresAtMs: number;
  /** It will come. Otherwise the next one may be a new wish of the agent's, which is asked about. */
  isOnItsWay: boolean;
}

/** Nobody waits for these any more, but they may still come. */
const droppedDownloads = new Set<DroppedDownload>();

/** Has the download refused if it comes late, instead of being taken for one of the user's own. */
export function dropAwaitedDownload(
  { guestSession, guestWcId, url }: AwaitedDownload,
  isOnItsWay = false,
): void {
  const expiresAtMs = Date.now() + AGENT_CONTROL_TOMBSTONE_TTL_MS;
  droppedDownloads.add({ guestSession, guestWcId, url, expiresAtMs, isOnItsWay });
}

/** Whether the download was dropped. The answer is given once. */
export function takeDroppedDownload(arrived: ArrivedDownload, isArmed: boolean): boolean {
  for (const dropped of droppedDownloads) {
    if (dropped.expiresAtMs <= Date.now()) droppedDownloads.delete(dropped);
    else if (isAwaited(dropped, arrived) && (dropped.isOnItsWay || !isArmed)) {
      return droppedDownloads.delete(dropped);
    }
  }
  return false;
}
