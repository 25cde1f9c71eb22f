import type { Session } from 'electron';
import { isSameOrigin } from '../../../windows/externalLinks.ts';

type Handler<Setter extends 'setPermissionRequestHandler' | 'setPermissionCheckHandler'> =
  NonNullable<Parameters<Session[Setter]>[0]>;
type RequestDetails = Parameters<Handler<'setPermissionRequestHandler'>>[3];
type CheckDetails = Parameters<Handler<'setPermissionCheckHandler'>>[3];

/** Whether a permission request comes from the host's own page and is for the microphone alone. */
export function isOwnMicrophoneRequest(
  permission: string,
  details: RequestDetails,
  ownOrigin: string | undefined,
): boolean {
  const { isMainFrame, requestingUrl } = details;
  if (permission !== 'media' || !isMainFrame || !('mediaTypes' in details)) return false;
  const { mediaTypes, securityOrigin } = details;
  return (
    mediaTypes?.length === 1 &&
    mediaTypes[0] === 'audio' &&
    areOwn([requestingUrl, securityOrigin ?? requestingUrl], ownOrigin)
  );
}

/** Whether a permission check is about the host's own page and the microphone. Chromium gives fewer details for it. */
export function isOwnMicrophoneCheck(
  permission: string,
  requestingOrigin: string,
  details: CheckDetails,
  ownOrigin: string | undefined,
): boolean {
  const { mediaType, isMainFrame, requestingUrl, securityOrigin, embeddingOrigin } = details;
  if (permission !== 'media' || mediaType !== 'audio' || !isMainFrame) return false;
  const named = [requestingUrl, securityOrigin, embeddingOrigin].filter((url) => url !== undefined);
  return areOwn([requestingOrigin, ...named], ownOrigin);
}

const areOwn = (urls: string[], ownOrigin: string | undefined) =>
  ownOrigin !== undefined && urls.every((url) => isSameOrigin(url, ownOrigin));
