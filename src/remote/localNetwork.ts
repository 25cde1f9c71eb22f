import { BlockList, isIPv4, isIPv6 } from 'node:net';

/** IPv4 addresses of this computer and of local networks. */
const LOCAL_IPV4: [network: number[], bits: number][] = [
  [[0, 0, 0, 0], 8],
  [[10, 0, 0, 0], 8],
  [[100, 64, 0, 0], 10],
  [[127, 0, 0, 0], 8],
  [[169, 254, 0, 0], 16],
  [[172, 16, 0, 0], 12],
  [[192, 168, 0, 0], 16],
  [[224, 0, 0, 0], 3],
];
const LOCAL_IPV6: [network: string, bits: number][] = [
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
];
/** IPv6 prefixes that embed an IPv4 address, with the number of bits before it. */
const EMBEDDINGS: [embed: (hex: string) => string, bits: number][] = [
  [(hex) => `::${hex}`, 96],
  [(hex) => `::ffff:${hex}`, 96],
  [(hex) => `64:ff9b::${hex}`, 96],
  [(hex) => `2002:${hex}::`, 16],
];

const localAddresses = new BlockList();
for (const [network, bits] of LOCAL_IPV4) {
  localAddresses.addSubnet(network.join('.'), bits, 'ipv4');
  const hex = Buffer.from(network).toString('hex').replace(/^..../, '$&:');
  for (const [embed, before] of EMBEDDINGS) {
    localAddresses.addSubnet(embed(hex), before + bits, 'ipv6');
  }
}
for (const [network, bits] of LOCAL_IPV6) localAddresses.addSubnet(network, bits, 'ipv6');

/**
 * Whether a host name, normalised by a URL parser, means this computer or its local network. Other names aren't
 * resolved, since a later connection resolves them anew and may get another address.
 */
export function isLocalNetworkHost(hostname: string): boolean {
  const name = hostname.toLowerCase().replace(/\.$/, '');
  if (name === 'localhost' || name.endsWith('.localhost')) return true;
  if (isIPv4(name)) return localAddresses.check(name, 'ipv4');
  if (!name.startsWith('[') || !name.endsWith(']')) return false;
  const address = name.slice(1, -1);
  return !isIPv6(address) || localAddresses.check(address, 'ipv6');
}

const isWebUrl = (url: URL) => url.protocol === 'https:' || url.protocol === 'http:';

/** Characters in an address for the system's browser, which gets it on its command line. */
const MAX_URL_LENGTH = 2 ** 15;

/** Whether the system's browser may open an address for an SSH host. */
export function isRemoteOpenableUrl(url: string): boolean {
  if (url.length > MAX_URL_LENGTH) return false;
  const parsed = URL.parse(url);
  return parsed !== null && isWebUrl(parsed) && !isLocalNetworkHost(parsed.hostname);
}
