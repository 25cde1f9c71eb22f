import type { StorageManager } from '../../store/storageManager.ts';
import { unexpected } from '../../util/unexpected.ts';
import { resolveHubWindowFromWebContents } from '../registry.ts';
import { HUB_SURFACE_COLOR_STORAGE_KEY, setHubCurtainColor } from '../surfaces.ts';
import type { Handlers } from './channelHandlers.ts';

/** The handler that gives a window the background colour of its page, and saves the colour for new windows. */
export const themeColorHandlers = (storage: StorageManager): Handlers => ({
  'wcv:set-theme-color': async ({ sender }, color) => {
    const painted = setHubCurtainColor(resolveHubWindowFromWebContents(sender), color);
    if (!painted) return false;
    await storage.updateItems({ [HUB_SURFACE_COLOR_STORAGE_KEY]: painted }).catch(unexpected);
    return true;
  },
});
