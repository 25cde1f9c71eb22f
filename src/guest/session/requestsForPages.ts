/** Requests that the application itself sends because a page wants them: each carries that page's rights. */
import type { Session } from 'electron';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';

interface AskingPage {
  origin: string;
  signal: AbortSignal;
}

/** The addresses of such requests that are under way. */
const underWay = new Set<URL>();

/**
 * Fetches an address that a page has named. Only the page's own origin gets cookies: with them the page could
 * act as the user on any other site. A redirect isn't followed, but returned.
 */
export async function fetchForPage(
  session: Session,
  url: string,
  { origin, signal }: AskingPage,
): Promise<Response> {
  const address = new URL(url);
  underWay.add(address);
  try {
    const request = new Request(url, { headers: { origin }, signal });
    return await fetchWithoutFollowing(url, request, session);
  } finally {
    underWay.delete(address);
  }
}

/** Whether such a request is under way to a server, which Electron names by its host and port. */
export const isAskedForPage = (server: string): boolean =>
  [...underWay].some(({ hostname }) => server.includes(hostname));
