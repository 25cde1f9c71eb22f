/** The Electron session of the capture page, which can load nothing but that page. */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import {
  type MediaAccessPermissionRequest,
  type PermissionRequest,
  type Session,
  session,
} from 'electron';
import { getPageScriptPath } from '../../util/paths.ts';
import { BROWSER_STREAM_SCHEME } from '../../windows/schemes/customSchemes.ts';

/** In memory only, and random, so that no embedded view of a Hub page can use the session. */
const BROWSER_STREAM_PARTITION = `${BROWSER_STREAM_SCHEME}-${randomUUID()}`;
export const CAPTURE_PAGE_URL = `${BROWSER_STREAM_SCHEME}://capture/`;
const SCRIPT_NAME = 'capture.js';
const BROWSER_STREAM_CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "connect-src 'none'",
  "img-src 'none'",
  "style-src 'none'",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
].join('; ');

const PAGE = `<!doctype html><meta charset="utf-8"><title>Browser Stream Capture</title>
<script src="${SCRIPT_NAME}"></script>`;

const ROUTES: Readonly<Record<string, { type: string; body: () => string }>> = {
  [CAPTURE_PAGE_URL]: { type: 'text/html', body: () => PAGE },
  [CAPTURE_PAGE_URL + SCRIPT_NAME]: {
    type: 'text/javascript',
    body: () => readFileSync(getPageScriptPath('capturePage'), 'utf8'),
  },
};

let captureSession: Session | undefined;
let isCreating = false;

/** Whether this is the capture page's session, which the rules for other sessions must leave alone. */
export const isBrowserStreamSession = (other: Session): boolean =>
  isCreating || other === captureSession;

/** The session, created at the first call. */
export function getCaptureSession(): Session {
  if (captureSession) return captureSession;
  isCreating = true;
  try {
    captureSession = session.fromPartition(BROWSER_STREAM_PARTITION);
  } finally {
    isCreating = false;
  }
  captureSession.setPermissionCheckHandler(() => false);
  captureSession.setPermissionRequestHandler((_page, permission, answer, details) =>
    answer(isAllowedCaptureMediaPermissionRequest(permission, details)),
  );
  captureSession.webRequest.onBeforeRequest(({ url }, answer) =>
    answer({ cancel: !Object.hasOwn(ROUTES, url) }),
  );
  captureSession.protocol.handle(BROWSER_STREAM_SCHEME, handleBrowserStreamProtocolRequest);
  return captureSession;
}

/** Whether the capture page asks to capture a tab, and not for a camera. */
function isAllowedCaptureMediaPermissionRequest(
  permission: string,
  details: PermissionRequest | MediaAccessPermissionRequest,
): boolean {
  const { mediaTypes } = details as MediaAccessPermissionRequest;
  return (
    permission === 'display-capture' &&
    details.isMainFrame &&
    details.requestingUrl === CAPTURE_PAGE_URL &&
    mediaTypes?.join() === 'video'
  );
}

function handleBrowserStreamProtocolRequest({ method, url }: Request): Response {
  if (method !== 'GET') return new Response(null, { status: 405 });
  const route = Object.hasOwn(ROUTES, url) ? ROUTES[url] : undefined;
  if (!route) return new Response(null, { status: 404 });
  return new Response(route.body(), {
    headers: {
      'Content-Type': `${route.type}; charset=utf-8`,
      'Content-Security-Policy': BROWSER_STREAM_CSP,
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': 'no-store',
    },
  });
}
