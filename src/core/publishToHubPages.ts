import type { BaseWindow, WebContents } from 'electron';
import type { ChangeListener, Changes } from '../store/storageManager.ts';

export interface HubWindows {
  getHubWindows(): readonly BaseWindow[];
  getHubWebContents(window: BaseWindow): WebContents | null | undefined;
}

/** What one window may hear of a saved update; nothing for nothing. */
export type ChangeScope = (window: BaseWindow, changes: Changes) => Changes | undefined;

/** Makes the `publish` of a store: each Hub page is told what the scope lets its window hear. */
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
