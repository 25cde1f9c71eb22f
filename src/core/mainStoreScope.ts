import { SHARED_WITH_HOSTS } from '../store/settingsService.ts';
import { isLocalAppWindow } from '../windows/backends.ts';
import type { ChangeScope } from './publishToHubPages.ts';

/** Local windows hear every change of the main store, SSH windows only those of shared settings. */
export const mainStoreScope: ChangeScope = (window, changes) => {
  if (isLocalAppWindow(window)) return changes;
  const isShared = ([key]: [string, unknown]) => SHARED_WITH_HOSTS.includes(key);
  return Object.fromEntries(Object.entries(changes).filter(isShared));
};
