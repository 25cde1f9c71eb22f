import type { StorageManager } from '../../../store/storageManager.ts';
import { isRecord } from '../../../util/isRecord.ts';
import { keyOfHost, type NamedHost, uniqueHosts } from '../namedHost.ts';

/** Key of the list in the main store. */
const RECENT_KEY = 'ssh.recentConnections';
/** Key of the host names for earlier releases, which may use the same store. */
const RECENT_HOSTS_KEY = 'ssh.recentHosts';
/** Key under which earlier releases keep the config file of each host. */
const RECENT_CONFIG_FILES_KEY = 'ssh.recentConfigFiles';
const MAX_RECENT = 10;

type Storage = Pick<StorageManager, 'getItems' | 'updateItems'>;
/** Returns the new list, or undefined to leave the list as it is. */
type Change = (recent: NamedHost[]) => NamedHost[] | undefined;

/** The hosts that the user has connected to, the latest first. */
export class RecentSshHosts {
  readonly #storage: Storage;
  /** The running save. The next one waits for it, since it reads the list first. */
  #saving: Promise<void> = Promise.resolve();

  constructor(storage: Storage) {
    this.#storage = storage;
  }

  /** The list in the format of each release of the Hub page. */
  async list() {
    const recent = await this.#read();
    // The latest entry of a host decides, also if it has no config file.
    const files = new Map(recent.toReversed().map(({ host, configFile }) => [host, configFile]));
    return {
      recent,
      recentHosts: hostsOf(recent),
      recentConfigFiles: Object.fromEntries([...files].filter(([, file]) => file !== undefined)),
    };
  }

  /** Adds a host. Only logs errors: a connect shouldn't fail because its entry can't be saved. */
  remember(host: string, configFile?: string): void {
    const entry = configFile === undefined ? { host } : { host, configFile };
    this.#update((recent) => [entry, ...recent]).catch((error) =>
      console.warn('[SSH] Could not save the recent hosts:', error),
    );
  }

  forget(host: string, configFile?: string): Promise<void> {
    const forgotten = keyOfHost({ host, configFile });
    return this.#update((recent) => {
      const rest = recent.filter((entry) => keyOfHost(entry) !== forgotten);
      return rest.length < recent.length ? rest : undefined;
    });
  }

  #update(change: Change): Promise<void> {
    const saved = this.#saving.then(async () => {
      const changed = change(await this.#read());
      if (!changed) return;
      const recent = newest(changed);
      await this.#storage.updateItems({
        [RECENT_KEY]: JSON.stringify(recent),
        [RECENT_HOSTS_KEY]: JSON.stringify(hostsOf(recent)),
      });
    });
    this.#saving = saved.catch(() => {});
    return saved;
  }

  async #read(): Promise<NamedHost[]> {
    const items = await this.#storage.getItems();
    const parse = (key: string): unknown => {
      try {
        return JSON.parse(items[key] ?? 'null');
      } catch (error) {
        console.warn(`[SSH] Ignoring the unreadable ${key}:`, error);
        return null;
      }
    };
    const recent = parse(RECENT_KEY);
    if (Array.isArray(recent)) return newest(recent.flatMap(toRecent));
    const hosts = parse(RECENT_HOSTS_KEY);
    const files = parse(RECENT_CONFIG_FILES_KEY);
    const fileOf = (host: unknown) =>
      isRecord(files) && Object.hasOwn(files, String(host)) ? files[String(host)] : undefined;
    const known = Array.isArray(hosts) ? hosts : [];
    return newest(
      known.flatMap((host) => {
        const configFile = fileOf(host);
        return toRecent(typeof configFile === 'string' ? { host, configFile } : { host });
      }),
    );
  }
}

const hostsOf = (recent: NamedHost[]) => [...new Set(recent.map(({ host }) => host))];

const newest = (recent: NamedHost[]) => uniqueHosts(recent).slice(0, MAX_RECENT);

/** Parses one stored entry. Returns an empty array if it is invalid. */
function toRecent(stored: unknown): NamedHost[] {
  if (!isRecord(stored) || typeof stored.host !== 'string') return [];
  const { host, configFile } = stored;
  if (!('configFile' in stored)) return [{ host }];
  return typeof configFile === 'string' ? [{ host, configFile }] : [];
}
