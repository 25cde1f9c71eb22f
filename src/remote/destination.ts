import { createHash } from 'node:crypto';
import { isIPv6 } from 'node:net';
import { RemoteError } from './errors/remoteError.ts';

/**
 * Characters that a destination may have. Neither the text nor its user or host may begin with "-". So no
 * destination can become an option of ssh, or inject a command where the configuration uses %h or %r.
 */
const ALLOWED = /^[A-Za-z0-9._@:%[\]-]$/;
const USER = /^\w[\w.-]*(?:@\w[\w.-]*)*$/;
const HOST = /^\w[\w.-]*$/;
const PORT = /^[1-9]\d{0,4}$/;
const ZONE = /^[\w.-]+$/;
const BLANK_OR_CONTROL = /[\s\u0000-\u001f\u007f-\u009f]/;

const SSH_URI_PREFIX = 'ssh://';
const MAX_DESTINATION_LENGTH = 1024;

interface HostAndPort {
  /** The host's name or address. An IPv6 address has no brackets, but may have a zone. */
  host: string;
  port?: number;
  ipv6: boolean;
}

interface SshDestination {
  /** The canonical form: `[user@]host`, or an ssh URI if there is a port. */
  destination: string;
  /** The form that users read: `[user@]host[:port]`. */
  label: string;
}

interface ParsedSshDestination extends SshDestination, HostAndPort {
  user?: string;
}

/** A destination as arguments of ssh: options, and the text after "--". */
export interface SshTarget {
  options: string[];
  destination: string;
}

/** Normalises a host that the user has typed or picked. Throws if the text is invalid. */
export function parseSshDestination(text: string): SshDestination {
  const { destination, label } = parseDestination(text);
  return { destination, label };
}

/** Whether the text is a host without user or port. */
export const isHostAlone = (text: string) =>
  text.length <= MAX_DESTINATION_LENGTH && (isHostName(text) || isAddress(text));

/** Turns a canonical destination into arguments of ssh. The port becomes an option, as ssh refuses URIs with IPv6. */
export function toSshTarget(text: string): SshTarget {
  const { destination, user, host, port } = parseDestination(text);
  if (destination !== text) {
    return refuse(`"${text.trim()}" must be normalized with parseSshDestination first.`);
  }
  if (port === undefined) return { options: [], destination };
  return { options: ['-p', String(port)], destination: withUser(user, host) };
}

/** The id that names a host's stored data. It is a hash, so it doesn't reveal the host's name. */
export function hostIdFor(destination: string, configFile?: string): string {
  const text = configFile === undefined ? destination : `${destination}\0${configFile}`;
  return createHash('sha256').update(text).digest('hex').slice(0, 12);
}

function parseDestination(input: string): ParsedSshDestination {
  const text = input.trim();
  if (!text) refuse('Enter an SSH host, for example "devbox" or "user@host:2222".');
  if (text.length > MAX_DESTINATION_LENGTH) {
    refuse(`The SSH host is too long (at most ${MAX_DESTINATION_LENGTH} characters).`);
  }
  if (text.startsWith('-')) refuse('The SSH host must not start with "-".');
  if (BLANK_OR_CONTROL.test(text)) {
    refuse('The SSH host must not contain spaces or control characters.');
  }
  const isUri = text.startsWith(SSH_URI_PREFIX);
  const body = isUri ? text.slice(SSH_URI_PREFIX.length) : text;
  for (const char of body) {
    if (!ALLOWED.test(char)) refuse(`The SSH host must not contain ${describeChar(char)}.`);
  }
  return isUri ? parseUri(body) : parsePlain(body);
}

/** Parses `[user@]host[:port]`. As in ssh, the user ends at the last "@". */
function parsePlain(text: string): ParsedSshDestination {
  const at = text.lastIndexOf('@');
  const user = at < 0 ? undefined : text.slice(0, at);
  if (user !== undefined) checkUser(user);
  return canonical(parseHostPort(text.slice(at + 1)), user);
}

