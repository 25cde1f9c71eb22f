import type { Session } from 'electron';

/**
 * Removes all preload scripts from a browsing session, including those that the application adds to every new one.
 * Throws if any script stays.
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
      // The check below finds the scripts that are left.
    }
  }
  if (session.getPreloadScripts().length > 0) {
    throw new Error('Could not remove the preload scripts of a session');
  }
}
