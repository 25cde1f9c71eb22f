import { type IdentityProviderHosts, isIdentityProviderHost } from './identityProviders.ts';

/**
 * Runs right before the agent's code, in the same evaluation, and throws unless the document may be entered. A
 * frame keeps its id when it navigates, so only the document itself can tell what it is. Blank documents have
 * the origin of the page that made them.
 */
export function run(expectedOrigin: string | null, hosts: IdentityProviderHosts): void {
  // `globalThis.` is needed: the agent's code may declare variables of these names.
  const origin = (globalThis.origin || globalThis.location.origin).toLowerCase();
  const host = /^\w+:\/\/(\[.*\]|[^:]*)/.exec(origin)?.[1];
  if (host && isIdentityProviderHost(host, hosts)) {
    throw new Error('IDP_BLOCKED: Protected Identity Provider frame');
  }
  if (expectedOrigin !== null && origin !== expectedOrigin) {
    throw new Error('FRAME_ORIGIN_CHANGED: Frame origin no longer matches the expected origin');
  }
}
