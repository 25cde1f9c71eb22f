import type { WebContents } from 'electron';
import type { Changes, Items, StorageManager } from '../../store/storageManager.ts';
import { isRecord } from '../../util/isRecord.ts';
import { isRemoteContents } from '../backends.ts';
import type { Handlers } from './registerHandlers.ts';
import { isLocalHubTopFrame } from './senders.ts';

/** The main store, or that of an SSH window's host. */
export interface PageStore {
  getItems(): Promise<Items>;
  updateItems(changes: Changes): Promise<void>;
}

type HostStoreOf = (sender: WebContents) => PageStore | undefined;

/** Pages read and change the main store; those of SSH windows only their host's own. */
export function storageHandlers(storage: StorageManager, hostStoreOf: HostStoreOf): Handlers {
  const storageFor = (sender: WebContents): PageStore => {
    const hostStore = hostStoreOf(sender);
    if (hostStore) return hostStore;
    if (isRemoteContents(sender)) throw new Error('Storage is not available in this SSH window');
    return storage;
  };
  return {
    'storage:get-items': ({ sender }) => storageFor(sender).getItems(),
    'storage:update-items': ({ sender }, changes) => {
      const store = storageFor(sender);
      if (!areChanges(changes)) throw new Error('Storage changes must be a record of texts');
      return store.updateItems(changes);
    },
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
