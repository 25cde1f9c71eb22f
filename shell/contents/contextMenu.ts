/*
 * Passes each menu that the script within a page reports on to the application, and adds the frame
 * and the addresses from what the shell knows of the page.
 */
import { type ElectronObject, preventable } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { watchFrames } from './watchFrames.ts';

/** Emits `context-menu`. */
export function followContextMenus(contents: ElectronObject, page: Page): void {
  watchFrames(page, 'contextMenu.page.ts', 'watchContextMenus', (menu, frame) => {
    contents.emit('context-menu', preventable(), {
      ...JSON.parse(menu),
      frame: frame ?? null,
      pageURL: page.navigations.url,
      frameURL: frame === page.frames.main ? '' : (frame?.url ?? ''),
      menuSourceType: 'mouse',
    });
  });
}
