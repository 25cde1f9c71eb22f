/** Decides in which frames an agent may choose files: only in documents of the page's own origin. */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { frameSessionsOf } from '../frameSessions.ts';
import { isOpaqueOrigin } from '../frames/framePolicy.ts';
import { liveFramesOf } from '../liveFrames.ts';
import { extractComparableOrigin, getGuestMainOrigin } from '../urls/comparableOrigins.ts';
import { isGuestOnProtectedIdp, isProtectedIdentityProviderOriginUrl } from './protectedSignIns.ts';

export interface AllowedChooserFrame {
  /** The loader id of the page's document. */
  loaderId: string;
  /** The origin that the page shares with all frames down to this one. */
  origin: string;
  frameUrl: string;
}

/** Undefined if the frame, or one around it, is of another origin or a sign-in page. Never rejects. */
export async function verifySameOriginChooserFrame(
  guest: WebContents,
  frameId: string,
): Promise<AllowedChooserFrame | undefined> {
  try {
    return await verify(guest, frameId);
  } catch {
    // The page has gone or moved on.
    return undefined;
  }
}

async function verify(
  guest: WebContents,
  frameId: string,
): Promise<AllowedChooserFrame | undefined> {
  if (isOpaque(guest.mainFrame.origin) || isGuestOnProtectedIdp(guest)) return undefined;
  const { frameTree } = await frameSessionsOf(guest).send('', 'Page.getFrameTree');
  const { loaderId, securityOrigin, url } = frameTree.frame;
  if (isOpaqueOrigin(securityOrigin)) return undefined;
  const origin = extractComparableOrigin(securityOrigin, url) || getGuestMainOrigin(guest);
  const path = findFramePath(frameTree, frameId);
  if (!origin || !path) return undefined;

  const opaqueUrls = opaqueUrlsOf(guest);
  const isAllowed = path.every(
    (frame, depth) =>
      !isProtectedIdentityProviderOriginUrl(frame.url) &&
      !isProtectedIdentityProviderOriginUrl(frame.securityOrigin) &&
      (depth === 0 ||
        (!opaqueUrls.has(comparableUrl(frame.url)) &&
          extractComparableOrigin(frame.securityOrigin, frame.url) === origin)),
  );
  const frameUrl = path.findLast((frame) => frame.url.trim() !== '')?.url ?? '';
  return isAllowed ? { loaderId, origin, frameUrl } : undefined;
}

/** The frames from the main frame down to the one with that id. */
function findFramePath(
  { frame, childFrames = [] }: Protocol.Page.FrameTree,
  id: string,
): Protocol.Page.Frame[] | undefined {
  if (frame.id === id) return [frame];
  for (const child of childFrames) {
    const path = findFramePath(child, id);
    if (path) return [frame, ...path];
  }
  return undefined;
}

/**
 * The addresses of frames with an opaque origin. The DevTools protocol reports these, such as sandboxed frames,
 * with the origin of their address; Electron does not.
 */
function opaqueUrlsOf(guest: WebContents): Set<string> {
  const frames = liveFramesOf(guest).filter((frame) => frame !== guest.mainFrame);
  const opaque = frames.filter((frame) => isOpaque(frame.origin));
  return new Set(opaque.map(({ url }) => comparableUrl(url)));
}

const isOpaque = (origin: string) =>
  isOpaqueOrigin(origin) || (origin !== '' && !extractComparableOrigin(origin));

/**
 * The address without its fragment. All blank documents count as one, since their addresses don't tell them
 * apart.
 */
function comparableUrl(url: string): string {
  const plain = url.trim().replace(/#.*$/s, '');
  return /^(about:.*)?$/is.test(plain) ? 'about:' : plain;
}
