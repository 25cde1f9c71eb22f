import { isLocalNetworkHost } from '../../localNetwork.ts';

/** Schemes that send nothing to the network. `plugin:` is served by the session's own handler, through the tunnel. */
const HARMLESS = /^(?:data|blob|about|devtools|plugin):/i;
/** Scheme and authority of a URL. The rest doesn't matter here, and can be very long. */
const BEGINNING = /^(?:https|wss):\/\/[^/\\?#]+/i;

/**
 * Whether to block a request of an SSH window. `ownOrigin` is the origin of its host's page, undefined while the host
 * isn't connected. Unencrypted requests are always blocked: a public name may resolve to an address in the local
 * network, and only the check of the certificate prevents that.
 */
export function shouldBlockRemoteRequest(url: string, ownOrigin: string | undefined): boolean {
  if (HARMLESS.test(url)) return false;
  const target = URL.parse(BEGINNING.exec(url)?.[0] ?? '');
  if (!target) return true;
  return isLocalNetworkHost(target.hostname) && `https://${target.host}` !== ownOrigin;
}
