import { join } from 'node:path';
import type { WebContents } from 'electron';
import { SettingKey, SHARED_WITH_HOSTS } from '../../store/settingsService.ts';
import {
  type Changes,
  type Items,
  StorageFullError,
  StorageManager,
} from '../../store/storageManager.ts';
import { isRecord } from '../../util/isRecord.ts';
import { tokenBucket } from '../../util/rateLimits.ts';
import { remoteBackendOf, remoteBackendOfWindow } from '../../windows/backends.ts';
import { limitEachPage } from '../../windows/interruptions.ts';
import type { PageStore } from '../../windows/ipc/storageHandlers.ts';
import { publishToHubPages } from '../../windows/publishToHubPages.ts';

const HOST_ID_RE = /^[a-f0-9]{12}$/;
const MAX_HOST_ENTRY_BYTES = 256 * 1024;
/** Size of a host's store file, and of all entries of one update together. */
const MAX_HOST_STORE_BYTES = 1024 * 1024;
/** Entries in one update. The size limit doesn't count deletions. */
const MAX_CHANGES = 10_000;
/** Storage calls that a page may make at once. Each one reads or writes a whole file. */
const STORAGE_CALL_BURST = 20;
/** Storage calls that a page may make per second in the long run. */
const STORAGE_CALLS_PER_SECOND = 10;

/** Shared settings that a host's page may also change. */
const SETTABLE: readonly string[] = [SettingKey.RUN_IN_BACKGROUND, SettingKey.KEEP_COMPUTER_AWAKE];
const SETTABLE_VALUES: readonly unknown[] = ['true', 'false', null];

interface HostStoresOptions {
  /** Folder for the store files of all hosts. */
  folder: string;
  mainStore: Pick<StorageManager, 'getItems' | 'updateItems'>;
}

/** Keeps a separate store for the pages of each host. Of the main store, these pages see only the shared settings. */
export class HostStores {
  readonly #options: HostStoresOptions;
  readonly #stores = new Map<string, StorageManager>();
  readonly #mayCall = limitEachPage(() =>
    tokenBucket(STORAGE_CALLS_PER_SECOND, STORAGE_CALL_BURST),
  );

  constructor(options: HostStoresOptions) {
    this.#options = options;
  }

  /** The store of an SSH window's page. Undefined for local pages. */
  forSender(sender: WebContents): PageStore | undefined {
    const backend = remoteBackendOf(sender);
    if (!backend) return undefined;
    const { hostId } = backend;
    const requireCall = () => {
      if (!this.#mayCall(sender)) throw new Error('Too many storage calls');
    };
    return {
      getItems: async () => {
        requireCall();
        return this.#read(this.#storeOf(hostId));
      },
      updateItems: async (changes) => {
        requireCall();
        await this.#write(this.#storeOf(hostId), changes);
      },
    };
  }

  /** Resolves once all updates so far have been saved, or have failed. */
  async saved(): Promise<void> {
    await Promise.all(Array.from(this.#stores.values(), (store) => store.saved()));
  }

  #storeOf(hostId: string): StorageManager {
    // The id becomes part of a file name.
    if (!HOST_ID_RE.test(hostId)) throw new Error(`Invalid SSH host id: ${JSON.stringify(hostId)}`);
    const { folder } = this.#options;
    const store =
      this.#stores.get(hostId) ??
      new StorageManager({
        storagePath: join(folder, `app_storage.ssh-${hostId}.json`),
        maxBytes: MAX_HOST_STORE_BYTES,
        publish: publishToHubPages((window, changes) =>
          remoteBackendOfWindow(window)?.hostId === hostId ? changes : undefined,
        ),
      });
    this.#stores.set(hostId, store);
    return store;
  }

  async #read(store: StorageManager): Promise<Items> {
    const [items, main] = await Promise.all([store.getItems(), this.#options.mainStore.getItems()]);
    for (const key of SHARED_WITH_HOSTS) {
      // An older release may have written a value of its own into the host's store.
      if (main[key] === undefined) delete items[key];
      else items[key] = main[key];
    }
    return items;
  }

  /** Saves to both stores at the same time. An invalid update changes neither. */
  async #write(store: StorageManager, changes: unknown): Promise<void> {
    const { settings, own } = divide(changes);
    const update = (target: Pick<StorageManager, 'updateItems'>, part: Changes) =>
      Object.keys(part).length > 0 ? target.updateItems(part) : undefined;
    const results = await Promise.allSettled([
      update(this.#options.mainStore, settings),
      update(store, own),
    ]);
    const failure = results.find((result) => result.status === 'rejected');
    if (!failure) return;
    if (failure.reason instanceof StorageFullError) throw failure.reason;
    // The file system's error would show the host a path of this computer.
    throw new Error("Couldn't save");
  }
}

/** Divides an update into shared settings and the host's own entries. Settings that it may not change are left out. */
function divide(changes: unknown): { settings: Changes; own: Changes } {
  const settings: [string, string | null][] = [];
  const own: [string, string | null][] = [];
  let total = 0;
  if (!isRecord(changes)) throw new Error('Invalid storage value');
  const entries = Object.entries(changes);
  if (entries.length > MAX_CHANGES) throw new Error('Too many storage changes');
  for (const [key, value] of entries) {
    if (typeof value !== 'string' && value !== null) throw new Error('Invalid storage value');
    if (SHARED_WITH_HOSTS.includes(key)) {
      if (SETTABLE.includes(key) && SETTABLE_VALUES.includes(value)) settings.push([key, value]);
      continue;
    }
    const size = value === null ? 0 : Buffer.byteLength(key) + Buffer.byteLength(value);
    total += size;
    if (size > MAX_HOST_ENTRY_BYTES || total > MAX_HOST_STORE_BYTES) throw new StorageFullError();
    own.push([key, value]);
  }
  return { settings: Object.fromEntries(settings), own: Object.fromEntries(own) };
}
