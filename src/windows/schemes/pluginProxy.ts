import { createHash } from 'node:crypto';
import { type Session, session } from 'electron';
import { atMostIn } from '../../util/rateLimits.ts';
import { fetchWithoutFollowing } from './fetchWithoutFollowing.ts';
import { takeConnection } from './takeConnection.ts';

/** The status codes that browsers follow to the `Location` header. */
const REDIRECT_STATUSES: readonly number[] = [301, 302, 303, 307, 308];

/** Characters logged of a plug-in's address. */
const MAX_LOGGED_ADDRESS = 500;
/** Limits the warnings about redirects, which pages can cause without end. */
const mayWarnOfRedirect = atMostIn(60_000, 10);

/** A plug-in's own web server on this computer. */
interface Sidecar {
  url: string;
  /** The last request has failed. Further failures in a row aren't logged. */
  isFailing: boolean;
}

/** The plug-ins' servers, by the host of their `plugin://` addresses in lower case. */
const sidecars = new Map<string, Sidecar>();

/** Sets the addresses of all plug-ins' servers, by the host of their `plugin://` addresses. */
export function setExtensionAuthorities(authorities: Readonly<Record<string, string>>): void {
  sidecars.clear();
  for (const [authority, url] of Object.entries(authorities)) {
    sidecars.set(authority.toLowerCase(), { url, isFailing: false });
  }
}

/** Answers a request to `plugin://<authority>/…` from the plug-in's server. */
export async function handlePluginRequest(request: Request): Promise<Response> {
  const { host, pathname, search } = new URL(request.url);
  const authority = host.toLowerCase();
  const sidecar = sidecars.get(authority);
  if (!sidecar) return new Response(null, { status: 404 });
  let address = sidecar.url;
  try {
    // Concatenated, since `new URL` would take a path that begins with two slashes for another host.
    const { origin } = new URL(sidecar.url);
    address = origin + pathname;
    using connection = takeConnection(origin, request.method);
    const ownSession = sessionOf(authority);
    const { signal } = connection;
    const answer = await fetchWithoutFollowing(address + search, request, ownSession, {}, signal);
    sidecar.isFailing = false;
    return pluginResponse(answer, address + search, request.url);
  } catch (error) {
    // Logged without the query, which can hold a token.
    if (!sidecar.isFailing) {
      console.error(`Failed to proxy request to ${address.slice(0, MAX_LOGGED_ADDRESS)}:`, error);
    }
    sidecar.isFailing = true;
    return new Response(null, { status: 500 });
  }
}

/** Each plug-in has its own browsing session. In a shared one their cookies would mix, as cookies ignore ports. */
function sessionOf(authority: string): Session {
  const name = createHash('sha256').update(authority).digest('hex').slice(0, 16);
  return session.fromPartition(`persist:sidecar-${name}`);
}

/** The answer for the page, which follows redirects itself, so that relative links stay right. */
export function pluginResponse(answer: Response, target: string, frameUrl: string): Response {
  const { status, statusText } = answer;
  const location = answer.headers.get('location');
  if (!REDIRECT_STATUSES.includes(status) || location === null) return answer;
  answer.body?.cancel().catch(() => {});
  const asked = new URL(target);
  const redirect = URL.parse(location, target);
  if (redirect?.origin !== asked.origin) {
    if (mayWarnOfRedirect()) {
      const address = (asked.origin + asked.pathname).slice(0, MAX_LOGGED_ADDRESS);
      console.warn(
        `plugin:// follows redirects only within the sidecar's origin: ${address} sent another`,
      );
    }
    return new Response(null, { status: 502 });
  }
  const { protocol, host } = new URL(frameUrl);
  const headers = new Headers(answer.headers);
  // An absolute address, since a path that begins with two slashes would name another host.
  headers.set(
    'location',
    `${protocol}//${host}${redirect.pathname}${redirect.search}${redirect.hash}`,
  );
  return new Response(null, { status, statusText, headers });
}
