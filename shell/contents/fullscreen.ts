import type { Offered } from '../offered.ts';
import type { Page } from '../page/page.ts';
import { state } from '../state.ts';

/** The window of a page fills the screen while one of the page's elements does. */
export function followFullscreen(contents: Offered, page: Page): void {
  let ownsScreen = false;
  page.on('fullscreen', (isFullscreen) => {
    const window = [...state.windows].find((candidate) => candidate.holds(contents));
    // A window that was there before stays there afterwards.
    if (isFullscreen) ownsScreen = window?.isFullScreen() === false;
    if (ownsScreen) window?.setFullScreen(isFullscreen);
    const event = isFullscreen ? 'enter-html-full-screen' : 'leave-html-full-screen';
    contents.emit(event);
    window?.emit(event);
  });
}
