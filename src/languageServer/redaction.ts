import { queryOf } from '../util/queryOf.ts';
import { isTokenSegment, withFragment } from './bootstrapToken.ts';

const REDACTED = 'REDACTED';
const REDACTED_QUERY_PARAMS = ['csrf', '_workstationAccessToken', '_cloudshellAccessToken'];
const SENSITIVE_ARG_NAMES = [
  '--csrf_token',
  '--extension_server_csrf_token',
  '--host_bridge_token',
];

/** Replaces the tokens in a URL, so that it can be logged. */
export function redactUrlTokens(urlString: string): string {
  const url = URL.parse(urlString);
  if (!url) return urlString;
  const query = queryOf(url);
  const secrets = REDACTED_QUERY_PARAMS.filter((name) => query.has(name));
  for (const name of secrets) query.set(name, REDACTED);
  // Without secrets the query keeps its spelling.
  if (secrets.length > 0) url.search = query.toString();
  const segments = url.hash.slice(1).split('&');
  if (!segments.some(isTokenSegment)) return url.href;
  const redacted = segments.map((each) => (isTokenSegment(each) ? `t=${REDACTED}` : each));
  return withFragment(url, redacted);
}

/** Replaces the tokens in all URLs of a text. */
export const redactUrlsIn = (text: string) => text.replace(/https?:\S+/g, redactUrlTokens);

/** Replaces the tokens in a command line, so that it can be logged. */
export function redactSensitiveArgsForLog(args: readonly string[]): string[] {
  let isValue = false;
  return args.map((arg) => {
    if (isValue) {
      isValue = false;
      return REDACTED;
    }
    const name = arg.replace(/=.*/s, '');
    if (!SENSITIVE_ARG_NAMES.includes(name)) return arg;
    isValue = arg === name;
    return isValue ? arg : `${name}=${REDACTED}`;
  });
}
