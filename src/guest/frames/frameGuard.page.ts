import { type IdentityProviderHosts, isIdentityProviderHost } from './identityProviders.ts';

/**
 * Stands before the agent's code in one evaluation: a frame keeps its id when it navigates, so only the
 * document itself knows what it is. Blank documents have the origin of whoever made them.
 */
export function run(expectedOrigin: string | null, hosts: IdentityProviderHosts): void {
  // Not by names of its own: the code that follows may declare the same.
  const origin = (globalThis.origin || globalThis.location.origin).toLowerCase();
  const host = /^\w+:\/\/(\[.*\]|[^:]*)/.exec(origin)?.[1];
  if (host && isIdentityProviderHost(host, hosts)) {
    throw new Error('IDP_BLOCKED: Protected Identity Provider frame');
  }
  if (expectedOrigin !== null && origin !== expectedOrigin) {
    throw new Error('FRAME_ORIGIN_CHANGED: Frame origin no longer matches the expected origin');
  }
}
