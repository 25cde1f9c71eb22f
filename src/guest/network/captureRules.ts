/** Which headers and bodies the network log may keep. */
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
  // Not "*", which allows neither requests with credentials nor those made without CORS.
  return corsAllowOrigin?.trim() === documentOrigin;
}

const isLoopbackOrigin = (origin: string) =>
  isTrustworthyLoopbackHost(URL.parse(origin)?.hostname ?? '');

/** The engine's resource type in lower case. An OPTIONS request without one is a "preflight". */
export function normalizeResourceType(cdpType: string | undefined, method: string): string {
  const type = cdpType?.trim().toLowerCase() || 'other';
  return type === 'other' && method === 'OPTIONS' ? 'preflight' : type;
}

export function isSafeTextualMime(mime: string | undefined): boolean {
  return TEXTUAL_MIME_RE.test(mime?.split(';', 1)[0]?.trim().toLowerCase() ?? '');
}
