import type { WebContents } from 'electron';
import type { Changes, Items, StorageManager } from '../../store/storageManager.ts';
import { isRecord } from '../../util/isRecord.ts';
import { isRemoteContents } from '../backends.ts';
import type { Handlers } from './channelHandlers.ts';
import { isLocalHubTopFrame } from './senders.ts';

/** The store that a page may use: the main store, or that of its SSH host. */
export interface PageStore {
  getItems(): Promise<Items>;
  /** Rejects unless the changes are an object of texts and nulls. */
  updateItems(changes: unknown): Promise<void>;
}

type HostStoreOf = (sender: WebContents) => PageStore | undefined;

/** Handlers by which local pages use the main store, and pages of SSH hosts that of their host. */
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

/** Whether a page's changes hold only texts and nulls. Other values would be stored as they are. */
function areChanges(value: unknown): value is Changes {
  return (
    isRecord(value) &&
    Object.values(value).every((text) => typeof text === 'string' || text === null)
  );
}
