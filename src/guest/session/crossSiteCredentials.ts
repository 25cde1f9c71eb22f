/**
 * Users' and agents' tabs share their cookies. While an agent owns a page, frames of other sites in it load
 * signed out, so that the agent can neither act as the user there nor change where the user is signed in.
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

/** The headers without new cookies, or undefined if the response may stay as it is. */
export function stripCrossSiteSubframeResponseCookies(
  details: RequestDetails,
  headers: Record<string, string[]>,
): Record<string, string[]> | undefined {
  if (!shouldWithholdCrossSiteCredentials(details)) return undefined;
  const kept = withoutHeaders(headers, CREDENTIAL_RESPONSE_HEADERS);
  return Object.keys(kept).length < Object.keys(headers).length ? kept : undefined;
}

/** Decided for each request, since pages that no agent owns use the same session. */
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
  // Requests of workers have no frame. Their referrer is the worker's script.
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

/** Address of the page that holds the frame. Empty if unknown, which makes every frame a foreign one. */
function topUrlOf({ frame, webContents }: RequestDetails): string {
  const known = frame?.top && documentUrlOf(frame.top);
  if (known) return known;
  return webContents && !webContents.isDestroyed() ? webContents.getURL() : '';
}

/** Origin or address of the frame's document. Empty for a blank one, which belongs to its parent's site. */
function documentUrlOf({ origin, url }: WebFrameMain): string {
  if (origin && origin !== 'null') return origin;
  return /^about:(blank|srcdoc)([?#].*)?$/is.test(url) ? '' : url;
}

const withoutHeaders = <Value>(headers: Record<string, Value>, names: ReadonlySet<string>) =>
  Object.fromEntries(
    Object.entries(headers).filter(([name]) => !names.has(name.toLowerCase())),
  ) as Record<string, Value>;
