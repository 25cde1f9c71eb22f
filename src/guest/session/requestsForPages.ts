/** Requests that the application itself sends because a page wants them: each carries that page's rights. */
import type { Session } from 'electron';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';

interface AskingPage {
  origin: string;
  signal: AbortSignal;
}

/**
 * Fetches an address that a page has named. Only the page's own origin gets cookies: with them the page could
 * act as the user on any other site. A redirect isn't followed, but returned.
 */
export const fetchForPage = (
  session: Session,
  url: string,
  { origin, signal }: AskingPage,
): Promise<Response> =>
  fetchWithoutFollowing(url, new Request(url, { headers: { origin }, signal }), session);
