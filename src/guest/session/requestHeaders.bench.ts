/*
 * Measures the header rules without a browser: a fake session catches the one listener that they
 * install, and the loop calls it directly. The same request is sent for a tab that no agent owns,
 * where the credential rule stops at the ownership check, and for an agent's tab, where it also
 * compares sites and drops the cookie.
 */
import type { OnBeforeSendHeadersListenerDetails, Session, WebFrameMain } from 'electron';
import { registerGuestAgentOwnershipPredicate } from '../agentControl.ts';
import { configureSessionCrossSiteCredentialPolicy } from './crossSiteCredentials.ts';
import { configureGuestUserAgent } from './userAgent.ts';

const REQUESTS = 100_000;
const USER_AGENT =
  'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Hub/1.0 Chrome/140.0.0.0 Electron/45.0.0 Safari/537.36';

type Hook = (
  details: OnBeforeSendHeadersListenerDetails,
  answer: (headers: object) => void,
) => void;

/** Time that the rules for guests add to each request of their sessions. */
export function bench(): void {
  let hook: Hook = () => {};
  const webRequest = {
    onBeforeSendHeaders(listener: Hook) {
      hook = listener;
    },
    onHeadersReceived() {},
  };
  const owner = { getUserAgent: () => '', setUserAgent() {} };
  const session = { ...owner, webRequest } as unknown as Session;
  // This has to come first, since the credential policy adds its request rewriter only to a
  // session that already counts as isolated.
  configureGuestUserAgent(owner as never, session);
  configureSessionCrossSiteCredentialPolicy(session);
  registerGuestAgentOwnershipPredicate((id) => id === 2);

  const top = { url: 'https://www.a.test/', origin: 'https://www.a.test', parent: null };
  const parent = { url: 'https://x.a.test/', origin: 'https://x.a.test', parent: top, top };
  const frame = { url: 'https://b.test/', origin: 'https://b.test', parent, top };
  const guests: [name: string, id: number][] = [
    ['a user’s tab', 1],
    ['an agent’s tab', 2],
  ];
  for (const [name, webContentsId] of guests) {
    const start = performance.now();
    for (let id = 0; id < REQUESTS; id++) {
      // Made anew for each request, as rewriters may change the headers that they get. The time
      // therefore includes building these objects.
      const details = {
        id,
        webContentsId,
        url: 'https://b.test/picture.png',
        resourceType: 'image',
        frame: frame as unknown as WebFrameMain,
        requestHeaders: { 'User-Agent': USER_AGENT, Cookie: 'a=1', Accept: '*/*' },
      };
      hook(details as unknown as OnBeforeSendHeadersListenerDetails, () => {});
    }
    const time = performance.now() - start;
    console.log(
      `  ${REQUESTS} requests of ${name}`.padEnd(40),
      `${time.toFixed(0).padStart(6)} ms`,
    );
  }
}
