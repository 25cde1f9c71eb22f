import type { WebContents } from 'electron';
import { isGuestAgentControlled } from './agentControl.ts';
import { configuredWebviewOf } from './configuredGuests.ts';
import { resolveOpenerWebContents } from './popups/popupDownloads.ts';

/**
 * Guests whose page an agent or a remote viewer has opened. What such a page then opens by itself isn't the user's
 * choice either, so a guest stays here until its user clicks or types in it, or enters another address.
 */
const openedByOthers = new WeakSet<WebContents>();

export const markOpenedByOther = (page: WebContents) => void openedByOthers.add(guestOf(page));
export const markChosenByUser = (page: WebContents) => void openedByOthers.delete(guestOf(page));
export const isOpenedByOther = (page: WebContents): boolean => openedByOthers.has(guestOf(page));

/**
 * Whether the page is shown to its user, and neither an agent nor a remote viewer drives it. Only then may a
 * page bring up questions, or use what is in the room.
 */
export const isUserInControl = (page: WebContents): boolean => isShown(page) && !isDriven(page);

/** Whether the user would be in control of the page if its tab were shown. */
export const isHiddenFromItsUser = (page: WebContents): boolean =>
  !isShown(page) && !isDriven(page);

/** A popup is a window of its own, which may stay when the tab that opened it is hidden. */
const isShown = (page: WebContents) =>
  resolveOpenerWebContents(page) !== undefined || (tabOf(page)?.visible ?? true);

/** Whether an agent or a remote viewer drives the page. Whoever drives a tab drives its popups, too. */
export function isDriven(page: WebContents): boolean {
  const guest = guestOf(page);
  return isGuestAgentControlled(guest.id) || (tabOf(guest)?.remoteControlActive ?? false);
}

/** The page itself or, for a popup, the guest that has opened it. */
const guestOf = (page: WebContents) => resolveOpenerWebContents(page) ?? page;

const tabOf = (guest: WebContents) => configuredWebviewOf(guest)?.getTab?.();
