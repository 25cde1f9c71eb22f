import type { Session, WebContents } from 'electron';
import { isBeforeItsUser } from '../beforeUser.ts';

/** Permissions that a page gets only while it is shown to its user and nobody else drives it. */
const PERMISSIONS_BEFORE_USER: ReadonlySet<string> = new Set([
  // These hide the Hub's own surfaces or the user's pointer, or swallow the keys that lead out.
  ...['fullscreen', 'automatic-fullscreen', 'pointerLock', 'keyboardLock'],
  // Camera and microphone: an agent or a remote viewer would see and hear the room.
  'media',
  'clipboard-read',
]);

const configuredSessions = new WeakSet<Session>();

/** No user would choose what is shown: a page that guesses the screen's id would record it all. */
const RECORDING_PERMISSION = 'display-capture';

export function shouldDenyGuestPermission(
  page: WebContents | null | undefined,
  permission: string,
): boolean {
  if (permission === RECORDING_PERMISSION) return true;
  if (!page || !PERMISSIONS_BEFORE_USER.has(permission)) return false;
  // The engine wants a page to have the focus to read what was copied, and would take a made-up one.
  const isAside = permission === 'clipboard-read' && !page.isFocused();
  return isAside || !isBeforeItsUser(page);
}

/** Whatever the policy above doesn't deny is granted, as in a session without a say in it. */
export function configureSessionAgentPermissionPolicy(session: Session): void {
  if (configuredSessions.has(session)) return;
  configuredSessions.add(session);
  session.setPermissionRequestHandler((page, permission, answer) =>
    answer(!shouldDenyGuestPermission(page, permission)),
  );
}
