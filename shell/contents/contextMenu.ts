import type { Offered } from '../offered.ts';
import { preventable } from '../offered.ts';
import type { Page } from '../page/page.ts';
import { pageScript, REPORT, WORLD } from '../page/pageScripts.ts';

const MENU_REPORT = `menu${REPORT}`;

/** Tells the application where a page wants a context menu, and on what. */
export function followContextMenus(contents: Offered, page: Page): void {
  page.sessions.prepare((session) => {
    session.post('Runtime.addBinding', { name: MENU_REPORT, executionContextName: WORLD });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: pageScript('../contents/contextMenu.page.ts', 'watchContextMenus', MENU_REPORT),
      worldName: WORLD,
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== MENU_REPORT) return;
      const frame = page.frames.get(page.worlds.at(session, executionContextId)?.frameId);
      const isMain = frame === page.frames.main;
      contents.emit('context-menu', preventable(), {
        ...JSON.parse(payload),
        frame: frame ?? null,
        pageURL: page.navigations.url,
        frameURL: isMain ? '' : (frame?.url ?? ''),
        menuSourceType: 'mouse',
      });
    });
  });
}
