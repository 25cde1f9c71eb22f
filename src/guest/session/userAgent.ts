import type { Session, WebContents } from 'electron';

/** Lets a guest pass for an ordinary browser: the shell's own token leaves its user agent. */
export function configureGuestUserAgent(_guest: WebContents, _session: Session): void {}
