/**
 * Users' and agents' tabs share their cookies. While the agent owns a page, frames of other sites in
 * it load signed out: they must neither act as the user there nor change what the user is signed in to.
 */
import type { OnBeforeSendHeadersListenerDetails, Session, WebFrameMain } from 'electron';
import { isGuestAgentOwned } from '../agentControl.ts';
import { isCrossSite } from '../urls/sites.ts';
import { addGuestRequestHeaderRewriter } from './requestHeaders.ts';
import { addGuestResponseHeaderStep } from './responseHeaders.ts';
import { isIsolatedGuestUserAgentSession } from './userAgent.ts';

/** What a request and its response have in common. */
export type RequestDetails = Pick<
  OnBeforeSendHeadersListenerDetails,
  'url' | 'resourceType' | 'frame' | 'referrer' | 'webContentsId' | 'webContents'
>;

const CREDENTIAL_REQUEST_HEADERS: ReadonlySet<string> = new Set(['cookie', 'authorization']);
const CREDENTIAL_RESPONSE_HEADERS: ReadonlySet<string> = new Set(['set-cookie']);

const configuredSessions = new WeakSet<Session>();

export function configureSessionCrossSiteCredentialPolicy(session: Session): void {
  if (configuredSessions.has(session)) return;
  configuredSessions.add(session);
  addGuestResponseHeaderStep(session, { rewrite: stripCrossSiteSubframeResponseCookies });
  if (!isIsolatedGuestUserAgentSession(session)) return;
  addGuestRequestHeaderRewriter(session, stripCrossSiteSubframeRequestCredentials);
}

export const stripCrossSiteSubframeRequestCredentials = (
  details: RequestDetails,
  headers: Record<string, string>,
): Record<string, string> =>
  shouldWithholdCrossSiteCredentials(details)
    ? withoutHeaders(headers, CREDENTIAL_REQUEST_HEADERS)
    : headers;

/** Nothing when the response may stay as it is. */
export function stripCrossSiteSubframeResponseCookies(
  details: RequestDetails,
  headers: Record<string, string[]>,
): Record<string, string[]> | undefined {
  if (!shouldWithholdCrossSiteCredentials(details)) return undefined;
  const kept = withoutHeaders(headers, CREDENTIAL_RESPONSE_HEADERS);
  return Object.keys(kept).length < Object.keys(headers).length ? kept : undefined;
}

/** Asked for each request, since the same session serves pages that the agent doesn't own. */
function shouldWithholdCrossSiteCredentials(details: RequestDetails): boolean {
  if (details.resourceType === 'mainFrame') return false;
  if (!isGuestAgentOwned(details.webContentsId ?? 0)) return false;
  try {
    return isCrossSiteSubframeRequest(details);
  } catch {
    // A frame that went away meanwhile can't be read: better signed out than signed in.
    return true;
  }
}

function isCrossSiteSubframeRequest(details: RequestDetails): boolean {
  const { url, resourceType, frame, referrer } = details;
  const topUrl = topUrlOf(details);
  const isFrameDocument = resourceType === 'subFrame' || resourceType === 'object';
  // Workers have no frame. Whose they are shows in the script that asks.
  if (!frame && !isFrameDocument) {
    return isCrossSite(url, topUrl) && isCrossSite(referrer, topUrl);
  }
  if (isFrameDocument && isCrossSite(url, topUrl)) return true;
  // A frame inside a foreign one is foreign too, wherever it comes from.
  for (let inner = frame; inner?.parent; inner = inner.parent) {
    const documentUrl = documentUrlOf(inner);
    if (documentUrl && isCrossSite(documentUrl, topUrl)) return true;
  }
  return false;
}

/** Empty if nobody knows, which makes every frame foreign. */
function topUrlOf({ frame, webContents }: RequestDetails): string {
  const known = frame?.top && documentUrlOf(frame.top);
  if (known) return known;
  return webContents && !webContents.isDestroyed() ? webContents.getURL() : '';
}

/** Empty for a blank document, which belongs to the site of its parent. */
function documentUrlOf({ origin, url }: WebFrameMain): string {
  if (origin && origin !== 'null') return origin;
  return /^about:(blank|srcdoc)([?#].*)?$/is.test(url) ? '' : url;
}

const withoutHeaders = <Value>(headers: Record<string, Value>, names: ReadonlySet<string>) =>
  Object.fromEntries(
    Object.entries(headers).filter(([name]) => !names.has(name.toLowerCase())),
  ) as Record<string, Value>;
