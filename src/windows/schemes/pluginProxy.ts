import { createHash } from 'node:crypto';
import { type Session, session } from 'electron';
import { atMostIn } from '../../util/rateLimits.ts';
import { fetchWithoutFollowing } from './fetchWithoutFollowing.ts';
import { takeConnection } from './takeConnection.ts';

/** The statuses that browsers take for a redirect: 300, 304 and 305 are none. */
const REDIRECT_STATUSES: readonly number[] = [301, 302, 303, 307, 308];

const MAX_LOGGED_ADDRESS = 500;
/** Limits the warnings about redirects, which pages can cause as often as they like. */
const mayTellOfRedirect = atMostIn(60_000, 10);

interface Sidecar {
  url: string;
  /** The last request failed, and was logged. */
  isFailing: boolean;
}

/** By the host of their `plugin://` addresses, in lower case. */
const sidecars = new Map<string, Sidecar>();

/** Replaces the whole list. URL parsers lower-case hosts, so the page's spelling can't be kept. */
export function setExtensionAuthorities(authorities: Readonly<Record<string, string>>): void {
  sidecars.clear();
  for (const [authority, url] of Object.entries(authorities)) {
    sidecars.set(authority.toLowerCase(), { url, isFailing: false });
  }
}

/** Shows a sidecar's own web server, on the loopback address, as `plugin://<authority>/…`. */
export async function handlePluginRequest(request: Request): Promise<Response> {
  const { host, pathname, search } = new URL(request.url);
  const authority = host.toLowerCase();
  const sidecar = sidecars.get(authority);
  if (!sidecar) return new Response(null, { status: 404 });
  let address = sidecar.url;
  try {
    // Put together as text: a path that begins with two slashes would resolve to another host.
    const { origin } = new URL(sidecar.url);
    address = origin + pathname;
    using connection = takeConnection(origin, request.method);
    const ownSession = sessionOf(authority);
    const { signal } = connection;
    const answer = await fetchWithoutFollowing(address + search, request, ownSession, {}, signal);
    sidecar.isFailing = false;
    return pluginResponse(answer, address + search, request.url);
  } catch (error) {
    // Pages ask again and again. The query can hold a token.
    if (!sidecar.isFailing) {
      console.error(`Failed to proxy request to ${address.slice(0, MAX_LOGGED_ADDRESS)}:`, error);
    }
    sidecar.isFailing = true;
    return new Response(null, { status: 500 });
  }
}

/** Cookies know no ports: in one session each sidecar would get, and replace, those of all others. */
function sessionOf(authority: string): Session {
  const name = createHash('sha256').update(authority).digest('hex').slice(0, 16);
  return session.fromPartition(`persist:sidecar-${name}`);
}

/** What the frame gets. It follows redirects itself, so that its relative links stay right. */
export function pluginResponse(answer: Response, target: string, frameUrl: string): Response {
  const { status, statusText } = answer;
  const location = answer.headers.get('location');
  if (!REDIRECT_STATUSES.includes(status) || location === null) return answer;
  answer.body?.cancel().catch(() => {});
  const asked = new URL(target);
  const redirect = URL.parse(location, target);
  if (redirect?.origin !== asked.origin) {
    if (mayTellOfRedirect()) {
      const address = (asked.origin + asked.pathname).slice(0, MAX_LOGGED_ADDRESS);
      console.warn(
        `plugin:// follows redirects only within the sidecar's origin: ${address} sent another`,
      );
    }
    return new Response(null, { status: 502 });
  }
  const { protocol, host } = new URL(frameUrl);
  const headers = new Headers(answer.headers);
  // Absolute, as a path of two slashes would name another authority.
  headers.set(
    'location',
    `${protocol}//${host}${redirect.pathname}${redirect.search}${redirect.hash}`,
  );
  return new Response(null, { status, statusText, headers });
}
