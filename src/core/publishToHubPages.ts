import type { BaseWindow, WebContents } from 'electron';
import type { ChangeListener, Changes } from '../store/storageManager.ts';

export interface HubWindows {
  getHubWindows(): readonly BaseWindow[];
  getHubWebContents(window: BaseWindow): WebContents | null | undefined;
}

/** The changes of a store that one window's page may get, if any. */
export type ChangeScope = (window: BaseWindow, changes: Changes) => Changes | undefined;

/** Makes a store's `publish` function, which sends each Hub page the changes that `scope` allows. */
export function publishToHubPages(
  { getHubWindows, getHubWebContents }: HubWindows,
  scope: ChangeScope,
): ChangeListener {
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
