import type { Session } from 'electron';
import type { FaviconResolution } from '../../windows/favicons/faviconStore.ts';

/** Fetches an icon in the guest's session, if the page may have it. Never rejects. */
export async function fetchFaviconCandidateInMain(
  _session: Session,
  _candidateUrl: string,
  _documentOrigin: string | undefined,
): Promise<FaviconResolution | undefined> {
  return undefined;
}
