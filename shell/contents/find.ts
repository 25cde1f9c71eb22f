/*
 * Finds text in all frames of a page and numbers the matches across them, frame by frame. Each
 * call queues its work behind the previous one; the functions of the page script then mark and
 * show matches inside each frame. The ranges stay in the frames, while the text, the options and
 * the active match are kept here for the next call.
 */
import type { ElectronObject } from '../electronObject.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { plainSource } from '../plainSource.ts';

/** Number of the search's isolated world. The application can't use a negative one. */
const FIND_WORLD = -1;

type StopAction = Parameters<Electron.WebContents['stopFindInPage']>[0];

/** Searches a page and all its frames. */
export class PageFind {
  #contents: ElectronObject;
  #page: Page;
  #lastId = 0;
  /**
   * The active match counts from 1 over all frames, and is 0 if there are no matches.
   */
  #search: { text: string; matchCase: boolean; active: number } | undefined;
  #work: Promise<unknown> = Promise.resolve();

  constructor(contents: ElectronObject, page: Page) {
    this.#contents = contents;
    this.#page = page;
    page.navigations.on('committed', ({ isMainFrame }) => {
      // A new document has no marks, so the next search begins at its first match. Navigations of
      // inner frames don't reset it.
      if (isMainFrame) this.#search = undefined;
    });
  }

  find(text: string, options: Electron.FindInPageOptions = {}): number {
    if (!text) throw new Error('Must provide a non-empty search content');
    this.#lastId += 1;
    const requestId = this.#lastId;
    this.#next(() => this.#find(requestId, text, options));
    return requestId;
  }

  stop(action: StopAction): void {
    this.#next(async () => {
      const active = this.#search?.active ?? 0;
      this.#search = undefined;
      let first = 0;
      for (const frame of this.#frames) {
        // Position of the active match within this frame. With one match in each of two frames and
        // the second active, it is 1 in the first frame, which has no such match, and 0 in the
        // second.
        const kept = action === 'clearSelection' ? -1 : active - 1 - first;
        // The count must be read before endFind deletes the ranges.
        first += Number(await this.#run(frame, 'globalThis.foundRanges?.length ?? 0'));
        await this.#run(frame, `endFind(${kept}, ${action === 'activateSelection'})`);
      }
    });
  }

  async #find(requestId: number, text: string, options: Electron.FindInPageOptions): Promise<void> {
    const { forward = true, findNext = false, matchCase = false } = options;
    const call = `markMatches(${JSON.stringify(text)}, ${matchCase})`;
    const frames = this.#frames;
    // All frames are counted first, as wrapping round needs the total.
    const counts = await Promise.all(frames.map((frame) => this.#run(frame, call)));
    const matches = counts.reduce<number>((sum, count) => sum + Number(count), 0);

    const last = this.#search;
    const goesOn = !findNext && last?.text === text && last.matchCase === matchCase;
    const step = goesOn ? last.active - 1 + (forward ? 1 : -1) : 0;
    // Adding the total keeps the remainder from being negative. Of 2 matches, going forward from 2
    // gives (2 + 2) % 2 + 1 = 1, and going back from 1 gives (-1 + 2) % 2 + 1 = 2.
    const active = matches > 0 ? ((step + matches) % matches) + 1 : 0;
    this.#search = { text, matchCase, active };

    let selectionArea = { x: 0, y: 0, width: 0, height: 0 };
    let first = 0;
    for (const [index, frame] of frames.entries()) {
      const count = Number(counts[index]);
      const within = active - 1 - first;
      // Called for every frame, also those without the active match, so that an earlier active
      // highlight disappears there.
      const area = await this.#run(frame, `showMatch(${within})`);
      if (within >= 0 && within < count) selectionArea = area as Electron.Rectangle;
      first += count;
    }
    const found = { requestId, activeMatchOrdinal: active, matches, selectionArea };
    this.#contents.emit('found-in-page', {}, { ...found, finalUpdate: true });
  }

  get #frames(): WebFrameMain[] {
    return this.#page.frames.main.framesInSubtree as unknown as WebFrameMain[];
  }

  /** Runs a call in a frame. If the frame is gone or shows no document, it has no matches. */
  #run(frame: WebFrameMain, call: string): Promise<unknown> {
    // The functions are sent along with each call; only what they store on globalThis lasts
    // between calls.
    const script = `${plainSource(new URL('./find.page.ts', import.meta.url))}\n${call}`;
    return this.#page.worlds.run(frame, [script], { world: FIND_WORLD }).catch(() => undefined);
  }

  /** Runs searches in the order of their calls. */
  #next(work: () => Promise<void>): void {
    // The failure of one piece of work is swallowed, or the ones queued after it would never run.
    this.#work = this.#work.then(work).catch(() => {});
  }
}
