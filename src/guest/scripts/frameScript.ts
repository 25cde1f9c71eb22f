import type { Session } from 'electron';
import { getPageScriptPath } from '../../util/paths.ts';

const FRAME_SCRIPT_ID = 'guest-frame';

/** Registers `guestFrame.page.ts` as a preload script of all frames that the session loads from now on. */
export function configureSessionFrameScript(session: Session): void {
  if (session.getPreloadScripts().some(({ id }) => id === FRAME_SCRIPT_ID)) return;
  const filePath = getPageScriptPath('guestFrame');
  session.registerPreloadScript({ type: 'frame', id: FRAME_SCRIPT_ID, filePath });
}
