/** Fetches the icons of guests' pages, each in its guest's own session, and caches them. */
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { Session } from 'electron';
import {
  type FaviconResolution,
  FaviconStore,
  MAX_RAW_FAVICON_BYTES,
} from '../../windows/favicons/faviconStore.ts';
import { fetchForPage } from '../session/requestsForPages.ts';
import { isCloudMetadataIp, isPrivateNetworkHost } from '../urls/hostClasses.ts';
import { validateWebviewNavigationUrl } from '../urls/navigationPolicy.ts';
import { encodeFaviconBufferToDataUrl, isInlineIcon, sniffImageMimeType } from './iconImages.ts';

/** The icons that the Hub page can load by the icon scheme. */
export const guestFaviconStore = new FaviconStore();

const MAX_FAVICON_REDIRECTS = 5;
const FETCH_LIMIT_MS = 30_000;

/** Keys by which the icon cache tells sessions apart, since Electron gives them no lasting ids. */
const sessionKeys = new WeakMap<Session, string>();
let lastSessionKey = 0;

/** The icon at the address, or undefined if there is none or the page may not load it. Never rejects. */
export async function fetchFaviconCandidateInMain(
  session: Session,
  candidateUrl: string,
  documentOrigin: string,
  givenUp?: AbortSignal,
): Promise<FaviconResolution | undefined> {
  const url = candidateUrl.trim();
  if (/^data:/i.test(url)) return isInlineIcon(url) ? { dataUrl: url } : undefined;
  if (!isFaviconFetchUrlAllowed(url, documentOrigin)) return undefined;
  const sessionKey = sessionKeyOf(session);
  const cached = guestFaviconStore.getCachedFavicon(sessionKey, url);
  if (cached) return cached;
  try {
    const limit = AbortSignal.timeout(FETCH_LIMIT_MS);
    const signal = givenUp ? AbortSignal.any([givenUp, limit]) : limit;
    const response = await request(session, url, documentOrigin, signal);
    const bytes = await readIcon(response, signal);
    const mime = sniffImageMimeType(response.headers.get('content-type'), bytes);
    const dataUrl = mime && encodeFaviconBufferToDataUrl(bytes, mime);
    return guestFaviconStore.resolveFaviconBytes(sessionKey, url, { bytes, mime, dataUrl });
  } catch {
    return undefined;
  }
}

/** A page from a private network may load icons of its own origin, but none from elsewhere in that network. */
function isFaviconFetchUrlAllowed(url: string, documentOrigin: string): boolean {
  if (validateWebviewNavigationUrl(url, documentOrigin).allowed) return true;
  const { origin, hostname = '' } = URL.parse(url) ?? {};
  return (
    origin === documentOrigin && isPrivateNetworkHost(hostname) && !isCloudMetadataIp(hostname)
  );
}

/** Follows redirects one by one, since each may lead to an address that the page may not load. */
async function request(
  session: Session,
  iconUrl: string,
  documentOrigin: string,
  signal: AbortSignal,
): Promise<Response> {
  let url = iconUrl;
  for (let redirects = 0; ; redirects++) {
    const response = await fetchForPage(session, url, { origin: documentOrigin, signal });
    const isRedirect = response.status >= 300 && response.status < 400;
    const target = response.headers.get('location');
    if (!isRedirect || !target || redirects === MAX_FAVICON_REDIRECTS) return response;
    url = new URL(target, url).href;
    if (!isFaviconFetchUrlAllowed(url, documentOrigin))
      throw new Error('The icon’s address redirects to one that the page may not load');
  }
}

/** Also counts the bytes that arrive, since the server may send more than it has declared. */
async function readIcon({ ok, headers, body }: Response, signal: AbortSignal): Promise<Buffer> {
  // Destroying the stream ends the transfer. Leaving the loop below early does so, too.
  const stream = Readable.fromWeb(body as ReadableStream, { signal });
  const declaredLength = Number(headers.get('content-length'));
  if (!ok || !(declaredLength >= 0 && declaredLength <= MAX_RAW_FAVICON_BYTES)) {
    stream.destroy();
    throw new Error('There is no icon, or it is too large');
  }
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of stream) {
    length += chunk.length;
    if (length > MAX_RAW_FAVICON_BYTES) throw new Error('The icon is too large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function sessionKeyOf(session: Session): string {
  const key = sessionKeys.get(session) ?? `s${++lastSessionKey}`;
  sessionKeys.set(session, key);
  return key;
}
