import type { ElectronObject } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { state } from '../state.ts';

/** The page that has the keyboard focus, if a window of the application has it. */
let focused: PageFocus | undefined;

/** The keyboard focus of a page. Each window remembers which of its pages had it last. */
export class PageFocus {
  readonly contents: ElectronObject;
  #page: Page;

  constructor(contents: ElectronObject, page: Page) {
    this.contents = contents;
    this.#page = page;
    page.on('overrides-lost', () => focused === this && this.#emulate());
    page.once('closed', () => {
      if (focused === this) focused = undefined;
      for (const window of state.windows) {
        if (window.keyPage === this) window.keyPage = undefined;
      }
    });
  }

  get isFocused(): boolean {
    return focused === this;
  }

  /** Focuses the page, and also its window unless that is hidden. */
  focus(): void {
    const window = [...state.windows].find((each) => each.holds(this.contents));
    if (window?.shows(this.contents)) window.keyPage = this;
    window?.focus();
    if (!window || (window === state.focused && window.keyPage === this)) PageFocus.move(this);
  }

  /** Removes the focus from pages that their windows no longer show. No other page gets it instead. */
  static leaveHidden(): void {
    for (const window of state.windows) {
      const { keyPage } = window;
      if (!keyPage || window.shows(keyPage.contents)) continue;
      window.keyPage = undefined;
      if (focused === keyPage) PageFocus.move(undefined);
    }
  }

  #emulate(): void {
    this.#page.post('Emulation.setFocusEmulationEnabled', { enabled: true });
  }

  /** Moves the focus. Emits `blur` and `focus` synchronously. */
  static move(to: PageFocus | undefined): void {
    const from = focused;
    if (from === to) return;
    focused = to;
    from?.contents.emit('blur');
    if (!to) return;
    // Never disabled again: once a page has got input, it keeps a focus of its own.
    to.#emulate();
    to.contents.emit('focus');
  }
}
