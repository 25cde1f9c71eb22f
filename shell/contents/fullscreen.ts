import type { ElectronObject } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { state } from '../state.ts';

/** Puts a page's window into fullscreen while an element of the page is. */
export function followFullscreen(contents: ElectronObject, page: Page): void {
  let ownsScreen = false;
  page.on('fullscreen', (isFullscreen) => {
    const window = [...state.windows].find((candidate) => candidate.holds(contents));
    // A window that was in fullscreen before stays there.
    if (isFullscreen) ownsScreen = window?.isFullScreen() === false;
    if (ownsScreen) window?.setFullScreen(isFullscreen);
    const event = isFullscreen ? 'enter-html-full-screen' : 'leave-html-full-screen';
    contents.emit(event);
    window?.emit(event);
  });
}
