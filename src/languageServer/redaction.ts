import { queryOf } from '../util/queryOf.ts';
import { isTokenSegment, withFragment } from './bootstrapToken.ts';

const REDACTED = 'REDACTED';
const REDACTED_QUERY_PARAMS = ['csrf', '_workstationAccessToken', '_cloudshellAccessToken'];
const SENSITIVE_ARG_NAMES = [
  '--csrf_token',
  '--extension_server_csrf_token',
  '--host_bridge_token',
];

/** A URL as it may stand in a log. */
export function redactUrlTokens(urlString: string): string {
  const url = URL.parse(urlString);
  if (!url) return urlString;
  const query = queryOf(url);
  const secrets = REDACTED_QUERY_PARAMS.filter((name) => query.has(name));
  for (const name of secrets) query.set(name, REDACTED);
  // Else the query stays as it was written.
  if (secrets.length > 0) url.search = query.toString();
  const segments = url.hash.slice(1).split('&');
  if (!segments.some(isTokenSegment)) return url.href;
  const redacted = segments.map((each) => (isTokenSegment(each) ? `t=${REDACTED}` : each));
  return withFragment(url, redacted);
}

/** A text that names web addresses, as it may stand in a log. */
export const redactUrlsIn = (text: string) => text.replace(/https?:\S+/g, redactUrlTokens);

/** A child's command line as it may stand in a log. */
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
