import { setTimeout } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { addressInApplication } from '../engine/schemeAddresses.ts';
import type { PageSessions } from './sessions.ts';

type Entry = Pick<Protocol.Page.NavigationEntry, 'id' | 'url' | 'title'>;

/** How long the browser may take to enter a new document into its history. */
const PATIENCE_MS = 1_000;

/** The addresses that a page has shown, as the application may ask for them at any moment. */
export class PageHistory {
  entries: Entry[] = [];
  index = -1;
  #sessions: PageSessions;
  /** Until the blank page that stood here first is forgotten. */
  #begun: Promise<void> | undefined;

  constructor(sessions: PageSessions) {
    this.#sessions = sessions;
  }

  /** Settles once the new address is the current entry. The page's first one can't be anything else. */
  async committed(url: string): Promise<void> {
    if (this.#begun) {
      await this.#begun;
      await this.#read(url);
      return;
    }
    this.entries = [{ id: 0, url, title: '' }];
    this.index = 0;
    this.#begun = this.#forgetBlankPage(url);
  }

  /** Takes over what changed without a new address: a frame's way, or a title. */
  async refresh(): Promise<void> {
    await this.#begun;
    await this.#read();
  }

  async #forgetBlankPage(url: string): Promise<void> {
    // Sooner, the reset would keep the blank page and drop the new one.
    if (!(await this.#read(url))) return;
    this.#sessions.page?.post('Page.resetNavigationHistory');
    await this.#read(url);
  }

  /** Right after a commit the browser may still name the old entry, or fail. */
  async #read(url?: string): Promise<boolean> {
    const deadline = Date.now() + PATIENCE_MS;
    do {
      const answer = await this.#sessions.page
        ?.send('Page.getNavigationHistory')
        .catch(() => undefined);
      const current = answer?.entries[answer.currentIndex];
      if (answer && current && (!url || addressInApplication(current.url) === url)) {
        this.index = answer.currentIndex;
        this.entries = answer.entries.map(({ id, title, ...entry }) => ({
          id,
          title,
          url: addressInApplication(entry.url),
        }));
        return true;
      }
      await setTimeout(1, undefined, { ref: false });
    } while (this.#sessions.page && Date.now() < deadline);
    return false;
  }
}
