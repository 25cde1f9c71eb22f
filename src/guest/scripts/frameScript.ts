import type { Session } from 'electron';
import { getPageScriptPath } from '../../util/paths.ts';

const FRAME_SCRIPT_ID = 'guest-frame';

/** Puts the script that runs others into all frames that the session's pages load from now on. */
export function configureSessionFrameScript(session: Session): void {
  if (session.getPreloadScripts().some(({ id }) => id === FRAME_SCRIPT_ID)) return;
  const filePath = getPageScriptPath('guestFrame');
  session.registerPreloadScript({ type: 'frame', id: FRAME_SCRIPT_ID, filePath });
}
