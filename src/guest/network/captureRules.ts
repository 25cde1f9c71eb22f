/** What the network log may keep of a request, beyond that it was made. */
import { isTrustworthyLoopbackHost } from '../urls/hostClasses.ts';
import { extractHttpOrigin } from '../urls/webOrigins.ts';

const TEXTUAL_MIME_RE =
  /^(text\/.*|application\/(json|xml|x-www-form-urlencoded|graphql)|.*\+(json|xml))$/s;

/** Whether the document that made the request could read its headers and body itself. */
export function canCaptureCrossOriginDetails(
  requestUrl: string,
  documentOrigin: string | undefined,
  corsAllowOrigin: string | undefined,
): boolean {
  const requestOrigin = extractHttpOrigin(requestUrl);
  if (!requestOrigin || !documentOrigin) return false;
  if (requestOrigin === documentOrigin) return true;
  if (isLoopbackOrigin(requestOrigin) && isLoopbackOrigin(documentOrigin)) return true;
  // Not "*": that says nothing of requests with credentials, nor of those made without CORS.
  return corsAllowOrigin?.trim() === documentOrigin;
}

const isLoopbackOrigin = (origin: string) =>
  isTrustworthyLoopbackHost(URL.parse(origin)?.hostname ?? '');

/** The engine's word for what asked, or "preflight" also where it has none for that. */
export function normalizeResourceType(cdpType: string | undefined, method: string): string {
  const type = cdpType?.trim().toLowerCase() || 'other';
  return type === 'other' && method === 'OPTIONS' ? 'preflight' : type;
}

export function isSafeTextualMime(mime: string | undefined): boolean {
  return TEXTUAL_MIME_RE.test(mime?.split(';', 1)[0]?.trim().toLowerCase() ?? '');
}
