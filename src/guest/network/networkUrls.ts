/** Decides which addresses the network log may contain, and removes secrets from them. */
import { queryOf } from '../../util/queryOf.ts';
import { CORPORATE_DOMAIN, PRIVATE_PRODUCT_HOSTS } from '../../util/services.ts';
import {
  IDENTITY_TENANT_SUFFIXES,
  PROTECTED_EXACT_OR_SUBDOMAIN_HOSTS,
  PROTECTED_IDP_PUBLIC_HOSTS,
  PROTECTED_OAUTH_TOKEN_ENDPOINTS,
} from '../siteLists.ts';
import { isAtOrBelow, isLinkLocalHost, normalizeHostname } from '../urls/hostClasses.ts';
import { sanitizeUntrustedNetworkText } from './untrustedText.ts';

export const MAX_URL_CHARS = 1_024;
const MAX_NESTED_URLS = 8;
/** Length of an address that is read. Pages can use 2 MB: many such would block the main process or fill its memory. */
const MAX_READ_CHARS = 16_384;
/** Parameters that may hold the address of a redirect. The first one that is there counts. */
const REDIRECT_PARAMS = ['url', 'continue', 'redirect_uri'];
const REDIRECT_RE = new RegExp(`[?&](${REDIRECT_PARAMS.join('|')})=https?(:|%3a)`, 'i');

const SENSITIVE_QUERY_PARAMS: ReadonlySet<string> = new Set([
  ...['access_token', 'id_token', 'refresh_token', 'client_secret', 'api_key', 'apikey'],
  ...['password', 'passwd', 'auth_token', 'session_token', 'csrf_token', 'xsrf_token'],
  ...['samlresponse', 'samlrequest', 'x-brkw-signature', 'x-brkw-credential'],
  ...['x-amz-security-token', 'x-amz-signature', 'x-amz-credential'],
  ...['code', 'state', 'token', 'sig', 'signature', 'key', 'secret'],
]);
const SENSITIVE_NAME_SUFFIX_RE = /[-_.](token|sig|signature|key|secret|credential|password)$/i;

/** The beginning of an address. A slice alone would keep the whole address in memory. */
export const beginningOf = (url: string): string =>
  url.length > MAX_READ_CHARS ? Buffer.from(url.slice(0, MAX_READ_CHARS)).toString() : url;

/**
 * Whether a request must stay out of the log altogether: for sign-ins, tokens, cloud metadata and all that isn't
 * plain web traffic, also when the address only leads on to such a place.
 */
export function isProtectedNetworkUrl(rawUrl: string): boolean {
  const whole = rawUrl.trim();
  let address = beginningOf(whole);
  // What is cut off may name the host, or a sign-in.
  const isCut = address !== whole;
  if (isCut && (!/^https?:\/\/[^/]+\//i.test(address) || REDIRECT_RE.test(whole))) return true;
  for (let count = 0; count < MAX_NESTED_URLS; count++) {
    const url = URL.parse(address);
    if (!url) return count === 0;
    if (isProtectedPlace(url)) return true;
    const query = queryOf(url);
    const param = REDIRECT_PARAMS.find((name) => query.has(name));
    const target = (param && query.get(param)) ?? '';
    if (!/^https?:\/\//i.test(target) || target === address) return false;
    address = target;
  }
  // Addresses nested so deep are taken for an attempt to hide one.
  return true;
}

function isProtectedPlace({ protocol, hostname, pathname }: URL): boolean {
  const host = normalizeHost(hostname);
  if (!/^https?:$/.test(protocol) || !host || isLinkLocalHost(host)) return true;
  if (isAtOrBelow(host, PROTECTED_EXACT_OR_SUBDOMAIN_HOSTS)) return true;
  const path = pathname.toLowerCase();
  const handsOutTokens = PROTECTED_OAUTH_TOKEN_ENDPOINTS.some(
    ([known, start]) => host === known && path.startsWith(start),
  );
  if (handsOutTokens) return true;
  const isTenant = IDENTITY_TENANT_SUFFIXES.some((suffix) => host.endsWith(suffix));
  return isTenant && !isAtOrBelow(host, PROTECTED_IDP_PUBLIC_HOSTS);
}

/** Whether a page of another origin requests one of the maker's private hosts. */
export function isCrossOriginSensitiveBrackwellUrl(
  rawUrl: string,
  documentOrigin: string | undefined,
): boolean {
  const url = URL.parse(rawUrl.trim());
  if (!url) return true;
  if (documentOrigin && url.origin === documentOrigin) return false;
  return isAtOrBelow(normalizeHost(url.hostname), SENSITIVE_HOSTS);
}
const SENSITIVE_HOSTS = [CORPORATE_DOMAIN, ...PRIVATE_PRODUCT_HOSTS];

/** The address without credentials, secrets and control characters. Empty if it is invalid. */
export function sanitizeNetworkUrl(rawUrl: string): string {
  const url = URL.parse(rawUrl.trim().slice(0, 4 * MAX_URL_CHARS));
  if (!url) return '';
  url.username = '';
  url.password = '';
  const redacted = new Set<string>();
  const params = [...queryOf(url)].flatMap(([name, value]): [string, string][] => {
    if (!isSensitiveParamName(name)) return [[name, value]];
    if (redacted.has(name)) return [];
    redacted.add(name);
    return [[name, '[REDACTED]']];
  });
  // Only then, as this would write the rest of the query in another way, too.
  if (redacted.size > 0) url.search = new URLSearchParams(params).toString();
  return sanitizeUntrustedNetworkText(url.href, MAX_URL_CHARS);
}

function isSensitiveParamName(rawName: string): boolean {
  const name = rawName.trim().toLowerCase();
  return SENSITIVE_QUERY_PARAMS.has(name) || SENSITIVE_NAME_SUFFIX_RE.test(name);
}

const normalizeHost = (host: string) => normalizeHostname(host).replace(/^www\./, '');
