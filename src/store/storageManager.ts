import { existsSync, readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** Stored texts by key. The object has no prototype, so that pages can use keys such as "constructor". */
export type Items = Record<string, string>;
/** New values by key; null deletes the key. */
export type Changes = Readonly<Record<string, string | null>>;
export type ChangeListener = (changes: Changes) => void;

/** Errors of a rename on Windows while a virus scanner or indexer holds the file open. */
const REPLACE_REFUSED_CODES: readonly unknown[] = ['EPERM', 'EACCES', 'EBUSY'];
const RENAME_RETRY_DELAYS_MS: readonly number[] = [50, 100, 150, 200];

export class StorageFullError extends Error {
  override name = 'StorageFullError';

  constructor() {
    super('Storage is full');
  }
}

interface StorageManagerOptions {
  storagePath: string;
  /** Values for missing keys. They are never written to the file. */
  defaults?: Readonly<Record<string, string | boolean>>;
  /** Largest size of the file, in bytes. */
  maxBytes?: number;
  /** Sends a saved update to the Hub pages. Called before the promise of `updateItems` resolves. */
  publish?: ChangeListener;
}

/** Texts by key, stored in a JSON file. Updates are saved one after the other, each completely or not at all. */
export class StorageManager {
  readonly #storagePath: string;
  readonly #defaults: Readonly<Record<string, string | boolean>>;
  readonly #maxBytes: number;
  readonly #publish: ChangeListener | undefined;
  readonly #listeners = new Set<{ notify: ChangeListener }>();
  #writeChain: Promise<void> = Promise.resolve();
  #writeSeq = 0;
  #renameRefused = false;

  constructor(options: StorageManagerOptions) {
    this.#storagePath = options.storagePath;
    this.#defaults = options.defaults ?? {};
    this.#maxBytes = options.maxBytes ?? Number.POSITIVE_INFINITY;
    this.#publish = options.publish;
  }

  async getItems(): Promise<Items> {
    return this.#withDefaults(await this.getRawItems());
  }

  getItemsSync(): Items {
    try {
      return this.#withDefaults(parseItems(readFileSync(this.#storagePath, 'utf8')) ?? noItems());
    } catch (error) {
      if (!isMissing(error)) console.error('Error reading storage items synchronously:', error);
      return this.#withDefaults(noItems());
    }
  }

  /** The stored items, without defaults. */
  async getRawItems(): Promise<Items> {
    try {
      return (await this.#readRawItems()).items;
    } catch (error) {
      console.error('Error reading storage items:', error);
      return noItems();
    }
  }

  /** Resolves once the changes are on the disk and the listeners have been called. */
  updateItems(changes: Changes): Promise<void> {
    const update = this.#writeChain.then(() => this.#applyChanges(changes));
    this.#writeChain = update.catch((error) => {
      if (!(error instanceof StorageFullError)) {
        console.error('Error updating storage items:', error);
      }
    });
    return update;
  }

  /**
   * Removes temporary files of earlier runs that were killed during a save, unless the store itself is damaged. It
   * waits for running updates, whose temporary files may have the same names.
   */
  removeLeftovers(): Promise<void> {
    this.#writeChain = this.#writeChain.then(() => this.#removeCopies());
    return this.#writeChain;
  }

  /** Resolves once all updates so far have been saved or have failed. */
  saved(): Promise<void> {
    return this.#writeChain;
  }

  onDidChange(listener: ChangeListener): { dispose(): void } {
    const entry = { notify: listener };
    this.#listeners.add(entry);
    return { dispose: () => void this.#listeners.delete(entry) };
  }

  #withDefaults(items: Items): Items {
    for (const [key, value] of Object.entries(this.#defaults)) items[key] ??= String(value);
    return items;
  }

  async #readRawItems(): Promise<{ items: Items; corrupt: boolean }> {
    const text = await fs.readFile(this.#storagePath, 'utf8').catch((error) => {
      if (isMissing(error)) return '';
      throw error;
    });
    try {
      const items = parseItems(text);
      if (items) return { items, corrupt: false };
      console.error('Storage file is not a JSON object:', this.#storagePath);
    } catch (error) {
      console.error('Error parsing storage items:', error);
    }
    return { items: noItems(), corrupt: true };
  }

  async #applyChanges(changes: Changes): Promise<void> {
    const { items, corrupt } = await this.#readRawItems();
    for (const [key, value] of Object.entries(changes)) {
      if (value === null) delete items[key];
      else items[key] = value;
    }
    const text = JSON.stringify(items, null, 2);
    if (Buffer.byteLength(text) > this.#maxBytes) {
      const deletions = Object.entries(changes).filter(([, value]) => value === null);
      if (deletions.length < Object.keys(changes).length) {
        // Items can be deleted also from a full store.
        if (deletions.length > 0) await this.#applyChanges(Object.fromEntries(deletions));
        throw new StorageFullError();
      }
    }
    if (corrupt) await this.#backUpCorruptFile();
    await this.#save(text);
    this.#announce(changes);
  }

  async #backUpCorruptFile(): Promise<void> {
    const backup = `${this.#storagePath}.corrupt-${Date.now()}.bak`;
    try {
      await fs.copyFile(this.#storagePath, backup);
      console.log('Backed up corrupt storage file to', backup);
    } catch (error) {
      // Without a backup the update still goes on, as otherwise every later one would fail too.
      console.error(`Error copying ${this.#storagePath} to ${backup}:`, error);
    }
  }

  async #removeCopies(): Promise<void> {
    const folder = dirname(this.#storagePath);
    const leftover = new RegExp(
      `^${RegExp.escape(basename(this.#storagePath))}\\.\\d+\\.\\d+\\.tmp$`,
    );
    try {
      const names = (await fs.readdir(folder)).filter((name) => leftover.test(name));
      if (names.length === 0) return;
      const text = await fs.readFile(this.#storagePath, 'utf8');
      if (!text.trim() || !parseItems(text)) return;
      await Promise.all(names.map((name) => fs.rm(join(folder, name))));
    } catch {
      // The store can't be read, so its copies stay.
    }
  }

  async #save(text: string): Promise<void> {
    await fs.mkdir(dirname(this.#storagePath), { recursive: true });
    const tmp = `${this.#storagePath}.${process.pid}.${++this.#writeSeq}.tmp`;
    const removeTmp = () => fs.rm(tmp, { force: true }).catch(() => {});
    let replaced: boolean;
    try {
      // Without the flush, a power cut after the rename could leave an empty file.
      await fs.writeFile(tmp, text, { flush: true });
      replaced = await this.#renameOver(tmp);
    } catch (error) {
      await removeTmp();
      throw error;
    }
    if (replaced) return;
    try {
      await fs.writeFile(this.#storagePath, text, { flush: true });
    } catch (error) {
      await this.#removeCopies();
      if (existsSync(tmp)) console.error(`The new ${this.#storagePath} stays in ${tmp}`);
      throw error;
    }
    await removeTmp();
  }

  /** Returns false if another program keeps the file open. The next update then tries only once. */
  async #renameOver(tmp: string): Promise<boolean> {
    for (const delay of this.#renameRefused ? [0] : [0, ...RENAME_RETRY_DELAYS_MS]) {
      if (delay > 0) await wait(delay);
      try {
        await fs.rename(tmp, this.#storagePath);
        this.#renameRefused = false;
        return true;
      } catch (error) {
        if (!REPLACE_REFUSED_CODES.includes(errorCode(error))) throw error;
      }
    }
    this.#renameRefused = true;
    return false;
  }

  /** Calls the listeners. The update is saved already, so their errors are only logged. */
  #announce(changes: Changes): void {
    for (const notify of [this.#publish, ...Array.from(this.#listeners, (entry) => entry.notify)]) {
      try {
        notify?.(changes);
      } catch (error) {
        console.error('Error in a listener for storage changes:', error);
      }
    }
  }
}

const noItems = (): Items => Object.create(null);

/** The items in a file's text. Undefined for JSON that isn't an object. `trim` also removes a byte-order mark. */
function parseItems(text: string): Items | undefined {
  const json = text.trim();
  if (!json) return noItems();
  const value: unknown = JSON.parse(json);
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
  return Object.assign(noItems(), value);
}

const errorCode = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code;
const isMissing = (error: unknown) => errorCode(error) === 'ENOENT';
