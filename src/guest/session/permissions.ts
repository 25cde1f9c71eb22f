import type { Session, WebContents } from 'electron';
import { isGuestAgentControlled } from '../agentControl.ts';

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

export const shouldDenyGuestPermission = (
  page: WebContents | null | undefined,
  permission: string,
): boolean =>
  permission === RECORDING_PERMISSION ||
  (AGENT_DENIED_PERMISSIONS.has(permission) && isGuestAgentControlled(page?.id ?? 0));

/**
 * Keeps guests from recording the screen, and those that the agent drives from covering it or taking the
 * pointer or keyboard. All else is granted, as in a session without a say in it.
 */
export function configureSessionAgentPermissionPolicy(session: Session): void {
  if (configuredSessions.has(session)) return;
  configuredSessions.add(session);
  session.setPermissionRequestHandler((page, permission, answer) =>
    answer(!shouldDenyGuestPermission(page, permission)),
  );
}
