import type { WebContents } from 'electron';
import { isGuestAgentControlled } from './agentControl.ts';
import { configuredWebviewOf } from './configuredGuests.ts';
import { resolveOpenerWebContents } from './popups/popupDownloads.ts';

/**
 * Whether the page is shown to its user, and neither an agent nor a remote viewer drives it. Only then may it
 * bring up questions, or use what is in the room. Who drives a guest drives its popups, but those are windows
 * of their own, which stay when the guest's tab is hidden.
 */
export function isBeforeItsUser(page: WebContents): boolean {
  const opener = resolveOpenerWebContents(page);
  const guest = opener ?? page;
  const tab = configuredWebviewOf(guest)?.getTab?.();
  const isShown = !tab || tab.visible || opener !== undefined;
  return isShown && !tab?.remoteControlActive && !isGuestAgentControlled(guest.id);
}
