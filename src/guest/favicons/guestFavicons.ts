import { pageCall } from '../../util/pageCall.ts';
import { atMostPerSecond } from '../../util/rateLimits.ts';
import type { GuestContext } from '../configuredGuests.ts';
import {
  executeScriptInIsolatedWorldWhenReady,
  FAVICON_ISOLATED_WORLD_ID,
} from '../scripts/isolatedWorlds.ts';
import { cutForHubPage } from '../textLimits.ts';
import { extractHttpOrigin, isBlankPopupUrl } from '../urls/webOrigins.ts';
import { fetchFaviconCandidateInMain } from './fetchFavicon.ts';

export const WEBVIEW_FAVICON_UPDATED_CHANNEL = 'webview:favicon-updated';

/** Icon addresses tried for a page, with "/favicon.ico" as the last. Pages may declare thousands. */
const MAX_CANDIDATES = 16;
/** Searches for one guest's icon that may run at the same time. Pages can change their icons without end. */
const MAX_SEARCHES = 4;
/** Lists of icons that a page may announce each second. */
const MAX_ANNOUNCEMENTS_PER_SECOND = 20;

interface Favicon {
  /** The icon as a data URL. Empty if it is too large for one. */
  dataUrl: string;
  /** Address where the Hub page can load the original icon. */
  faviconUrl?: string;
}

/** What the Hub page is sent. An empty `dataUrl` without a `faviconUrl` clears the icon. */
export interface WebviewFaviconPayload extends Favicon {
  webContentsId: number;
  documentUrl: string;
}

/**
 * Finds the icon of a guest's page, and sends it to the Hub page. An icon belongs to its page's origin, whose other
 * pages keep it until they have their own.
 */
export class GuestFavicons {
  readonly #context: GuestContext;
  #documentUrl: string;
  #origin: string | undefined;
  #icon: Favicon | undefined;
  /** The search that began when the engine last reported the page's icons. */
  #announcedSearch: Promise<void> | undefined;
  /** Number of the newest search. Only that one may publish, unless the page's origin has changed since. */
  #search = 0;
  readonly #mayAnnounce = atMostPerSecond(MAX_ANNOUNCEMENTS_PER_SECOND);
  /** The last searches, finished or not, to be aborted when there are too many. */
  readonly #searches: AbortController[] = [];

  constructor(context: GuestContext) {
    this.#context = context;
    this.#documentUrl = context.guest.getURL();
  }

  onDocumentCommit(url: string): void {
    if (isBlankPopupUrl(url)) return;
    this.#documentUrl = url;
    const origin = extractHttpOrigin(url);
    if (origin === this.#origin) return this.#publishKnownIcon(url);
    this.#search++;
    this.#announcedSearch = undefined;
    this.#origin = origin;
    this.#icon = undefined;
    this.#publish(url, { dataUrl: '' });
  }

  onInPageCommit(url: string, isMainFrame: boolean): void {
    if (!isMainFrame || isBlankPopupUrl(url)) return;
    this.#documentUrl = url;
    this.#publishKnownIcon(url);
  }

  onFaviconList(urls: string[]): void {
    if (!this.#mayAnnounce()) return;
    const search = this.#resolveAndPublishFavicons(urls).then(() => {
      if (this.#announcedSearch === search) this.#announcedSearch = undefined;
    });
    this.#announcedSearch = search;
  }

  onLoadingStopped(): void {
    const documentUrl = this.#activeDocumentUrl();
    const origin = extractHttpOrigin(documentUrl);
    if (!origin) return;
    if (this.#hasInlineIconOf(origin)) this.#publishKnownIcon(documentUrl);
    else void this.#searchAgain(documentUrl, origin);
  }

  /** Looks in the page itself, since the engine doesn't report all icons that scripts add. */
  async #searchAgain(documentUrl: string, origin: string): Promise<void> {
    await this.#announcedSearch;
    const { guest } = this.#context;
    if (guest.isDestroyed() || this.#activeDocumentUrl() !== documentUrl) return;
    if (this.#hasInlineIconOf(origin)) return;
    const search = this.#search;
    const links = await this.#readIconLinks();
    if (search !== this.#search || guest.isDestroyed() || this.#hasInlineIconOf(origin)) return;
    await this.#resolveAndPublishFavicons(links);
  }

  async #readIconLinks(): Promise<string[]> {
    const script = { code: pageCall('iconLinks') };
    try {
      return (await executeScriptInIsolatedWorldWhenReady(
        this.#context.guest,
        FAVICON_ISOLATED_WORLD_ID,
        [script],
      )) as string[];
    } catch {
      // The page has gone meanwhile.
      return [];
    }
  }

  /** Takes the first icon that fits into a data URL, and the first that the icon scheme can serve. Never rejects. */
  async #resolveAndPublishFavicons(declared: string[]): Promise<void> {
    const documentUrl = this.#activeDocumentUrl();
    const origin = extractHttpOrigin(documentUrl);
    if (!origin) return;
    this.#origin = origin;
    const search = ++this.#search;
    const { guest, session } = this.#context;
    const signal = this.#begin();
    let faviconUrl: string | undefined;
    let dataUrl: string | undefined;
    for (const candidate of candidatesOf(declared, origin)) {
      const found = await fetchFaviconCandidateInMain(session, candidate, origin, signal);
      if (search !== this.#search || guest.isDestroyed()) return;
      faviconUrl ??= found?.servable?.url;
      dataUrl = found?.dataUrl;
      if (dataUrl) break;
    }
    if (!dataUrl && !faviconUrl) return;
    this.#icon = {
      dataUrl: dataUrl ?? this.#icon?.dataUrl ?? '',
      ...(faviconUrl && { faviconUrl }),
    };
    this.#publishKnownIcon(this.#activeDocumentUrl() || documentUrl);
  }

  #begin(): AbortSignal {
    const search = new AbortController();
    this.#searches.push(search);
    if (this.#searches.length > MAX_SEARCHES) this.#searches.shift()?.abort();
    return search.signal;
  }

  #activeDocumentUrl(): string {
    return isBlankPopupUrl(this.#documentUrl) ? this.#context.guest.getURL() : this.#documentUrl;
  }

  #hasInlineIconOf(origin: string): boolean {
    return origin === this.#origin && Boolean(this.#icon?.dataUrl);
  }

  #publishKnownIcon(documentUrl: string): void {
    if (this.#icon) this.#publish(documentUrl, this.#icon);
  }

  #publish(documentUrl: string, icon: Favicon): void {
    const { webContentsId, sendToHost } = this.#context;
    const url = cutForHubPage(documentUrl);
    const payload: WebviewFaviconPayload = { webContentsId, documentUrl: url, ...icon };
    sendToHost(WEBVIEW_FAVICON_UPDATED_CHANNEL, payload);
  }
}

function candidatesOf(declared: string[], origin: string): string[] {
  const addresses = new Set(declared.map((url) => url.trim()).filter(Boolean));
  const first = [...addresses].slice(0, MAX_CANDIDATES - 1);
  return [...new Set([...first, `${origin}/favicon.ico`])];
}
