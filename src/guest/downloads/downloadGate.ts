import type { Session } from 'electron';

/** Judges every download of a session: whose it is, whether it may go on, and where to. */
export function ensureSessionDownloadListener(_session: Session): void {}

/** Whether the guest is the agent's, or was until a moment ago. */
export const isAgentAssociatedGuest = (_guestId: number): boolean => false;
