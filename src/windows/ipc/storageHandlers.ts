import type { WebContents } from 'electron';
import type { Changes, Items, StorageManager } from '../../store/storageManager.ts';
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
      // A text would be stored letter by letter.
      if (!isRecord(changes)) throw new Error('Storage changes must be a record');
      return store.updateItems(changes);
    },
    'storage:get-items-sync': (event) => {
      event.returnValue = isLocalHubTopFrame(event) ? storage.getItemsSync() : null;
    },
  };
}

/** Values may be anything: readers also accept a stored boolean. */
function isRecord(value: unknown): value is Changes {
  return Object.prototype.toString.call(value) === '[object Object]';
}
