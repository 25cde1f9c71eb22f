import { setTimeout } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Commands } from '../engine/devtools.ts';
import { addressInApplication } from '../engine/schemeAddresses.ts';
import type { PageSessions } from './sessions.ts';

interface Entry extends Pick<Protocol.Page.NavigationEntry, 'id' | 'url' | 'title'> {
  /** Where the page was scrolled to: the engine's own text for it isn't to be had. */
  pageState?: string;
}

const BLANK: Entry = { id: 0, url: 'about:blank', title: '' };
/** How long the browser may take to enter a new document into its history. */
const PATIENCE_MS = 5_000;

/** The addresses that a page has shown, as the application may ask for them at any moment. */
export class PageHistory {
  entries: Entry[] = [];
  index = -1;
  #sessions: PageSessions;
  #begun: Promise<void> | undefined;
  /** Whether the browser's list was read when the page had moved on already, which is yet to be told. */
  #isAhead = false;

  constructor(sessions: PageSessions) {
    this.#sessions = sessions;
  }

  /** Settles once the blank page that stood here first is forgotten. */
  get begun(): Promise<void> {
    return this.#begun ?? Promise.resolve();
  }

  /** Settles once the new address is the current entry. The page's first one can't be anything else. */
  async committed(url: string): Promise<void> {
    if (this.#begun) {
      await this.#begun;
      await this.read(this.#isAhead ? undefined : url);
      this.#isAhead = this.entries[this.index]?.url !== url;
      return;
    }
    this.entries = [{ id: 0, url, title: '' }];
    this.index = 0;
    void this.begin(url);
  }

  /** Forgets the blank page that stood before the first address. */
  begin(url: string): Promise<void> {
    this.#begun ??= this.#forgetBlankPage(url);
    return this.#begun;
  }

  retitle(title: string): void {
    const entry = this.entries[this.index];
    if (entry) entry.title = title;
  }

  scrolled(position: number[]): void {
    const entry = this.entries[this.index];
    if (entry) entry.pageState = btoa(JSON.stringify(position));
  }

  /** Loads the document of an entry again. */
  async go(index: number): Promise<void> {
    await this.#begun;
    // The first entry may still have no id here.
    if (this.entries[index]?.id === 0) await this.read();
    const entry = this.entries[index];
    if (entry)
      await this.#sessions.page?.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /** Settles once the browser has come to that place in its list. */
  async reached(index: number): Promise<void> {
    const deadline = Date.now() + PATIENCE_MS;
    do {
      const answer = await this.#sessions.page?.send('Page.getNavigationHistory');
      if (answer?.currentIndex === index) return;
      await setTimeout(1, undefined, { ref: false });
    } while (Date.now() < deadline);
  }

  /** Forgets all but the address that the page shows. */
  clear(): void {
    this.entries = this.entries.slice(this.index, this.index + 1);
    this.index = this.entries.length - 1;
    void this.#begun?.then(() => this.#sessions.page?.post('Page.resetNavigationHistory'));
  }

  async #forgetBlankPage(url: string): Promise<void> {
    // Sooner, the reset would keep the blank page and drop the new one.
    if (await this.#ask(url, BLANK)) this.#sessions.page?.post('Page.resetNavigationHistory');
  }

  /** Takes over the browser's list, once it has the address or an even newer one. */
  async read(url?: string): Promise<void> {
    const answer = await this.#ask(url, this.entries[this.index]);
    if (!answer) return;
    const before = this.entries;
    this.index = answer.currentIndex;
    this.entries = answer.entries.map(({ id, title, ...entry }, index) => {
      const known = before[index];
      const url = addressInApplication(entry.url);
      const isSame = known?.id === id || (known?.id === 0 && known.url === url);
      return { id, title, url, ...(isSame && known.pageState && { pageState: known.pageState }) };
    });
  }

  /** Right after a commit the browser may still name the old entry. */
  async #ask(
    url?: string,
    shown?: Entry,
  ): Promise<Commands['Page.getNavigationHistory']['returnType'] | undefined> {
    const deadline = Date.now() + PATIENCE_MS;
    do {
      const answer = await this.#sessions.page
        ?.send('Page.getNavigationHistory')
        .catch(() => undefined);
      const current = answer?.entries[answer.currentIndex];
      const address = addressInApplication(current?.url ?? '');
      // The page may have moved on since.
      const isNewer =
        shown && (address !== shown.url || (shown.id > 0 && current?.id !== shown.id));
      if (current && (!url || address === url || isNewer)) return answer;
      await setTimeout(1, undefined, { ref: false });
    } while (this.#sessions.page && Date.now() < deadline);
    return undefined;
  }
}
