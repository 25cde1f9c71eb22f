/** Requests that the application itself sends because a page wants them: each carries that page's rights. */
import type { OnHeadersReceivedListenerDetails, Session, WebContents } from 'electron';
import { dropOldest } from '../../util/dropOldest.ts';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';
import { addGuestResponseHeaderStep } from './responseHeaders.ts';

interface AskingPage {
  origin: string;
  signal: AbortSignal;
}

/**
 * Cookies go to the page's own origin alone: whatever else it names, it could have the user do there. A
 * redirect comes back as itself.
 */
export const fetchForPage = (
  session: Session,
  url: string,
  { origin, signal }: AskingPage,
): Promise<Response> =>
  fetchWithoutFollowing(url, new Request(url, { headers: { origin }, signal }), session);

/** A download that has no answer yet. */
export interface Errand {
  /** Where it is now. */
  url: string;
  mayLeadTo(url: string): boolean;
  /** Set when it was stopped on its way to another place. */
  isAstray?: boolean;
}

const MAX_ERRANDS = 100;
const errandsOf = new WeakMap<Session, Set<Errand>>();

/** Has the guest download what it has shown or begun before. A redirect elsewhere isn't even followed. */
export function downloadForPage(
  guest: WebContents,
  errand: Errand,
  headers: Record<string, string> = {},
): void {
  const errands = errandsOf.get(guest.session) ?? watchErrands(guest.session);
  errands.add(errand);
  dropOldest(errands, MAX_ERRANDS);
  guest.downloadURL(errand.url, { headers });
}

function watchErrands(session: Session): Set<Errand> {
  const errands = new Set<Errand>();
  errandsOf.set(session, errands);
  addGuestResponseHeaderStep(session, {
    stops(response) {
      if (response.resourceType !== 'other') return false;
      const errand = errands.values().find(({ url }) => url === response.url);
      if (!errand) return false;
      const next = redirectOf(response);
      if (next && errand.mayLeadTo(next)) errand.url = next;
      else errands.delete(errand);
      errand.isAstray = next !== undefined && next !== errand.url;
      return errand.isAstray;
    },
  });
  return errands;
}

function redirectOf(response: OnHeadersReceivedListenerDetails): string | undefined {
  const { url, statusCode, responseHeaders = {} } = response;
  if (statusCode < 300 || statusCode >= 400) return undefined;
  const names = Object.keys(responseHeaders);
  const [location] = responseHeaders[names.find((name) => /^location$/i.test(name)) ?? ''] ?? [];
  return location === undefined ? undefined : URL.parse(location, url)?.href;
}
