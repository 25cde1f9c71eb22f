/*
 * Holds the state of one download and tells the application about it through `updated` and `done`.
 * The application reads, places and cancels the item, while its owner reports progress and the end
 * through the static methods, which reach the private fields without being methods of the item
 * itself. An item starts as progressing, may become interrupted, and ends at most once.
 */
import { ElectronObject } from '../electronObject.ts';

type Supported = Pick<
  Electron.DownloadItem,
  | 'getURL'
  | 'getURLChain'
  | 'getFilename'
  | 'getMimeType'
  | 'getTotalBytes'
  | 'getReceivedBytes'
  | 'getState'
  | 'getSavePath'
  | 'setSavePath'
  | 'cancel'
>;

export interface DownloadFacts {
  urlChain: string[];
  filename: string;
  mimeType: string;
  disposition: string;
  totalBytes: number;
}

type State = ReturnType<Electron.DownloadItem['getState']>;

export class DownloadItem extends ElectronObject implements Supported {
  #facts: DownloadFacts;
  #stop: () => void;
  #state: State = 'progressing';
  /**
   * Separate from `#state`, because an interrupted item can still be cancelled, while one that
   * finished as interrupted can't.
   */
  #isOver = false;
  #received = 0;
  #savePath = '';

  constructor(facts: DownloadFacts, stop: () => void) {
    super();
    this.#facts = facts;
    this.#stop = stop;
  }

  getURL(): string {
    return this.#facts.urlChain.at(-1) ?? '';
  }
  getURLChain(): string[] {
    return [...this.#facts.urlChain];
  }
  getFilename(): string {
    return this.#facts.filename;
  }
  getMimeType(): string {
    return this.#facts.mimeType;
  }
  getTotalBytes(): number {
    return this.#facts.totalBytes;
  }
  getReceivedBytes(): number {
    return this.#received;
  }
  getState(): State {
    return this.#state;
  }
  getSavePath(): string {
    return this.#savePath;
  }
  setSavePath(path: string): void {
    this.#savePath = path;
  }
  cancel(): void {
    if (this.#isOver) return;
    // Comes first, so the transfer is already told to end when listeners of `done` run.
    this.#stop();
    DownloadItem.finish(this, 'cancelled');
  }

  static progress(item: DownloadItem, received: number, total = 0): void {
    if (item.#state !== 'progressing') return;
    item.#received = received;
    // Only fills in a size that is still 0: once 100 is known, later totals are ignored.
    item.#facts.totalBytes ||= total;
    item.emit('updated', {}, 'progressing');
  }

  /** An interrupted download isn't over, as it could be resumed. */
  static interrupt(item: DownloadItem): void {
    if (item.#state !== 'progressing') return;
    item.#state = 'interrupted';
    item.emit('updated', {}, 'interrupted');
  }

  /** Ends the download. Only the first call counts. */
  static finish(item: DownloadItem, state: State): void {
    if (item.#isOver) return;
    item.#isOver = true;
    item.#state = state;
    item.emit('done', {}, state);
  }
}
