/** Recognises pages that may not offer tools to agents. */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { isProtectedIdentityProviderOriginUrl } from '../files/protectedSignIns.ts';
import { isProtectedIdpFrameUrl } from '../frames/framePolicy.ts';
import { liveFramesOf } from '../liveFrames.ts';
import { PROTECTED_PAYMENT_HOSTS } from '../siteLists.ts';
import {
  extractNormalizedHostname,
  isAtOrBelow,
  isTrustworthyLoopbackHost,
} from '../urls/hostClasses.ts';
import { innerUrlOf } from '../urls/webOrigins.ts';

/** Whether the address or origin is that of a page that came over https or from this computer. */
export function isSecureWebMcpUrl(url: string): boolean {
  const parsed = innerUrlOf(url);
  if (parsed?.protocol === 'https:') return parsed.hostname !== '';
  return parsed?.protocol === 'http:' && isTrustworthyLoopbackHost(parsed.hostname);
}

/** Whether the guest, or any frame in it, shows a sign-in page or takes payments. */
export const isGuestOnProtectedSurface = (guest: WebContents): boolean =>
  isProtectedUrl(guest.getURL()) ||
  liveFramesOf(guest).some(({ url, origin }) => isProtectedUrl(url) || isProtectedUrl(origin));

/** Whether a frame in a frame tree of the DevTools protocol shows a protected page. */
export const hasProtectedCdpFrame = ({
  frame,
  childFrames = [],
}: Protocol.Page.FrameTree): boolean =>
  isProtectedUrl(frame.url) ||
  isProtectedUrl(frame.securityOrigin) ||
  childFrames.some(hasProtectedCdpFrame);

const isProtectedUrl = (url: string): boolean =>
  isProtectedIdentityProviderOriginUrl(url) || isProtectedIdpFrameUrl(url) || isPaymentUrl(url);

const isPaymentUrl = (url: string): boolean =>
  isAtOrBelow(extractNormalizedHostname(url), PROTECTED_PAYMENT_HOSTS);
