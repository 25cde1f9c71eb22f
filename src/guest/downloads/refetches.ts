/**
 * Files that the application itself has a guest download again: what its user has approved, and PDFs that
 * it only shows. They come through the gate like any other download, and are known there by their address.
 */
import type {
  DownloadItem,
  Event,
  OnHeadersReceivedListenerDetails,
  Session,
  WebContents,
} from 'electron';
import { pageCall } from '../../util/pageCall.ts';
import { liveFramesOf } from '../liveFrames.ts';
import {
  executeScriptInFrameIsolatedWorld,
  POPUP_GUARD_ISOLATED_WORLD_ID,
} from '../scripts/isolatedWorlds.ts';
import { findGuestSecurity } from '../security/securityState.ts';
import { addGuestResponseHeaderStep } from '../session/responseHeaders.ts';
import { downloadUrlSiteKey } from './downloadUrls.ts';
import type { TrackedWebviewDownload } from './trackedDownloads.ts';

const MAX_REDIRECTS = 20;
/** How long after it was given up one may still come. */
const GIVEN_UP_TTL_MS = 60_000;

/** A download that has just begun. */
export interface ArrivedDownload {
  event: Event;
  item: DownloadItem;
  session: Session;
  /** The one that began it, if the engine knows. */
  page: WebContents | undefined;
  urls: ReadonlySet<string>;
}

/** What the file is for. */
export type RefetchPurpose =
  | { is: 'approved'; download: TrackedWebviewDownload }
  | {
      is: 'shown PDF';
      /** The agent's, when the PDF came. The guest may have lost it since. */
      folder: string;
      /** The guest whose folder it is: the one that shows the PDF, or its opener. */
      owner: WebContents;
      needsApproval: boolean;
      onEnd(): void;
    }
  /** Nobody waits for it any more. Unless it will surely come, what the guest downloads next is a new wish. */
  | { is: 'given up'; isOnItsWay: boolean };

/** What a guest has shown, or begun to download. */
export interface KnownFile {
  guest: WebContents;
  url: string;
  /** Where it came through: from other sites it isn't taken. */
  knownUrls: Iterable<string>;
  filename?: string;
  referrer?: string;
}

const refetches = new Set<Refetch>();

export class Refetch {
  purpose: RefetchPurpose;
  readonly #file: KnownFile;
  readonly #session: Session;
  readonly #sites: ReadonlySet<string>;
  /** Where it was asked for, and where it was sent on to. */
  readonly #trail: Set<string>;
  #isStopped = false;

  constructor(file: KnownFile, purpose: RefetchPurpose) {
    this.purpose = purpose;
    this.#file = file;
    this.#session = file.guest.session;
    this.#sites = new Set([...file.knownUrls].map(downloadUrlSiteKey).filter(Boolean));
    this.#trail = new Set([file.url]);
    refetches.add(this);
  }

  /** Fails when the page can't give the file any more. */
  async begin(): Promise<void> {
    const { guest, url, filename, referrer } = this.#file;
    // A certificate that the user let pass is good for the page alone.
    if (/^https?:/i.test(url) && !findGuestSecurity(guest)?.hasExceptionFor(url)) {
      return guest.downloadURL(url, { headers: referrer ? { Referer: referrer } : {} });
    }
    // The engine gives a blob to nobody but its page, nor to frames of other sites.
    const maker = /^blob:/i.test(url) ? URL.parse(url)?.origin : undefined;
    const frame = liveFramesOf(guest).find(({ origin }) => origin === maker) ?? guest.mainFrame;
    const scripts = [{ code: pageCall('downloadAgain', url, filename) }];
    await executeScriptInFrameIsolatedWorld(frame, POPUP_GUARD_ISOLATED_WORLD_ID, scripts);
  }

  isBroughtBy({ session, page, urls }: ArrivedDownload): boolean {
    if (session !== this.#session || !urls.has(this.#file.url)) return false;
    const isExpected = this.purpose.is !== 'given up' || this.purpose.isOnItsWay;
    return page === undefined || (page === this.#file.guest && isExpected);
  }

  isAt(session: Session, url: string): boolean {
    return session === this.#session && this.#trail.has(url);
  }

  /** Whether it may be sent on. */
  follow(url: string): boolean {
    this.#isStopped ||= this.#trail.size > MAX_REDIRECTS || this.isAstray([url]);
    if (!this.#isStopped) this.#trail.add(url);
    return !this.#isStopped;
  }

  /** Whether it comes from elsewhere, or was stopped on its way there. */
  isAstray(urls: Iterable<string>): boolean {
    return this.#isStopped || [...urls].some((url) => !this.#sites.has(downloadUrlSiteKey(url)));
  }

  /** If it still comes it is refused, where it would be taken for one of the user's own. */
  giveUp(isOnItsWay: boolean): void {
    if (!refetches.has(this)) return;
    this.purpose = { is: 'given up', isOnItsWay };
    setTimeout(() => refetches.delete(this), GIVEN_UP_TTL_MS).unref();
  }
}

/** What the download brings, if the application has asked for it. Each is good for one download. */
export function takeRefetch(arrived: ArrivedDownload): Refetch | undefined {
  const brought = [...refetches].filter((refetch) => refetch.isBroughtBy(arrived));
  const refetch = brought.find(({ purpose }) => purpose.is !== 'given up') ?? brought[0];
  if (refetch) refetches.delete(refetch);
  return refetch;
}

/** A redirect elsewhere isn't even followed. */
export function keepRefetchesOnTheirSites(session: Session): void {
  addGuestResponseHeaderStep(session, {
    stops(response) {
      const next = response.resourceType === 'other' ? redirectOf(response) : undefined;
      if (!next) return false;
      const refetch = [...refetches].findLast((refetch) => refetch.isAt(session, response.url));
      return refetch !== undefined && !refetch.follow(next);
    },
  });
}

function redirectOf(response: OnHeadersReceivedListenerDetails): string | undefined {
  const { url, statusCode, responseHeaders = {} } = response;
  if (statusCode < 300 || statusCode >= 400) return undefined;
  const names = Object.keys(responseHeaders);
  const [location] = responseHeaders[names.find((name) => /^location$/i.test(name)) ?? ''] ?? [];
  return location === undefined ? undefined : URL.parse(location, url)?.href;
}
