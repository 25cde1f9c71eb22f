import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { pageScript, REPORT_BINDING, SHELL_WORLD } from '../page/pageScripts.ts';

/** Runs a script of the shell in every frame. The script gets the name of a function that reports a text. */
export function watchFrames(
  page: Page,
  file: string,
  name: string,
  onReport: (text: string, frame: WebFrameMain | undefined) => void,
): void {
  const binding = `${name}${REPORT_BINDING}`;
  page.sessions.prepare((session) => {
    session.post('Runtime.addBinding', { name: binding, executionContextName: SHELL_WORLD });
    void session.addScript(pageScript(`../contents/${file}`, name, binding), SHELL_WORLD);
    session.on('Runtime.bindingCalled', ({ name: called, payload, executionContextId }) => {
      if (called !== binding) return;
      onReport(payload, page.frames.get(page.worlds.at(session, executionContextId)?.frameId));
    });
  });
}
