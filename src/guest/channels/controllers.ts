/** The modules that answer the Hub page's calls about its guests. */
import { deviceChooserController } from '../devices/deviceChooser.ts';
import { guestDialogController } from '../dialogs/guestDialogController.ts';
import { setGuestAgentControlled, setGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import {
  cancelTrackedWebviewDownload,
  openTrackedWebviewDownload,
  resolveTrackedWebviewDownload,
  showTrackedWebviewDownloadInFolder,
} from '../downloads/trackedDownloads.ts';
import { guestFileChooserController } from '../files/guestFileChooserController.ts';
import { guestFrameBridge } from '../frames/guestFrameBridge.ts';
import { scriptJail } from '../jail/scriptJail.ts';
import { guestNetworkController } from '../network/guestNetworkController.ts';
import { guestWebMcpController } from '../pageTools/guestWebMcpController.ts';
import { guestPromptController } from '../prompts/guestPromptController.ts';
import { executeScriptInIsolatedWorldWhenReady } from '../scripts/isolatedWorlds.ts';

/** Measures the memory of guests, as the registry of tabs does to evict them. */
export interface GuestMemory {
  /**
   * A guest may be absent from the map, in which case `get` gives `undefined`; callers must not
   * take that for zero bytes.
   */
  computeGuestMemoryBytes(guests: GuestProcess[]): ReadonlyMap<number, number>;
}

export interface GuestProcess {
  webContentsId: number;
  /**
   * Optional, so an implementation has to cope with guests whose process id isn't given.
   */
  pid?: number;
}

/**
 * Derived from the object below, so a member added or removed there changes this type with it, and
 * there is no second list to maintain.
 */
export type GuestControllers = typeof guestControllers;

/**
 * Holds the imported functions and controllers themselves, without wrappers. The shorthand makes
 * each import's name its key, so renaming an import also renames what users of `GuestControllers`
 * must call. The `downloads` group joins functions from two modules.
 */
export const guestControllers = {
  downloads: {
    setGuestDownloadDirectory,
    setGuestAgentControlled,
    openTrackedWebviewDownload,
    showTrackedWebviewDownloadInFolder,
    cancelTrackedWebviewDownload,
    resolveTrackedWebviewDownload,
  },
  guestDialogController,
  guestPromptController,
  deviceChooserController,
  guestFileChooserController,
  executeScriptInIsolatedWorldWhenReady,
  guestFrameBridge,
  guestNetworkController,
  guestWebMcpController,
  scriptJail,
};
