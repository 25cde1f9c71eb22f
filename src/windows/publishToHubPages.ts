import type { BaseWindow } from 'electron';
import { SHARED_WITH_HOSTS } from '../store/settingsService.ts';
import type { ChangeListener, Changes } from '../store/storageManager.ts';
import { isLocalAppWindow } from './backends.ts';
import { getHubWebContents, getHubWindows } from './registry.ts';

/** The changes of a store that one window's page may get, if any. */
type ChangeScope = (window: BaseWindow, changes: Changes) => Changes | undefined;

/** Makes a store's `publish` function, which sends each Hub page the changes that `scope` allows. */
export function publishToHubPages(scope: ChangeScope): ChangeListener {
  return (changes) => {
    for (const window of getHubWindows()) {
      try {
        const page = getHubWebContents(window);
        if (!page || page.isDestroyed()) continue;
        const heard = scope(window, changes);
        if (heard && Object.keys(heard).length > 0) page.send('storage:changed', heard);
      } catch (error) {
        console.error('Error sending storage changes to a window:', error);
      }
    }
  };
}

/** Sends changes of the main store to local pages, but to those of SSH hosts only changes of shared settings. */
export const mainStoreScope: ChangeScope = (window, changes) => {
  if (isLocalAppWindow(window)) return changes;
  const isShared = ([key]: [string, unknown]) => SHARED_WITH_HOSTS.includes(key);
  return Object.fromEntries(Object.entries(changes).filter(isShared));
};
