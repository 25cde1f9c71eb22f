import { isLocalNetworkHost } from '../../localNetwork.ts';

/**
 * What reaches no network, and the host's sidecars: a handler of the session's own serves those
 * through the tunnel.
 */
const HARMLESS = /^(?:data|blob|about|devtools|plugin):/i;
/** Scheme and authority. Pages choose how long the rest is, and it decides nothing. */
const BEGINNING = /^(?:https|wss):\/\/[^/\\?#]+/i;

/**
 * Whether an SSH window must not send a request. `ownOrigin` is that of its host's page, and missing
 * while the host isn't connected. Plain text is never sent: a name that looks public may lead into the
 * local network, where only a certificate gives that away.
 */
export function shouldBlockRemoteRequest(url: string, ownOrigin: string | undefined): boolean {
  if (HARMLESS.test(url)) return false;
  const target = URL.parse(BEGINNING.exec(url)?.[0] ?? '');
  if (!target) return true;
  return isLocalNetworkHost(target.hostname) && `https://${target.host}` !== ownOrigin;
}
