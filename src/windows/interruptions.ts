import type { WebContents } from 'electron';
import { atMostIn } from '../util/rateLimits.ts';
import { isRemoteContents } from './backends.ts';
import { resolveHubWindowFromWebContents } from './registry.ts';

/** How often something may come up before the user for which a page needs no click of theirs. */
export const interruptionLimit = () => atMostIn(60_000, 10);

/** The same for a page whose user may want more: one thing for each of their clicks doesn't count. */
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

/** An SSH host's page in a window that its user has left. It could call them back by what it brings up. */
const isHostInBackground = (page: WebContents) =>
  isRemoteContents(page) && !resolveHubWindowFromWebContents(page)?.isFocused();

/** The same for many pages, each by itself. */
export const interruptionLimits = () => limitEachPage(interruptionLimitOf);

/** Gives every page a limit of its own. */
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

/** How often the page's user has clicked so far, or pressed what has the focus. */
function clicksOf(page: WebContents): { count: number } {
  const known = clicksByPage.get(page);
  if (known) return known;
  const clicks = { count: 0 };
  clicksByPage.set(page, clicks);
  // Unlike "input-event" they tell of all frames.
  page.on('before-mouse-event', (_event, { type }) => {
    if (type === 'mouseDown') clicks.count++;
  });
  page.on('before-input-event', (_event, { type, key }) => {
    if (type === 'keyDown' && (key === 'Enter' || key === ' ')) clicks.count++;
  });
  return clicks;
}
