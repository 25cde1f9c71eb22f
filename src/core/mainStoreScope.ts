import { SHARED_WITH_HOSTS } from '../store/settingsService.ts';
import { isLocalAppWindow } from '../windows/backends.ts';
import type { ChangeScope } from './publishToHubPages.ts';

/** Sends changes of the main store to local pages, but to those of SSH hosts only changes of shared settings. */
export const mainStoreScope: ChangeScope = (window, changes) => {
  if (isLocalAppWindow(window)) return changes;
  const isShared = ([key]: [string, unknown]) => SHARED_WITH_HOSTS.includes(key);
  return Object.fromEntries(Object.entries(changes).filter(isShared));
};
