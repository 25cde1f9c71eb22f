import { existsSync, readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** Without a prototype, so that a page may use any text as a key. */
export type Items = Record<string, string>;
/** New values by key; null deletes the key. */
export type Changes = Readonly<Record<string, string | null>>;
export type ChangeListener = (changes: Changes) => void;

/** What Windows answers while a scanner or an indexer holds the file open. */
const REPLACE_REFUSED_CODES: readonly unknown[] = ['EPERM', 'EACCES', 'EBUSY'];
const RENAME_RETRY_DELAYS_MS: readonly number[] = [50, 100, 150, 200];

export class StorageFullError extends Error {
  override name = 'StorageFullError';

  constructor() {
    super('Storage is full');
  }
}

export interface StorageManagerOptions {
  storagePath: string;
  /** Filled into reads for missing keys, never written. */
  defaults?: Readonly<Record<string, string | boolean>>;
  /** Cap of the file, in bytes. */
  maxBytes?: number;
  /** Tells the Hub pages of a saved update, before the one who asked for it hears of it. */
  publish?: ChangeListener;
}

/** A JSON file of texts by key. Updates are saved whole, one at a time, in the order of the calls. */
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

  /** The items as the file holds them, without defaults. */
  async getRawItems(): Promise<Items> {
    try {
      return (await this.#readRawItems()).items;
    } catch (error) {
      console.error('Error reading storage items:', error);
      return noItems();
    }
  }

  /** Done once the changes are on the disk and announced. */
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
   * Removes the copies that a kill amid a save has left, unless one may be all there is. In turn with the
   * updates: a process may have the id of the one that was killed, and write a copy of the same name.
   */
  removeLeftovers(): Promise<void> {
    this.#writeChain = this.#writeChain.then(() => this.#removeCopies());
    return this.#writeChain;
  }

  /** Done once all updates so far have been saved, or have failed. */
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
        // A full store can always shrink.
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
      // Stopping here would fail every later update too.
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
      // Without a sound store they stay.
    }
  }

  async #save(text: string): Promise<void> {
    await fs.mkdir(dirname(this.#storagePath), { recursive: true });
    const tmp = `${this.#storagePath}.${process.pid}.${++this.#writeSeq}.tmp`;
    const removeTmp = () => fs.rm(tmp, { force: true }).catch(() => {});
    let replaced: boolean;
    try {
      // A power cut after the replacement would leave an empty file, also amid a burst of updates.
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

  /** False when the file stays held by another program. The next update then tries only once. */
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

  /** The update is saved by now: nobody who hears of it can make it fail. */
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

/** Nothing for JSON that isn't an object. Trimming takes a byte-order mark away too. */
function parseItems(text: string): Items | undefined {
  const json = text.trim();
  if (!json) return noItems();
  const value: unknown = JSON.parse(json);
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
  return Object.assign(noItems(), value);
}

const errorCode = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code;
const isMissing = (error: unknown) => errorCode(error) === 'ENOENT';
