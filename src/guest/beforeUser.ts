import type { WebContents } from 'electron';
import { isGuestAgentControlled } from './agentControl.ts';
import { configuredWebviewOf } from './configuredGuests.ts';
import { resolveOpenerWebContents } from './popups/popupDownloads.ts';

/**
 * Whether the page is shown to its user, and neither an agent nor a remote viewer drives it. Only then may a
 * page bring up questions, or use what is in the room.
 */
export const isBeforeItsUser = (page: WebContents): boolean => isShown(page) && !isDriven(page);

/** Whether the page would be before its user if only its tab were shown. */
export const isHiddenFromItsUser = (page: WebContents): boolean =>
  !isShown(page) && !isDriven(page);

/** A popup is a window of its own, which may stay when the tab that opened it is hidden. */
const isShown = (page: WebContents) =>
  resolveOpenerWebContents(page) !== undefined || (tabOf(page)?.visible ?? true);

/** Whoever drives a tab drives its popups, too. */
function isDriven(page: WebContents): boolean {
  const guest = resolveOpenerWebContents(page) ?? page;
  return isGuestAgentControlled(guest.id) || (tabOf(guest)?.remoteControlActive ?? false);
}

const tabOf = (guest: WebContents) => configuredWebviewOf(guest)?.getTab?.();
