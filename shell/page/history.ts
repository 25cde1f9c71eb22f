import { setTimeout } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Commands } from '../engine/devtools.ts';
import { addressInApplication } from '../engine/schemeAddresses.ts';
import type { PageSessions } from './sessions.ts';

interface Entry extends Pick<Protocol.Page.NavigationEntry, 'id' | 'url' | 'title'> {
  /** The scroll position, as Chromium's own text for this isn't available. */
  pageState?: string;
}

const BLANK: Entry = { id: 0, url: 'about:blank', title: '' };
/** Time that Chromium may take to add a new document to its history. */
const HISTORY_TIMEOUT_MS = 5_000;

/** A copy of the page's history, since the application reads it synchronously. */
export class PageHistory {
  entries: Entry[] = [];
  index = -1;
  #sessions: PageSessions;
  #begun: Promise<void> | undefined;
  /**
   * Whether Chromium's history already had a newer document when it was read. That document's event is still to come.
   */
  #isAhead = false;

  constructor(sessions: PageSessions) {
    this.#sessions = sessions;
  }

  /** Resolves once Chromium's history no longer contains the blank page that every page begins with. */
  get begun(): Promise<void> {
    return this.#begun ?? Promise.resolve();
  }

  /** Resolves once the new address is the current entry. For the page's first address, this is at once. */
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

  /** Removes the blank page before the first address from Chromium's history. */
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

  async go(index: number): Promise<void> {
    await this.#begun;
    // The first entry may still lack its id.
    if (this.entries[index]?.id === 0) await this.read();
    const entry = this.entries[index];
    if (entry)
      await this.#sessions.page?.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /** Resolves once Chromium's history is at this entry. */
  async reached(index: number): Promise<void> {
    const deadline = Date.now() + HISTORY_TIMEOUT_MS;
    do {
      const answer = await this.#sessions.page?.send('Page.getNavigationHistory');
      if (answer?.currentIndex === index) return;
      await setTimeout(1, undefined, { ref: false });
    } while (Date.now() < deadline);
  }

  /** Removes all entries but the current one. */
  clear(): void {
    this.entries = this.entries.slice(this.index, this.index + 1);
    this.index = this.entries.length - 1;
    void this.#begun?.then(() => this.#sessions.page?.post('Page.resetNavigationHistory'));
  }

  async #forgetBlankPage(url: string): Promise<void> {
    // If sent too early, the command would keep the blank page and remove the new one.
    if (await this.#readFromChromium(url, BLANK))
      this.#sessions.page?.post('Page.resetNavigationHistory');
  }

  /** Updates the copy, once Chromium's history has reached the address or a newer one. */
  async read(url?: string): Promise<void> {
    const answer = await this.#readFromChromium(url, this.entries[this.index]);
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

  /**
   * Reads Chromium's history until it is up to date: right after a navigation, its current entry may still be the old
   * one.
   */
  async #readFromChromium(
    url?: string,
    shown?: Entry,
  ): Promise<Commands['Page.getNavigationHistory']['returnType'] | undefined> {
    const deadline = Date.now() + HISTORY_TIMEOUT_MS;
    do {
      const answer = await this.#sessions.page
        ?.send('Page.getNavigationHistory')
        .catch(() => undefined);
      const current = answer?.entries[answer.currentIndex];
      const address = addressInApplication(current?.url ?? '');
      // The page may have navigated again meanwhile.
      const isNewer =
        shown && (address !== shown.url || (shown.id > 0 && current?.id !== shown.id));
      if (current && (!url || address === url || isNewer)) return answer;
      await setTimeout(1, undefined, { ref: false });
    } while (this.#sessions.page && Date.now() < deadline);
    return undefined;
  }
}
