/** Requests that the application itself sends because a page wants them: each carries that page's rights. */
import type { Session } from 'electron';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';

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
