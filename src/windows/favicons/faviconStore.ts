import { createHmac, randomBytes } from 'node:crypto';

export const FAVICON_SCHEME = 'vmr-favicon';
/** Largest icon that is fetched and kept. */
export const MAX_RAW_FAVICON_BYTES = 256 * 1024;
const MAX_FAVICON_STORE_ENTRIES = 256;
const MAX_FAVICON_STORE_BYTES = 8 * 1024 * 1024;

/** The `Content-Type` of served icons, by the type that their bytes were found to have. Others aren't served. */
const SERVABLE_FAVICON_MIME_TYPES: ReadonlyMap<string | undefined, string> = new Map([
  ['image/x-icon', 'image/x-icon'],
  ['image/vnd.microsoft.icon', 'image/x-icon'],
  ['image/png', 'image/png'],
  ['image/gif', 'image/gif'],
  ['image/jpeg', 'image/jpeg'],
  ['image/webp', 'image/webp'],
  ['image/svg+xml', 'image/svg+xml'],
]);

interface ServableFavicon {
  url: string;
  mime: string;
  bytes: Uint8Array;
}

/** How the Hub page can load an icon. At least one of the two is set. */
export interface FaviconResolution {
  dataUrl?: string;
  servable?: ServableFavicon;
}

interface FetchedFavicon {
  bytes: Uint8Array;
  /** The media type that the bytes were found to have. */
  mime?: string | undefined;
  dataUrl?: string | undefined;
}

/**
 * Keeps the icons of the built-in browser's tabs in memory. They are fetched in each tab's own session, and the Hub
 * page loads them from here, by URLs with a secret token.
 */
export class FaviconStore {
  readonly #tokenKey = randomBytes(32);
  /** Icons by token, the least recently used first. */
  readonly #entries = new Map<string, FaviconResolution>();
  #size = 0;

  /** Keeps a fetched icon. Undefined if the Hub page couldn't load it in either way. */
  resolveFaviconBytes(
    sessionKey: string,
    iconUrl: string,
    { bytes, mime, dataUrl }: FetchedFavicon,
  ): FaviconResolution | undefined {
    const servedAs = SERVABLE_FAVICON_MIME_TYPES.get(mime);
    const isServable = servedAs && bytes.length > 0 && bytes.length <= MAX_RAW_FAVICON_BYTES;
    if (!isServable && !dataUrl) return undefined;

    const token = this.#tokenOf(sessionKey, iconUrl);
    const resolution: FaviconResolution = {
      ...(dataUrl && { dataUrl }),
      ...(isServable && {
        servable: { url: `${FAVICON_SCHEME}://${token}/`, mime: servedAs, bytes },
      }),
    };
    this.#remove(token);
    this.#entries.set(token, resolution);
    this.#size += sizeOf(resolution);
    this.#evict();
    return resolution;
  }

  getCachedFavicon(sessionKey: string, iconUrl: string): FaviconResolution | undefined {
    const token = this.#tokenOf(sessionKey, iconUrl);
    const resolution = this.#entries.get(token);
    if (!resolution) return undefined;
    this.#entries.delete(token);
    this.#entries.set(token, resolution);
    return resolution;
  }

  /** The icon for a token in a URL. This doesn't count as a use. */
  lookupFaviconToken(token: string): ServableFavicon | undefined {
    return this.#entries.get(token)?.servable;
  }

  #tokenOf(sessionKey: string, iconUrl: string): string {
    const hmac = createHmac('sha256', this.#tokenKey);
    return hmac.update(`${sessionKey}\0${iconUrl}`).digest('hex').slice(0, 32);
  }

  #remove(token: string): void {
    const resolution = this.#entries.get(token);
    if (!resolution) return;
    this.#entries.delete(token);
    this.#size -= sizeOf(resolution);
  }

  #evict(): void {
    for (const token of this.#entries.keys()) {
      const fits =
        this.#entries.size <= MAX_FAVICON_STORE_ENTRIES && this.#size <= MAX_FAVICON_STORE_BYTES;
      if (fits) return;
      this.#remove(token);
    }
  }
}

const sizeOf = ({ dataUrl, servable }: FaviconResolution) =>
  (dataUrl?.length ?? 0) + (servable?.bytes.length ?? 0);
