/** Removes secrets from headers before they are logged. */
import { isRecord } from '../../util/isRecord.ts';
import { isProtectedNetworkUrl, sanitizeNetworkUrl } from './networkUrls.ts';
import { sanitizeUntrustedNetworkText } from './untrustedText.ts';

export const MAX_HEADERS_PER_MESSAGE = 32;
export const MAX_HEADER_VALUE_CHARS = 256;
const MAX_HEADER_NAME_CHARS = 64;
/** Characters of a value that are searched for secrets. A server can send 256 KB, and the log keeps far less. */
const MAX_READ_VALUE_CHARS = 8_192;

export type NetworkHeaders = Record<string, string>;

const HARMLESS_HEADER_RE = /^(access-control-|sec-)/;
const SENSITIVE_HEADER_RE =
  /^$|^:|^(set-)?cookie2?$|^(proxy-)?authorization$|^(www|proxy)-authenticate$|^(x-(brkw|brackwell|corvell|tessmark)|corvell|cf-access)-|csrf|xsrf/;
const SENSITIVE_HEADER_TOKEN_RE =
  /(^|[-_])(cookie|auth|authorization|token|secret|api[-_]?key|password|passwd|session[-_]?id|jwt|bearer|credential|csrf|xsrf)([-_]|$)/;

/** Headers whose whole value is an address. */
const URL_HEADER_NAMES: ReadonlySet<string> = new Set([
  'location',
  'referer',
  'origin',
  'content-location',
]);

/** The first headers that are no secrets, with their names in lower case. */
export function scrubNetworkHeaders(rawHeaders: unknown): NetworkHeaders {
  const headers: NetworkHeaders = {};
  if (!isRecord(rawHeaders)) return headers;
  let count = 0;
  for (const [rawName, rawValue] of Object.entries(rawHeaders)) {
    const name = sanitizeUntrustedNetworkText(rawName, MAX_HEADER_NAME_CHARS).toLowerCase();
    const value = textOf(rawValue);
    if (isSensitiveHeaderName(name)) continue;
    if (name === 'location' && isProtectedNetworkUrl(value)) continue;
    headers[name] = scrubHeaderValue(name, value.slice(0, MAX_READ_VALUE_CHARS));
    if (++count === MAX_HEADERS_PER_MESSAGE) break;
  }
  return headers;
}

export function isSensitiveHeaderName(rawName: string): boolean {
  const name = rawName.trim().toLowerCase();
  if (HARMLESS_HEADER_RE.test(name)) return false;
  return SENSITIVE_HEADER_RE.test(name) || SENSITIVE_HEADER_TOKEN_RE.test(name);
}

function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.join(', ');
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : '';
}

function scrubHeaderValue(name: string, value: string): string {
  if (URL_HEADER_NAMES.has(name) && /^\s*https?:\/\//i.test(value))
    return sanitizeNetworkUrl(value);
  return sanitizeUntrustedNetworkText(withCleanUrls(name, value), MAX_HEADER_VALUE_CHARS);
}

/** Removes secrets from the addresses in `link` and `refresh` headers. */
function withCleanUrls(name: string, value: string): string {
  if (name === 'link') {
    return value.replace(/<([^<>]*)>/g, (_part, url) => `<${sanitizeNetworkUrl(url)}>`);
  }
  if (name === 'refresh') {
    return value.replace(
      /(url\s*=\s*["']?)([^"'\s;]*)/i,
      (_part, start, url) => start + sanitizeNetworkUrl(url),
    );
  }
  return value;
}
