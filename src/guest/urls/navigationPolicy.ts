/** Decides which addresses a guest may load. Host names aren't resolved. */
import { BLOCKED_METADATA_HOSTS } from '../siteLists.ts';
import {
  isAtOrBelow,
  isCloudMetadataIp,
  isLinkLocalHost,
  isLoopbackHost,
  isLoopbackOrigin,
  isPrivateNetworkHost,
  normalizeHostname,
} from './hostClasses.ts';
import { innerUrlOf } from './webOrigins.ts';

export type WebviewNavigationValidation = { allowed: true } | { allowed: false; reason: string };

/** Opener origin for navigations by the Hub page, an agent or a remote viewer, who may also reach this machine. */
export const TRUSTED_OPENER_ORIGIN = 'http://127.0.0.1';

/** `openerOrigin` is the origin, or any address, of the page that starts the navigation. */
export function validateWebviewNavigationUrl(
  url: string,
  openerOrigin?: string,
): WebviewNavigationValidation {
  // A `blob:` address counts as the page that made it.
  const target = innerUrlOf(url);
  if (!target) return refuse('Invalid URL');
  if (!/^https?:$/.test(target.protocol)) {
    return refuse(`Disallowed URL protocol: ${target.protocol}`);
  }
  const host = normalizeHostname(target.hostname);
  if (!host) return refuse('Empty hostname');
  const isMetadataHost = isAtOrBelow(host, BLOCKED_METADATA_HOSTS) || isCloudMetadataIp(host);
  if (isMetadataHost || isLinkLocalHost(host)) {
    return refuse(`Blocked cloud metadata or link-local host: ${host}`);
  }
  const isLocal = isLoopbackHost(host) || isPrivateNetworkHost(host);
  if (isLocal && !isLoopbackOrigin(openerOrigin)) {
    return refuse(
      `Cross-origin navigation from remote origin to local/private host "${host}" is blocked`,
    );
  }
  return { allowed: true };
}

const refuse = (reason: string) => ({ allowed: false, reason }) as const;
