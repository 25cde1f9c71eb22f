import type { WebContents } from 'electron';
import type { Changes, Items, StorageManager } from '../../store/storageManager.ts';
import { isRecord } from '../../util/isRecord.ts';
import { isRemoteContents } from '../backends.ts';
import type { Handlers } from './registerHandlers.ts';
import { isLocalHubTopFrame } from './senders.ts';

/** The main store, or that of an SSH window's host. */
export interface PageStore {
  getItems(): Promise<Items>;
  /** Refuses what is no record of texts. */
  updateItems(changes: unknown): Promise<void>;
}

type HostStoreOf = (sender: WebContents) => PageStore | undefined;

/** Pages read and change the main store; those of SSH windows only their host's own. */
export function storageHandlers(storage: StorageManager, hostStoreOf: HostStoreOf): Handlers {
  const mainStore: PageStore = {
    getItems: () => storage.getItems(),
    async updateItems(changes) {
      if (!areChanges(changes)) throw new Error('Storage changes must be a record of texts');
      await storage.updateItems(changes);
    },
  };
  const storageFor = (sender: WebContents): PageStore => {
    const hostStore = hostStoreOf(sender);
    if (hostStore) return hostStore;
    if (isRemoteContents(sender)) throw new Error('Storage is not available in this SSH window');
    return mainStore;
  };
  return {
    'storage:get-items': ({ sender }) => storageFor(sender).getItems(),
    'storage:update-items': ({ sender }, changes) => storageFor(sender).updateItems(changes),
    'storage:get-items-sync': (event) => {
      event.returnValue = isLocalHubTopFrame(event) ? storage.getItemsSync() : null;
    },
  };
}

/** Anything but a text would be stored as it is, and read as something else. */
function areChanges(value: unknown): value is Changes {
  return (
    isRecord(value) &&
    Object.values(value).every((text) => typeof text === 'string' || text === null)
  );
}
