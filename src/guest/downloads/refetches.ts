/**
 * Files that the application has a guest download again: agents' downloads that the user has approved, and PDFs
 * that a guest shows. `downloadGate.ts` gets them like any other download, and recognises them by their address.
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
  POPUP_GUARD_ISOLATED_WORLD_ID,
  runInFrame,
  waitForWebContentsCanExecuteJs,
} from '../scripts/isolatedWorlds.ts';
import { findGuestSecurity } from '../security/securityState.ts';
import { addGuestResponseHeaderStep } from '../session/responseHeaders.ts';
import { downloadUrlSiteKey } from './downloadUrls.ts';
import type { TrackedWebviewDownload } from './trackedDownloads.ts';

const MAX_REDIRECTS = 20;
/** How long a refetch that was given up is still recognised, and refused, when its download begins. */
const GIVEN_UP_TTL_MS = 60_000;

/** A download that has just begun. */
export interface ArrivedDownload {
  event: Event;
  item: DownloadItem;
  session: Session;
  /** The page that began the download, if the engine knows it. */
  page: WebContents | undefined;
  urls: ReadonlySet<string>;
}

/** What a file is downloaded again for. */
type RefetchPurpose =
  | { is: 'approved'; download: TrackedWebviewDownload }
  | {
      is: 'shown PDF';
      /** The agent's download folder when the PDF was shown. The guest may have lost it since. */
      folder: string;
      /** The guest that the folder is set for: the one that shows the PDF, or its opener. */
      owner: WebContents;
      needsApproval: boolean;
      onEnd(): void;
    }
  /** The file is no longer wanted. Unless it is on its way, the next download from its address counts as a new one. */
  | { is: 'given up'; isOnItsWay: boolean };

/** A file that a guest has shown, or begun to download. */
export interface KnownFile {
  guest: WebContents;
  url: string;
  /** Addresses that the file came through. It is refused if it comes from another site the next time. */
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
  /** The file's address, and the redirects that it led to. */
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

  /** Has the guest download the file. Rejects if the page no longer has it. */
  async begin(): Promise<void> {
    const { guest, url, filename = '', referrer } = this.#file;
    // A certificate that the user let pass is accepted for requests of the page only.
    if (/^https?:/i.test(url) && !findGuestSecurity(guest)?.hasExceptionFor(url)) {
      return guest.downloadURL(url, { headers: referrer ? { Referer: referrer } : {} });
    }
    const { purpose } = this;
    if (purpose.is === 'shown PDF') {
      // Its response has only begun, so the guest still has the document before it.
      await waitForWebContentsCanExecuteJs(guest);
      // A link to another site would show the PDF again instead of saving it.
      const isThere = guest.mainFrame.origin === URL.parse(url)?.origin;
      if (!isThere || this.purpose !== purpose) throw new Error('The PDF has gone');
    }
    // Only frames of the origin that has made a blob can read it.
    const maker = /^blob:/i.test(url) ? URL.parse(url)?.origin : undefined;
    const frame = liveFramesOf(guest).find(({ origin }) => origin === maker) ?? guest.mainFrame;
    const scripts = [{ code: pageCall('downloadAgain', url, filename) }];
    await runInFrame(frame, { worldId: POPUP_GUARD_ISOLATED_WORLD_ID, scripts });
  }

  matches({ session, page, urls }: ArrivedDownload): boolean {
    if (session !== this.#session || !urls.has(this.#file.url)) return false;
    const isExpected = this.purpose.is !== 'given up' || this.purpose.isOnItsWay;
    return page === undefined || (page === this.#file.guest && isExpected);
  }

  hasRequested(session: Session, url: string): boolean {
    return session === this.#session && this.#trail.has(url);
  }

  /** Notes a redirect. Whether it may be followed. */
  follow(url: string): boolean {
    this.#isStopped ||= this.#trail.size > MAX_REDIRECTS || this.isFromOtherSite([url]);
    if (!this.#isStopped) this.#trail.add(url);
    return !this.#isStopped;
  }

  /** Whether the file comes from another site than before, or was stopped on its way there. */
  isFromOtherSite(urls: Iterable<string>): boolean {
    return this.#isStopped || [...urls].some((url) => !this.#sites.has(downloadUrlSiteKey(url)));
  }

  /** The file is no longer wanted. It stays known for a while, or it would pass for the user's own if it still came. */
  giveUp(isOnItsWay: boolean): void {
    if (!refetches.has(this)) return;
    this.purpose = { is: 'given up', isOnItsWay };
    setTimeout(() => refetches.delete(this), GIVEN_UP_TTL_MS).unref();
  }
}

/** The refetch that the download belongs to, if any. Each is good for one download. */
export function takeRefetch(arrived: ArrivedDownload): Refetch | undefined {
  const matching = [...refetches].filter((refetch) => refetch.matches(arrived));
  const refetch = matching.find(({ purpose }) => purpose.is !== 'given up') ?? matching[0];
  if (refetch) refetches.delete(refetch);
  return refetch;
}

/** Cancels refetches that are redirected to another site, before they follow. */
export function keepRefetchesOnTheirSites(session: Session): void {
  addGuestResponseHeaderStep(session, {
    stops(response) {
      const next = response.resourceType === 'other' ? redirectOf(response) : undefined;
      if (!next) return false;
      const refetch = [...refetches].findLast((refetch) =>
        refetch.hasRequested(session, response.url),
      );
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
