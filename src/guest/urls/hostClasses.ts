/** Classifies hosts: this machine, private networks, cloud metadata services. Names aren't resolved. */
import { innerUrlOf, webUrl } from './webOrigins.ts';

/** An IPv6 address that carries an IPv4 address counts as that one. */
type Address = { octets: number[] } | { groups: number[] } | { name: string };

export function isLinkLocalHost(host: string): boolean {
  const address = addressOf(host);
  if ('octets' in address) return startsWith(address.octets, 169, 254);
  return 'groups' in address && (firstOf(address.groups) & 0xffc0) === 0xfe80;
}

/** Metadata services of clouds outside the link-local range. */
export function isCloudMetadataIp(host: string): boolean {
  const address = addressOf(host);
  if ('octets' in address) return METADATA_IPV4.includes(address.octets.join('.'));
  return 'groups' in address && startsWith(address.groups, ...METADATA_IPV6_GROUPS);
}
const METADATA_IPV4 = ['100.100.100.200', '192.0.0.192'];
const METADATA_IPV6_GROUPS = [0xfd00, 0xec2, 0, 0, 0, 0, 0, 0x254];

export function isLoopbackHost(host: string): boolean {
  const address = addressOf(host);
  if ('octets' in address) return [0, 127].includes(firstOf(address.octets));
  // Only "::" and "::1" come here with six zeros: all others carry an IPv4 address.
  if ('groups' in address) return startsWith(address.groups, 0, 0, 0, 0, 0, 0);
  return address.name === 'localhost' || address.name.endsWith('.localhost');
}

/** Whether pages from the host count as secure without a certificate. Those from "0.0.0.0" don't. */
export function isTrustworthyLoopbackHost(host: string): boolean {
  const name = normalizeHostname(host);
  return /^((.+\.)?localhost|::1|127(\.\d{1,3}){3})$/.test(name);
}

export function isPrivateNetworkHost(host: string): boolean {
  const address = addressOf(host);
  if ('groups' in address) return (firstOf(address.groups) & 0xfe00) === 0xfc00;
  if (!('octets' in address)) return false;
  const [first = 0, second = 0] = address.octets;
  return (
    first === 10 ||
    (first === 172 && second >= 16 && second < 32) ||
    (first === 192 && second === 168)
  );
}

/** Whether the origin or address is that of a web page from this machine. */
export function isLoopbackOrigin(originOrUrl: string | undefined): boolean {
  const url = webUrl(originOrUrl);
  return url !== undefined && isLoopbackHost(url.hostname);
}

/**
 * The origin whose rights a request has that several pages took part in: the first remote one, so that no
 * remote page gains the rights of one from this machine.
 */
export const findAskingOrigin = (...origins: (string | undefined)[]): string | undefined =>
  origins.find((origin) => origin && !isLoopbackOrigin(origin)) ?? origins.find(Boolean);

/**
 * The host in lower case, without the brackets of an IPv6 address and the dots that end a full name. Pages can
 * name hosts of a million dots, so the pattern tries each row of dots only once.
 */
export const normalizeHostname = (host: string): string =>
  host
    .trim()
    .replace(/^\[/, '')
    .replace(/\]$/, '')
    .replace(/(?<!\.)\.+$/, '')
    .toLowerCase();

/** The address's host without "www."; empty if it has none. */
export const extractNormalizedHostname = (url: string): string =>
  normalizeHostname(innerUrlOf(url)?.hostname ?? '').replace(/^www\./, '');

/** Whether the host is one of the known ones, or a subdomain of one. */
export const isAtOrBelow = (host: string, known: readonly string[]): boolean =>
  known.some((each) => host === each || host.endsWith(`.${each}`));

function addressOf(host: string): Address {
  const name = normalizeHostname(host);
  const octets = parseIpv4Octets(name);
  if (octets) return { octets };
  const groups = parseIpv6Groups(name);
  if (!groups) return { name };
  const carried = extractMappedIpv4FromIpv6(groups);
  return carried ? { octets: carried } : { groups };
}

function parseIpv4Octets(text: string): number[] | undefined {
  const parts = text.split('.');
  if (parts.length !== 4 || !parts.every((part) => /^\d{1,3}$/.test(part))) return undefined;
  const octets = parts.map(Number);
  return octets.every((octet) => octet <= 255) ? octets : undefined;
}

function parseIpv6Groups(text: string): number[] | undefined {
  if (!/^[\da-f:.]*:[\da-f:.]*$/.test(text)) return undefined;
  // The parser brings every notation into the one without an IPv4 tail.
  const canonical = URL.parse(`http://[${text}]`)?.hostname.slice(1, -1);
  if (!canonical) return undefined;
  const [head = [], tail = []] = canonical
    .split('::')
    .map((part) => part.split(':').filter(Boolean));
  const zeros = Array<string>(8 - head.length - tail.length).fill('0');
  return [...head, ...zeros, ...tail].map((group) => Number.parseInt(group, 16));
}

/** The IPv4 address in one of the forms "::ffff:a.b.c.d" and "::a.b.c.d". */
function extractMappedIpv4FromIpv6(groups: number[]): number[] | undefined {
  const [sixth = 0, seventh = 0, eighth = 0] = groups.slice(5);
  if (!startsWith(groups, 0, 0, 0, 0, 0)) return undefined;
  const isCompatible = sixth === 0 && (seventh !== 0 || eighth > 1);
  if (sixth !== 0xffff && !isCompatible) return undefined;
  return [seventh >> 8, seventh & 0xff, eighth >> 8, eighth & 0xff];
}

const firstOf = (numbers: number[]) => numbers[0] ?? 0;
const startsWith = (numbers: number[], ...start: number[]) =>
  start.every((number, index) => numbers[index] === number);
