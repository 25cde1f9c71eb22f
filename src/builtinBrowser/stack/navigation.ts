/** Navigation of a tab by its user, an agent or a remote viewer. */
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import { isUserInControl, markChosenByUser } from '../../guest/userInControl.ts';
import { unexpected } from '../../util/unexpected.ts';
import { within } from '../../util/within.ts';
import type { StackedTab } from './stackedTab.ts';

const LOAD_TIMEOUT_MS = 30_000;

export type HistoryDirection = 'back' | 'forward';

/** Goes back or forward. False if there is nowhere to go. */
export function moveInHistory({ entry }: StackedTab, direction: HistoryDirection): boolean {
  const { guest, crashed } = entry;
  if (crashed || guest.isCrashed()) return false;
  const history = guest.navigationHistory;
  try {
    if (direction === 'back' && history.canGoBack()) history.goBack();
    else if (direction === 'forward' && history.canGoForward()) history.goForward();
    else return false;
    return true;
  } catch (error) {
    unexpected(error);
    return false;
  }
}

/** Whether tabs may open the address. Some sign-ins belong into the system's browser. */
export const mayOpen = (url: string): boolean =>
  !isExternalOnlyAuthUrl(url) && validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed;

/** Loads an address. Returns whether tabs may open it, also when the load fails. */
export async function openAddress(tab: StackedTab, url: string): Promise<boolean> {
  const { entry, controller } = tab;
  if (isExternalOnlyAuthUrl(url)) controller.registry.openExternalUrl(url).catch(() => {});
  if (!mayOpen(url)) return false;
  entry.noteNavigation(url);
  if (isUserInControl(entry.guest)) markChosenByUser(entry.guest);
  await within(LOAD_TIMEOUT_MS, entry.guest.loadURL(url)).catch(() => {});
  if (!tab.isLive) return true;
  entry.reveal.settleIfLoaded();
  await tab.viewport.sync().catch(() => {});
  return true;
}
