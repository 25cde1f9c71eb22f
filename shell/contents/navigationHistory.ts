import { ElectronObject } from '../electronObject.ts';
import { addressInEngine } from '../engine/schemeAddresses.ts';
import type { PageMessages } from '../messaging/messages.ts';
import type { Page } from '../page/page.ts';
import type { Loading } from './loading.ts';

type Supported = Pick<
  Electron.NavigationHistory,
  | 'length'
  | 'getActiveIndex'
  | 'getAllEntries'
  | 'getEntryAtIndex'
  | 'canGoBack'
  | 'canGoForward'
  | 'canGoToOffset'
  | 'goBack'
  | 'goForward'
  | 'goToIndex'
  | 'goToOffset'
  | 'clear'
  | 'restore'
>;

const asText = (text: string) => text.replace(/[&<]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** Electron's `navigationHistory`. */
export class NavigationHistory extends ElectronObject implements Supported {
  #page: Page;
  #loading: Loading;
  #messages: PageMessages;
  /** Index of the entry that is loading. As in Electron, it counts as the active one. */
  #target: number | undefined;

  constructor(page: Page, loading: Loading, messages: PageMessages) {
    super();
    const arrive = ({ isMainFrame }: { isMainFrame: boolean }) => {
      if (isMainFrame) this.#target = undefined;
    };
    for (const end of ['committed', 'moved-within', 'failed'] as const) {
      page.navigations.on(end, arrive);
    }
    page.navigations.on('loading', (isLoading) => arrive({ isMainFrame: !isLoading }));
    this.#messages = messages;
    this.#page = page;
    this.#loading = loading;
  }

  get #history() {
    return this.#page.navigations.history;
  }

  length(): number {
    return this.#history.entries.length;
  }
  getActiveIndex(): number {
    return this.#target ?? this.#history.index;
  }
  getAllEntries(): Electron.NavigationEntry[] {
    return this.#history.entries.map(({ id: _id, ...entry }) => entry);
  }
  getEntryAtIndex(index: number): Electron.NavigationEntry {
    return this.getAllEntries()[index] as Electron.NavigationEntry;
  }

  canGoBack(): boolean {
    return this.canGoToOffset(-1);
  }
  canGoForward(): boolean {
    return this.canGoToOffset(1);
  }
  canGoToOffset(offset: number): boolean {
    return this.getActiveIndex() + offset in this.#history.entries;
  }

  goBack(): void {
    this.goToOffset(-1);
  }
  goForward(): void {
    this.goToOffset(1);
  }
  goToOffset(offset: number): void {
    this.goToIndex(this.getActiveIndex() + offset);
  }
  goToIndex(index: number): void {
    // A restored history that is still loading would lose the step.
    if (!this.#page.navigations.url || !(index in this.#history.entries)) return;
    this.#target = index;
    // The page may be closed meanwhile.
    this.#history.go(index).catch(() => {});
  }

  clear(): void {
    this.#history.clear();
  }

  /**
   * Restores a history. The protocol can't set one, so the page visits all addresses with a placeholder for each
   * document, and then loads the one to show.
   */
  async restore({ entries, index = entries.length - 1 }: Electron.RestoreOptions): Promise<void> {
    if (this.length() > 0) {
      throw new Error('Cannot restore history on webContents that have previously loaded a page.');
    }
    const shown = entries[index];
    if (!shown) throw new Error('Invalid index. Index must be within the range of entries.');
    const { url, pageState } = shown;
    this.#history.entries = entries.map((entry) => ({ id: 0, ...entry }));
    this.#history.index = index;
    // Going back within the same document would load nothing.
    const isInLastDocument = entries.slice(index).every((entry) => isSameDocument(entry.url, url));
    await this.#loading.begin(url, async () => {
      await this.#passThrough(entries, isInLastDocument ? index : entries.length - 1);
      if (isInLastDocument) this.#page.post('Page.reload');
      else await this.#history.go(index);
      return undefined;
    });
    if (pageState)
      this.#page.post('Runtime.evaluate', { expression: `scrollTo(...${atob(pageState)})` });
  }

  /** Visits all addresses, and ends at an entry of the last document. */
  async #passThrough(entries: Electron.NavigationEntry[], end: number): Promise<void> {
    const { navigations } = this.#page;
    await this.#messages.runScripts(false);
    for (const [index, { url, title }] of entries.entries()) {
      navigations.placeholderDocument = `<title>${asText(title)}</title><link rel="icon" href="data:,">`;
      if (isSameDocument(url, entries[index - 1]?.url)) {
        await this.#evaluate(
          `history.pushState(null, '', ${JSON.stringify(addressInEngine(url))})`,
        );
      } else {
        const loaded = this.#page.untilLoaded();
        await this.#page.navigate(addressInEngine(url));
        await loaded;
        await this.#history.begin(url);
      }
      await this.#history.reached(index);
    }
    const steps = end + 1 - entries.length;
    if (steps < 0) await this.#evaluate(moveWithinDocument(steps));
    navigations.placeholderDocument = undefined;
    await this.#messages.runScripts(true);
  }

  async #evaluate(expression: string): Promise<void> {
    await this.#page.send('Runtime.evaluate', { expression, awaitPromise: true });
  }
}

/** Whether both addresses show the same document. A navigation to the same address adds no entry. */
const isSameDocument = (url: string, shown = '') => url.split('#')[0] === shown.split('#')[0];

const moveWithinDocument = (steps: number) => `new Promise((resolve) => {
  addEventListener('popstate', () => resolve());
  history.go(${steps});
})`;
