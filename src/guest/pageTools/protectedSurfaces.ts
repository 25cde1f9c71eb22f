/** Pages that may not offer tools to agents. */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import {
  isGuestOnProtectedIdp,
  isProtectedIdentityProviderOriginUrl,
} from '../files/protectedSignIns.ts';
import { isProtectedIdpFrameUrl } from '../frames/framePolicy.ts';
import { liveFramesOf } from '../liveFrames.ts';
import { PROTECTED_PAYMENT_HOSTS } from '../siteLists.ts';
import { isAtOrBelow, isTrustworthyLoopbackHost } from '../urls/hostClasses.ts';
import { extractNormalizedHostname } from '../urls/signInHosts.ts';
import { innerUrlOf } from '../urls/webOrigins.ts';

/** Whether nobody on the way could have changed the page. Takes addresses and origins. */
export function isSecureWebMcpUrl(url: string): boolean {
  const parsed = innerUrlOf(url);
  if (parsed?.protocol === 'https:') return parsed.hostname !== '';
  return parsed?.protocol === 'http:' && isTrustworthyLoopbackHost(parsed.hostname);
}

/** Also when only a frame of the page shows a sign-in or takes payments. */
export const isGuestOnProtectedSurface = (guest: WebContents): boolean =>
  isGuestOnProtectedIdp(guest) ||
  isProtectedUrl(guest.getURL()) ||
  liveFramesOf(guest).some(({ url, origin }) => isProtectedUrl(url) || isProtectedUrl(origin));

/** The same for the frames that the engine names. */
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
