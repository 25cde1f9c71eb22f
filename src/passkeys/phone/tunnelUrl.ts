import { hash } from 'node:crypto';

/** Tunnel servers that the standard assigns to the first domain ids. */
export const ASSIGNED_TUNNEL_DOMAINS = ['cable.ua5v.com', 'cable.auth.com'] as const;

const DYNAMIC_DOMAIN_SHA_PREFIX = 'caBLEv2 tunnel server domain';
const DYNAMIC_DOMAIN_BASE32_CHARS = 'abcdefghijklmnopqrstuvwxyz234567';
const DYNAMIC_DOMAIN_TLDS = ['.com', '.org', '.net', '.info'];

/** Whether the domain id is reserved for an assigned server that doesn't exist. Ids below 256 are reserved. */
export function isUnassignedTunnelDomain(domainId: number): boolean {
  return domainId >= ASSIGNED_TUNNEL_DOMAINS.length && domainId < 256;
}

export function decodeTunnelServerDomain(domainId: number): string {
  const assigned = ASSIGNED_TUNNEL_DOMAINS[domainId];
  if (assigned) return assigned;
  if (domainId < 256 || domainId > 0xffff) {
    throw new Error(`Unrecognized caBLEv2 tunnel domain ID: ${domainId}`);
  }
  const name = Buffer.from(`${DYNAMIC_DOMAIN_SHA_PREFIX}\0\0\0`);
  name.writeUInt16LE(domainId, DYNAMIC_DOMAIN_SHA_PREFIX.length);
  let bits = hash('sha256', name, 'buffer').readBigUInt64LE();
  const suffix = DYNAMIC_DOMAIN_TLDS[Number(bits & 3n)];
  let host = 'cable.';
  for (bits >>= 2n; bits; bits >>= 5n) host += DYNAMIC_DOMAIN_BASE32_CHARS[Number(bits & 31n)];
  return `${host}${suffix}`;
}

export function buildCableTunnelConnectUrl(
  { domainId, routingId }: { domainId: number; routingId: Buffer },
  tunnelId: Buffer,
): string {
  const domain = decodeTunnelServerDomain(domainId);
  return `wss://${domain}/cable/connect/${routingId.toString('hex')}/${tunnelId.toString('hex')}`;
}
