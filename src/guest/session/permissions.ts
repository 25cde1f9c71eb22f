import type { Session, WebContents } from 'electron';
import { isGuestAgentControlled } from '../agentControl.ts';
import { isBeforeItsUser } from '../beforeUser.ts';

/** What hides the Hub's own surfaces or the user's pointer, or swallows the keys that lead out. */
const AGENT_DENIED_PERMISSIONS: ReadonlySet<string> = new Set([
  'fullscreen',
  'automatic-fullscreen',
  'pointerLock',
  'keyboardLock',
]);

const configuredSessions = new WeakSet<Session>();

/** No user would choose what is shown: a page that guesses the screen's id would record it all. */
const RECORDING_PERMISSION = 'display-capture';

export function shouldDenyGuestPermission(
  page: WebContents | null | undefined,
  permission: string,
): boolean {
  if (permission === RECORDING_PERMISSION) return true;
  if (!page) return false;
  // The engine asks for the focus too, but while an agent or a viewer uses a page, that is a made-up one.
  if (permission === 'clipboard-read') return isGuestAgentControlled(page.id) || !page.isFocused();
  return AGENT_DENIED_PERMISSIONS.has(permission) && !isBeforeItsUser(page);
}

/**
 * Keeps guests from recording the screen, and those that their user isn't in from covering it, from taking
 * the pointer or keyboard, and from what the user has copied. All else is granted, as in a session without
 * a say in it.
 */
export function configureSessionAgentPermissionPolicy(session: Session): void {
  if (configuredSessions.has(session)) return;
  configuredSessions.add(session);
  session.setPermissionRequestHandler((page, permission, answer) =>
    answer(!shouldDenyGuestPermission(page, permission)),
  );
}
