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

/** A download that the application has a guest begin. */
export class Errand {
  /** Where it is asked for, and where it was sent on to. */
  readonly urls: Set<string>;
  /** Whether it was stopped on its way to another place. */
  isAstray = false;
  readonly #mayLeadTo: (url: string) => boolean;

  constructor(url: string, mayLeadTo: (url: string) => boolean) {
    this.urls = new Set([url]);
    this.#mayLeadTo = mayLeadTo;
  }

  /** Whether it may be sent on. */
  follow(url: string): boolean {
    this.isAstray ||= this.urls.size > MAX_REDIRECTS || !this.#mayLeadTo(url);
    if (!this.isAstray) this.urls.add(url);
    return !this.isAstray;
  }
}

const MAX_REDIRECTS = 20;
/** Nobody tells when one is over. From then on, what the user downloads from there is no errand. */
const ERRAND_LIMIT_MS = 60_000;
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
  setTimeout(() => errands.delete(errand), ERRAND_LIMIT_MS).unref();
  const [url = ''] = errand.urls;
  guest.downloadURL(url, { headers });
}

function watchErrands(session: Session): Set<Errand> {
  const errands = new Set<Errand>();
  errandsOf.set(session, errands);
  addGuestResponseHeaderStep(session, {
    stops(response) {
      const next = response.resourceType === 'other' ? redirectOf(response) : undefined;
      const errand = next && [...errands].findLast(({ urls }) => urls.has(response.url));
      return Boolean(errand && !errand.follow(next));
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
