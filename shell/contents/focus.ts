import type { Offered } from '../offered.ts';
import type { Page } from '../page/page.ts';
import { state } from '../state.ts';

/** The one page that has the keyboard, if the application has it at all. */
let focused: PageFocus | undefined;

/** A page's share in the keyboard. Windows remember which of their pages had it last. */
export class PageFocus {
  readonly contents: Offered;
  #page: Page;

  constructor(contents: Offered, page: Page) {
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

  get isHere(): boolean {
    return focused === this;
  }

  /** Brings the page's window to the front as well, unless that is hidden. */
  take(): void {
    const window = [...state.windows].find((each) => each.holds(this.contents));
    if (window?.shows(this.contents)) window.keyPage = this;
    window?.focus();
    if (!window || (window === state.focused && window.keyPage === this)) PageFocus.move(this);
  }

  /** A page that its window doesn't show any more has no keyboard, and nobody gets it instead. */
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

  /** Both pages hear of it within the call. */
  static move(to: PageFocus | undefined): void {
    const from = focused;
    if (from === to) return;
    focused = to;
    from?.contents.emit('blur');
    if (!to) return;
    // It can't be taken back: once a page has got input, it keeps a focus of its own.
    to.#emulate();
    to.contents.emit('focus');
  }
}
