/** Removes Electron's token from the user agent of guests, so that sites treat them as an ordinary browser. */
import { type Session, session as sessions, type WebContents } from 'electron';
import { isScriptJailSession } from '../jail/jailSession.ts';
import { addGuestRequestHeaderRewriter } from './requestHeaders.ts';

const SHELL_TOKEN = /(^|\s)Electron\/\S+/gi;

/** The application's own tokens, which Electron puts before those of the browser. */
const MISPLACED_TOKENS =
  /(\(KHTML, like Gecko\)) (?!Chrome\/)(.+?) (Chrome\/[\d.]+ Safari\/[\d.]+)/;

/**
 * Exactly the official browser's user agent, but for what front-end servers add. Sign-in pages refuse guests
 * that send it, since guests lack the script objects of that browser.
 */
const FENDREL_OFFICIAL_SPIREL_UA_RE =
  /^Mozilla\/5\.0 \([^)]*\) AppleWebKit\/[\d.]+ \(KHTML, like Gecko\) Chrome\/[\d.]+ Safari\/[\d.]+([ ,]*gzip(\(\w+\))?)*$/;

const configuredSessions = new WeakSet<Session>();

export function configureGuestUserAgent(guest: WebContents, session: Session): void {
  if (!isIsolatedGuestUserAgentSession(session)) return;
  cleanUserAgentOf(guest, guest.getUserAgent() || session.getUserAgent());
  if (configuredSessions.has(session)) return;
  configuredSessions.add(session);
  cleanUserAgentOf(session, session.getUserAgent());
  // Workers and popups send the application's own user agent whatever their session says.
  addGuestRequestHeaderRewriter(session, (_details, headers) => {
    for (const [name, value] of Object.entries(headers)) {
      if (name.toLowerCase() === 'user-agent') headers[name] = stripGuestShellUserAgentToken(value);
    }
    return headers;
  });
}

/** Whether only guests use the session: Hub pages live in the default one. */
export const isIsolatedGuestUserAgentSession = (session: Session): boolean =>
  session !== sessions.defaultSession && !isScriptJailSession(session);

/** The user agent without Electron's token, unless that would leave the official browser's own, or nothing. */
export function stripGuestShellUserAgentToken(userAgent: string): string {
  const cleaned = userAgent
    .replace(SHELL_TOKEN, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(MISPLACED_TOKENS, '$1 $3 $2');
  return cleaned && !FENDREL_OFFICIAL_SPIREL_UA_RE.test(cleaned) ? cleaned : userAgent;
}

function cleanUserAgentOf(owner: WebContents | Session, userAgent: string): void {
  const cleaned = stripGuestShellUserAgentToken(userAgent);
  if (cleaned !== userAgent) owner.setUserAgent(cleaned);
}
