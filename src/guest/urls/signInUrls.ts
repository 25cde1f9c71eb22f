/** Recognises sign-ins that can't run in a tab, but need the system browser or a popup window. */
import { queryOf } from '../../util/queryOf.ts';
import {
  ACCOUNT_SIGN_IN_HOST,
  CODE_HOSTING_HOSTS,
  DEVICE_ACCOUNT_HOSTS,
  FAMILY_WEB_SITE_HOST,
  OAUTH_DEDICATED_HOSTS,
  OAUTH_HOST_SUFFIXES,
  SOCIAL_NETWORK_HOSTS,
  TEAM_CHAT_HOSTS,
  VOICE_CHAT_HOSTS,
} from '../siteLists.ts';
import { isLoopbackHost, normalizeHostname } from './hostClasses.ts';
import { webUrl } from './webOrigins.ts';

const BRACKWELL_OAUTH_PATH_RE = /^(\/u\/\d+)?\/(o\/oauth2|signin\/oauth)(\/|$)/;

/** Redirect addresses of sign-ins that end by showing a code to copy. */
const OOB_REDIRECT_URIS: ReadonlySet<string> = new Set([
  'oob',
  'urn:ietf:wg:oauth:2.0:oob',
  'urn:ietf:wg:oauth:2.0:oob:auto',
]);

const URI_SCHEME_RE = /^([a-z][a-z\d+.-]*):/i;
/** Schemes of redirect addresses that a page can receive. Any other belongs to an application. */
const PAGE_REDIRECT_SCHEMES: ReadonlySet<string> = new Set([
  'storagerelay',
  'javascript',
  'data',
  'blob',
  'file',
  'about',
]);

/** Whether the address is a sign-in whose result goes to an application: it must run in the system browser. */
export function isExternalOnlyAuthUrl(url: string): boolean {
  const signIn = webUrl(url);
  if (!signIn || !isAccountSignIn(signIn)) return false;
  const redirectUri = extractBrackwellOAuthRedirectUri(signIn);
  return redirectUri !== undefined && isExternalOnlyRedirectUri(redirectUri);
}

const isAccountSignIn = ({ hostname, pathname }: URL) =>
  normalizeHostname(hostname) === ACCOUNT_SIGN_IN_HOST && BRACKWELL_OAUTH_PATH_RE.test(pathname);

/** Where the sign-in sends its result. Consent pages carry the address of the sign-in that they continue. */
function extractBrackwellOAuthRedirectUri(signIn: URL): string | undefined {
  const query = queryOf(signIn);
  const redirectUri = query.get('redirect_uri');
  if (redirectUri) return redirectUri;
  const next = query.get('continue');
  const continued = next ? webUrl(next, signIn.href) : undefined;
  if (!continued || !isAccountSignIn(continued)) return undefined;
  return queryOf(continued).get('redirect_uri') ?? undefined;
}

/** Whether only something outside the browser can receive the sign-in's result. */
function isExternalOnlyRedirectUri(redirectUri: string): boolean {
  const target = redirectUri.trim();
  if (OOB_REDIRECT_URIS.has(target.toLowerCase())) return true;
  const scheme = URI_SCHEME_RE.exec(target)?.[1]?.toLowerCase();
  if (!scheme || PAGE_REDIRECT_SCHEMES.has(scheme)) return false;
  if (scheme !== 'http' && scheme !== 'https') return true;
  const url = URL.parse(target);
  if (!url) return false;
  if (isLoopbackHost(url.hostname)) return true;
  return (
    scheme === 'https' &&
    normalizeHostname(url.hostname) === FAMILY_WEB_SITE_HOST &&
    url.pathname.replace(/(?<!\/)\/+$/, '') === '/oauth-callback'
  );
}

const AUTHORIZE = 'authori[sz](?:e|ation)';

/** Sites that also have other pages than sign-ins, and the paths of their sign-ins. */
const OAUTH_PATHS: readonly [hosts: readonly string[], path: RegExp][] = [
  [CODE_HOSTING_HOSTS, /^\/login\/(oauth|device)(\/|$)/],
  [DEVICE_ACCOUNT_HOSTS, /^\/auth(\/|$)/],
  [SOCIAL_NETWORK_HOSTS, /^(\/v\d+\.\d+)?\/dialog\/oauth(\/|$)/],
  [TEAM_CHAT_HOSTS, /^\/oauth\/(v2\/)?authorize(\/|$)/],
  [VOICE_CHAT_HOSTS, /^(\/api)?\/oauth2\/authorize(\/|$)/],
];
const OAUTH_IDP_LOGIN_PATH_RE = new RegExp(
  `^/(${AUTHORIZE}|oauth2?|login|u/login|idp/idx|app/[^/]+/sso)(/|$)`,
);
const OAUTH_PATH_SEGMENT_RE = new RegExp(
  `/(${[
    'o/oauth2',
    `oauth2?/(v\\d+(\\.\\d+)?/)?(${AUTHORIZE}|auth)`,
    '(signin|login)/oauth2?',
    `connect/${AUTHORIZE}`,
    'protocol/openid-connect/auth',
  ].join('|')})(/|$)`,
);
const AUTHORIZE_SEGMENT_RE = new RegExp(`/(${AUTHORIZE}|auth)(/|$)`);

/** Whether the address is a sign-in that reports back to the page that opened it, and so needs a popup window. */
export function isOAuthPopupUrl(url: string): boolean {
  const parsed = webUrl(url);
  const host = parsed && normalizeHostname(parsed.hostname);
  if (!parsed || !host) return false;
  if (OAUTH_DEDICATED_HOSTS.has(host)) return true;
  const path = parsed.pathname.toLowerCase();
  if (OAUTH_PATHS.some(([hosts, rule]) => hosts.includes(host) && rule.test(path))) return true;
  const isTenant = OAUTH_HOST_SUFFIXES.some((suffix) => host.endsWith(suffix));
  if (isTenant && OAUTH_IDP_LOGIN_PATH_RE.test(path)) return true;
  if (OAUTH_PATH_SEGMENT_RE.test(path)) return true;
  if (!AUTHORIZE_SEGMENT_RE.test(path)) return false;
  const query = queryOf(parsed);
  return query.has('client_id') && (query.has('redirect_uri') || query.has('response_type'));
}
