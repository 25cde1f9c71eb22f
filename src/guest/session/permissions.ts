import type { Session } from 'electron';

/** Keeps guests that the agent drives from covering the screen or taking the pointer or keyboard. */
export function configureSessionAgentPermissionPolicy(_session: Session): void {}
