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
import { isTrustworthyLoopbackHost, normalizeHostname } from '../urls/hostClasses.ts';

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

function isPaymentUrl(url: string): boolean {
  const host = normalizeHostname(innerUrlOf(url)?.hostname ?? '').replace(/^www\./, '');
  return PROTECTED_PAYMENT_HOSTS.some((known) => host === known || host.endsWith(`.${known}`));
}

function innerUrlOf(url: string): URL | null {
  const parsed = URL.parse(url.trim());
  return parsed?.protocol === 'blob:' ? URL.parse(parsed.pathname) : parsed;
}
