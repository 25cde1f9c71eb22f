import type { Session } from 'electron';

/** The jail's pages lie in a private session that no rule for guests may touch. */
export const isScriptJailSession = (_session: Session | undefined): boolean => false;
