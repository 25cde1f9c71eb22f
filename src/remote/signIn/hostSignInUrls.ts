/**
 * Decides which sign-ins an SSH host may open in the browser. The callback of a sign-in comes to a port of this
 * computer and is passed on to the host. So no parameter that the host chooses may gain it further access.
 */
import { isLocalNetworkHost } from '../localNetwork.ts';
import { SIGN_IN_CLIENTS } from './signInClients.ts';

/** The path on which the language server gets the callback of its sign-ins. */
export const SIGN_IN_CALLBACK_PATH = '/auth/callback';

/** A sign-in of the host's language server. */
export interface LsSignIn {
  callbackPort: number;
  /** The `state` parameter that the host has chosen. */
  state: string;
  /** The identity provider, for members of an organization. */
  provider?: string;
}

/** Any other sign-in that ends on a port of the host, such as a plugin's. */
export interface LoopbackSignIn {
  callbackPort: number;
  callbackPath: string;
  /** Loopback addresses that the browser may use for the callback. */
  listenHosts: string[];
  state: string;
  /** The origin of the sign-in page. */
  origin: string;
}

const SIGN_IN_PARAMS: readonly (string | undefined)[] = [
  'access_type',
  'client_id',
  'code_challenge',
  'code_challenge_method',
  'prompt',
  'provider_name',
  'redirect_uri',
  'response_type',
  'scope',
  'state',
];
/** Queries that all parsers read in the same way. */
const PLAIN_QUERY = /^\?[\w.~%+=&-]*$/;
const PLAIN_NAME = /^[\w.~-]+(?:=|$)/;
const WIF_PROVIDER_NAME =
  /^locations\/global\/workforcePools\/[a-z][a-z\d-]{4,61}[a-z\d]\/providers\/[a-z\d-]{4,32}$/;
/** A `state` long enough not to be guessed, of printable ASCII characters. */
const LOOPBACK_STATE = /^[!-~]{8,512}$/;
const LOOPBACK_REDIRECT = /^http:\/\/(localhost|127\.0\.0\.1):([1-9]\d{3,4})(\/[\w.~/-]*)?$/;

/** Recognises the language server's own sign-ins, all of whose parameters are known. */
export function classifyOpenUrl(url: URL): LsSignIn | undefined {
  if (!hasPlainParts(url)) return undefined;
  const names = [...url.searchParams.keys()];
  if (names.length > new Set(names).size) return undefined;
  if (!names.every((name) => SIGN_IN_PARAMS.includes(name))) return undefined;

  const get = (name: string) => url.searchParams.get(name) ?? undefined;
  const client = SIGN_IN_CLIENTS.find(
    ({ origin, paths, clientId }) =>
      origin === url.origin && paths.includes(url.pathname) && clientId === get('client_id'),
  );
  if (!client || get('response_type') !== 'code' || get('access_type') !== 'offline') return;
  if (get('code_challenge_method') !== 'S256' || !get('code_challenge')) return;
  const provider = get('provider_name');
  if (get('prompt') !== client.prompt) return;
  if (client.hasProvider ? !WIF_PROVIDER_NAME.test(provider ?? '') : provider !== undefined) return;
  if (!hasExactScopes(get('scope'), client.scopes)) return;

  const state = get('state');
  const redirect = parseLoopbackRedirect(get('redirect_uri'));
  if (!state || redirect?.callbackPath !== SIGN_IN_CALLBACK_PATH) return;
  const { callbackPort } = redirect;
  return provider ? { callbackPort, state, provider } : { callbackPort, state };
}

/** Whether a page belongs to a service that the language server signs in with. */
export const isSignInOrigin = (url: URL) =>
  SIGN_IN_CLIENTS.some(({ origin }) => origin === url.origin);

/**
 * Recognises any other sign-in with a loopback redirect, whatever its server. Parameters are refused with which
 * the server might sign in without asking the user.
 */
