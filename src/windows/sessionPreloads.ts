import type { Session } from 'electron';

/**
 * Takes out of a session what the application or a library puts into the frames of every new one.
 * Throws rather than let a page that is to have none of it load with some.
 */
export function removeSessionPreloads(session: Session): void {
  let ids: string[];
  try {
    ids = session.getPreloadScripts().map(({ id }) => id);
  } catch (cause) {
    throw new Error('Cannot check the preload scripts of a session', { cause });
  }
  for (const id of ids) {
    try {
      session.unregisterPreloadScript(id);
    } catch {
      // Whatever is still there is found right away.
    }
  }
  if (session.getPreloadScripts().length > 0) {
    throw new Error('Could not remove the preload scripts of a session');
  }
}