/** Parses an ssh URI. As in ssh, the user ends at the first "@" and is percent-encoded. */
function parseUri(body: string): ParsedSshDestination {
  const [encoded, ...rest] = body.includes('@') ? body.split('@') : [undefined, body];
  const [hostPart = '', ...more] = rest;
  if (more.length) refuse('Write "@" inside the user name of an ssh:// URI as %40.');
  const user = encoded === undefined ? undefined : percentDecode(encoded);
  if (user !== undefined) checkUser(user, encoded);
  if (!hostPart.startsWith('[') && hostPart.split(':').length > 2) {
    refuse('Write an IPv6 address in an ssh:// URI in brackets, for example ssh://[::1]:2222.');
  }
  return canonical(parseHostPort(hostPart), user);
}

function percentDecode(text: string): string {
  if (/%(?![\da-f]{2})/i.test(text)) {
    refuse(`Invalid percent-encoding in the user name "${text}".`);
  }
  return text.replace(/%(..)/g, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
}

function parseHostPort(text: string): HostAndPort {
  if (text.startsWith('[')) {
    const end = text.indexOf(']');
    if (end < 0) refuse(`Missing "]" after the IPv6 address in "${text}".`);
    const host = checkIPv6(text.slice(1, end));
    const rest = text.slice(end + 1);
    if (!rest) return { host, ipv6: true };
    if (!rest.startsWith(':')) refuse(`Unexpected "${rest}" after "]".`);
    return { host, port: checkPort(rest.slice(1)), ipv6: true };
  }
  const [host = '', port, ...more] = text.split(':');
  if (more.length) return { host: checkIPv6(text), ipv6: true };
  checkHost(host);
  return port === undefined ? { host, ipv6: false } : { host, port: checkPort(port), ipv6: false };
}

function checkUser(user: string, asWritten = user): void {
  if (!user) refuse('The user name before "@" is missing.');
  if (user.startsWith('-')) refuse('The user name must not start with "-".');
  if (!USER.test(user)) refuse(`"${asWritten}" isn't a valid user name.`);
}

function checkHost(host: string): void {
  if (!host) refuse('The host name is missing.');
  if (host.startsWith('-')) refuse('The host name must not start with "-".');
  if (!isHostName(host)) refuse(`"${host}" isn't a valid host name.`);
}

const isHostName = (text: string) => HOST.test(text) && !text.includes('..');

function checkPort(text: string): number {
  const port = PORT.test(text) ? Number(text) : Number.NaN;
  if (port <= 65535) return port;
  return refuse(`Invalid port "${text}": use a number from 1 to 65535.`);
}

function checkIPv6(text: string): string {
  if (isAddress(text)) return text;
  return refuse(
    `"${text}" isn't a valid IPv6 address. Write an IPv6 address with a port in brackets, for example [::1]:2222.`,
  );
}

/** Whether the text is an IPv6 address, perhaps with a zone. */
function isAddress(text: string): boolean {
  const [address = '', ...zone] = text.split('%');
  return isIPv6(address) && (zone.length === 0 || ZONE.test(zone.join('%')));
}

function canonical(target: HostAndPort, user?: string): ParsedSshDestination {
  const { host, port, ipv6 } = target;
  if (port === undefined) {
    const label = withUser(user, host);
    return { ...target, user, destination: label, label };
  }
  const hostAndPort = `${ipv6 ? `[${host}]` : host}:${port}`;
  const encodedUser = user?.replaceAll('@', '%40');
  return {
    ...target,
    user,
    destination: SSH_URI_PREFIX + withUser(encodedUser, hostAndPort),
    label: withUser(user, hostAndPort),
  };
}

const withUser = (user: string | undefined, host: string) =>
  user === undefined ? host : `${user}@${host}`;

function describeChar(char: string): string {
  if (/[!-~]/.test(char)) return `"${char}"`;
  return `U+${char.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;
}

function refuse(message: string): never {
  throw new RemoteError('INVALID_DESTINATION', message);
}