export function classifyLoopbackSignInUrl(url: URL): LoopbackSignIn | undefined {
  if (url.protocol !== 'https:' || !hasPlainParts(url)) return undefined;
  // %00 may cut a value, and %26 becomes another parameter in servers that decode twice.
  if (/%00|%26/.test(url.search)) return undefined;
  if (!queryParts(url.search).every((part) => PLAIN_NAME.test(part))) return undefined;

  // Some servers ignore the case of names. Of two equal names they may take either.
  const entries = [...url.searchParams].map(
    ([name, value]) => [name.toLowerCase(), value] as const,
  );
  const params = new Map(entries);
  if (params.size < entries.length) return undefined;
  // These two would overrule all other parameters.
  if (params.has('request') || params.has('request_uri')) return undefined;
  if (params.get('response_type') !== 'code') return undefined;
  if (params.get('code_challenge_method') !== 'S256' || !params.get('code_challenge')) return;
  if (!params.get('client_id') || /none/i.test(params.get('prompt') ?? '')) return undefined;

  const state = params.get('state') ?? '';
  const redirect = parseLoopbackRedirect(params.get('redirect_uri'));
  if (!redirect || !LOOPBACK_STATE.test(state)) return undefined;
  return { ...redirect, state, origin: url.origin };
}

/** Replaces the host's `state` in a sign-in address by the application's. */
export function withState(url: URL, state: string): URL {
  return withQuery(
    url,
    replaceState(url.search, state, (name) => name.toLowerCase() === 'state'),
  );
}

/** Replaces the `state` in a query, and leaves all other bytes as they are. */
export function replaceState(
  search: string,
  state: string,
  isState: (name: string) => boolean,
): string {
  const replacement = `state=${encodeURIComponent(state)}`;
  return queryParts(search)
    .map((part) => (isState(queryPartName(part)) ? replacement : part))
    .join('&');
}

/**
 * Makes the sign-in page ask the user for consent, even if the user has given it before. The page then names the
 * application that wants to sign in.
 */
export function withConsentPrompt(url: URL): URL {
  const isPrompt = (name: string) => name.toLowerCase() === 'prompt';
  const [name, value = ''] = [...url.searchParams].find(([name]) => isPrompt(name)) ?? [];
  const values = value.split(' ').filter(Boolean);
  if (name === 'prompt' && values.includes('consent')) return url;
  if (!values.includes('consent')) values.push('consent');
  const others = queryParts(url.search).filter((part) => part && !isPrompt(queryPartName(part)));
  return withQuery(
    url,
    [...others, `prompt=${values.map(encodeURIComponent).join('%20')}`].join('&'),
  );
}

/** Whether a sign-in would send its code to a program on this computer or in its local network. */
export function redirectsToLocalNetwork(url: URL): boolean {
  return [...url.searchParams].some(([name, value]) => {
    const target = name.toLowerCase() === 'redirect_uri' && URL.parse(value);
    return target && isLocalNetworkHost(target.hostname);
  });
}

const hasPlainParts = ({ username, password, hash, search }: URL) =>
  !username && !password && !hash && PLAIN_QUERY.test(search);

const queryParts = (search: string) => search.replace(/^\?/, '').split('&');

/** The decoded name of a parameter. Without the "&" the parser would drop a leading "?". */
const queryPartName = (part: string) => [...new URLSearchParams(`&${part}`).keys()][0] ?? '';

function withQuery(url: URL, query: string): URL {
  const copy = new URL(url);
  copy.search = query;
  return copy;
}

function hasExactScopes(scope: string | undefined, expected: readonly string[]): boolean {
  if (scope === undefined || /[^\S ]/.test(scope)) return false;
  const scopes = scope.split(' ');
  return scopes.length === expected.length && expected.every((each) => scopes.includes(each));
}

/** Reads a loopback redirect by its text, since a URL parser would also accept other spellings of the address. */
function parseLoopbackRedirect(
  redirect = '',
): Pick<LoopbackSignIn, 'callbackPort' | 'callbackPath' | 'listenHosts'> | undefined {
  const [, host, port, callbackPath = '/'] = LOOPBACK_REDIRECT.exec(redirect) ?? [];
  const callbackPort = Number(port);
  if (!(callbackPort >= 1024 && callbackPort <= 65535)) return undefined;
  // The browser would normalise such a path.
  if (/\/\/|\/\.\.?(?:\/|$)/.test(callbackPath)) return undefined;
  // The browser may resolve `localhost` to either address.
  const listenHosts = host === 'localhost' ? ['127.0.0.1', '::1'] : ['127.0.0.1'];
  return { callbackPort, callbackPath, listenHosts };
}
