import type { WebContents } from 'electron';
import { atMostIn } from '../util/rateLimits.ts';
import { isRemoteContents } from './backends.ts';
import { resolveHubWindowFromWebContents } from './registry.ts';

/** Makes a limit of ten interruptions of the user a minute, such as new tabs, downloads and questions. */
export const interruptionLimit = () => atMostIn(60_000, 10);

/** Makes the limit of one page. One interruption after each click or key press of its user doesn't count. */
export function interruptionLimitOf(page: WebContents): () => boolean {
  const isWithin = interruptionLimit();
  const clicks = clicksOf(page);
  let answered = 0;
  return () => {
    const isAsked = clicks.count > answered;
    answered = clicks.count;
    return isAsked || (!isHostInBackground(page) && isWithin());
  };
}

/** Whether this is an SSH host's page whose window has no focus. It may not call its user back. */
const isHostInBackground = (page: WebContents) =>
  isRemoteContents(page) && !resolveHubWindowFromWebContents(page)?.isFocused();

/** Makes a limit that counts the interruptions by each page, like `interruptionLimitOf`. */
export const interruptionLimitPerPage = () => limitEachPage(interruptionLimitOf);

/** Makes a rate limit that counts each page by itself. */
export function limitEachPage(
  newLimit: (page: WebContents) => () => boolean,
): (page: WebContents) => boolean {
  const limits = new WeakMap<WebContents, () => boolean>();
  return (page) => {
    const isWithin = limits.get(page) ?? newLimit(page);
    limits.set(page, isWithin);
    return isWithin();
  };
}

const clicksByPage = new WeakMap<WebContents, { count: number }>();

/** Counts the user's clicks in the page, and presses of Enter and Space, which click the focused button. */
function clicksOf(page: WebContents): { count: number } {
  const known = clicksByPage.get(page);
  if (known) return known;
  const clicks = { count: 0 };
  clicksByPage.set(page, clicks);
  // Unlike "input-event", these two events also come for embedded frames.
  page.on('before-mouse-event', (_event, { type }) => {
    if (type === 'mouseDown') clicks.count++;
  });
  page.on('before-input-event', (_event, { type, key }) => {
    if (type === 'keyDown' && (key === 'Enter' || key === ' ')) clicks.count++;
  });
  return clicks;
}
