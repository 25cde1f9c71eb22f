import { session } from 'electron';
import { fetchWithoutFollowing } from './fetchWithoutFollowing.ts';

/** The statuses that browsers take for a redirect: 300, 304 and 305 are none. */
const REDIRECT_STATUSES: readonly number[] = [301, 302, 303, 307, 308];

/** Base URLs of the sidecars by the host of their `plugin://` addresses, in lower case. */
const extensionAuthorities = new Map<string, string>();

/** Sidecars that failed last time. Their pages may ask again and again. */
const failing = new Set<string>();

/** Replaces the whole list. URL parsers lower-case hosts, so the page's spelling can't be kept. */
export function setExtensionAuthorities(authorities: Readonly<Record<string, string>>): void {
  extensionAuthorities.clear();
  for (const [authority, sidecarUrl] of Object.entries(authorities)) {
    extensionAuthorities.set(authority.toLowerCase(), sidecarUrl);
  }
}

/** Shows a sidecar's own web server, on the loopback address, as `plugin://<authority>/…`. */
export async function handlePluginRequest(request: Request): Promise<Response> {
  const { host, pathname, search } = new URL(request.url);
  const sidecarUrl = extensionAuthorities.get(host.toLowerCase());
  if (!sidecarUrl) return new Response(null, { status: 404 });
  // Put together as text: a path that begins with two slashes would resolve to another host.
  const target = new URL(sidecarUrl).origin + pathname + search;
  try {
    // Cookies know no ports: in one session each sidecar would get, and replace, those of all others.
    const cookies = session.fromPartition(`sidecar-${host.toLowerCase()}`);
    const answer = await fetchWithoutFollowing(target, request, cookies);
    failing.delete(sidecarUrl);
    return pluginResponse(answer, target, request.url);
  } catch (error) {
    // Without the query, which can hold a token.
    const address = target.replace(/\?.*/s, '').slice(0, 500);
    if (!failing.has(sidecarUrl)) console.error(`Failed to proxy request to ${address}:`, error);
    failing.add(sidecarUrl);
    return new Response(null, { status: 500 });
  }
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
    const { origin, pathname } = asked;
    console.warn(
      `plugin:// follows redirects only within the sidecar's origin: ${origin}${pathname} sent another`,
    );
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

/** Whether a fetch with manual redirects ended in one. Electron's own reports it as an error. */
export function isManualRedirect(outcome: unknown): boolean {
  if (outcome instanceof Response) return outcome.type === 'opaqueredirect';
  return outcome instanceof Error && /redirect was cancelled/i.test(outcome.message);
}
