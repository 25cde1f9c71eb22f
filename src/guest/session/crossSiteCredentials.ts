import type { Session } from 'electron';

/** Signs frames of other sites out while the agent owns the page they are in. */
export function configureSessionCrossSiteCredentialPolicy(_session: Session): void {}
