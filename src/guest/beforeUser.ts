import type { WebContents } from 'electron';
import { isGuestAgentControlled } from './agentControl.ts';
import { configuredWebviewOf } from './configuredGuests.ts';
import { resolveOpenerWebContents } from './popups/popupDownloads.ts';

/**
 * Whether the page is shown to its user, and neither an agent nor a remote viewer drives it. Only then may it
 * bring up questions, or use what is in the room. A popup counts as the guest that opened it.
 */
export function isBeforeItsUser(page: WebContents): boolean {
  const guest = resolveOpenerWebContents(page) ?? page;
  const tab = configuredWebviewOf(guest)?.getTab?.();
  const isShown = !tab || (tab.visible && !tab.remoteControlActive);
  return isShown && !isGuestAgentControlled(guest.id);
}
