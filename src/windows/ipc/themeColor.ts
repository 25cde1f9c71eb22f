import type { StorageManager } from '../../store/storageManager.ts';
import { isRemoteContents } from '../backends.ts';
import { getHubWebContents, resolveHubWindowFromWebContents } from '../registry.ts';
import { HUB_SURFACE_COLOR_STORAGE_KEY, setHubCurtainColor } from '../surfaces.ts';
import type { Guard, Handlers } from './registerHandlers.ts';

/** Lets through the Hub page of a local window. */
export const hubPageOnly: Guard = (_channel, { sender, senderFrame }) => {
  if (sender.isDestroyed() || sender.getType() !== 'window' || senderFrame?.parent) {
    throw new Error('Unauthorized WCV IPC caller');
  }
  if (isRemoteContents(sender)) throw new Error('Unauthorized WCV IPC caller: SSH window');
  if (getHubWebContents(resolveHubWindowFromWebContents(sender)) !== sender) {
    throw new Error('Unauthorized WCV IPC window sender');
  }
};

/** A page that changes its theme repaints its window, and colours those that open later. */
export const themeColorHandlers = (storage: StorageManager): Handlers => ({
  'wcv:set-theme-color': async ({ sender }, color) => {
    const painted = setHubCurtainColor(resolveHubWindowFromWebContents(sender), color);
    if (!painted) return false;
    await storage.updateItems({ [HUB_SURFACE_COLOR_STORAGE_KEY]: painted }).catch(() => {});
    return true;
  },
});
