import { setTimeout as pause } from 'node:timers/promises';
import { getActiveLsBaseUrl, getActiveLsCsrfToken } from './endpoint.ts';
import { postToLanguageServer, readBody } from './loopbackCall.ts';

const ACTIVE_LS_MINT_ATTEMPT_TIMEOUT_MS = 5000;
const ACTIVE_LS_MINT_MAX_WAIT_MS = 30_000;
const ACTIVE_LS_MINT_RETRY_DELAY_MS = 150;
/** Longest answer, in characters. In bytes it may be three times as long. */
const MAX_MINT_RESPONSE_BYTES = 4096;

export type MintOutcome =
  { kind: 'ok'; token: string } | { kind: 'retryable_failure' } | { kind: 'definitive_failure' };

const RETRYABLE: MintOutcome = { kind: 'retryable_failure' };
const DEFINITIVE: MintOutcome = { kind: 'definitive_failure' };

const LOOPBACK_HOSTNAMES = ['127.0.0.1', 'localhost', '::1', '[::1]'];

export function isLoopbackHostname(hostname: string): boolean {
  return LOOPBACK_HOSTNAMES.includes(hostname.toLowerCase());
}

/** Asks the language server for a one-time token, with which the next page load signs in. Never rejects. */
export async function mintActiveLsBootstrapToken(): Promise<string | undefined> {
  const serverBaseUrl = getActiveLsBaseUrl();
  const csrfToken = getActiveLsCsrfToken();
  if (!serverBaseUrl || !csrfToken) return undefined;
  return mintBootstrapTokenWithRetry({
    serverBaseUrl,
    csrfToken,
    attemptTimeoutMs: ACTIVE_LS_MINT_ATTEMPT_TIMEOUT_MS,
    maxWaitMs: ACTIVE_LS_MINT_MAX_WAIT_MS,
    retryDelayMs: ACTIVE_LS_MINT_RETRY_DELAY_MS,
  });
}

interface MintParams {
  serverBaseUrl: string;
  csrfToken: string;
  attemptTimeoutMs: number;
  maxWaitMs: number;
  retryDelayMs: number;
}

/**
 * Retries failed connections until the deadline, since the server reports its port seconds before it accepts
 * connections. Any definite answer ends the retries.
 */
export async function mintBootstrapTokenWithRetry(params: MintParams): Promise<string | undefined> {
  const { serverBaseUrl, csrfToken, attemptTimeoutMs, retryDelayMs } = params;
  for (let leftMs = Math.max(1, params.maxWaitMs); leftMs > 0; ) {
    const began = performance.now();
    const timeoutMs = Math.min(attemptTimeoutMs, leftMs);
    const outcome = await mintBootstrapTokenAttempt({ serverBaseUrl, csrfToken, timeoutMs });
    if (outcome.kind === 'ok') return outcome.token;
    if (outcome.kind === 'definitive_failure') return undefined;
    await pause(retryDelayMs);
    // More than the timeouts allow can only be the computer's sleep, in which the server slept too.
    leftMs -= Math.min(Math.max(1, performance.now() - began), timeoutMs + retryDelayMs);
  }
  return undefined;
}

interface MintAttemptParams {
  serverBaseUrl: string;
  csrfToken: string;
  timeoutMs: number;
}

async function mintBootstrapTokenAttempt(params: MintAttemptParams): Promise<MintOutcome> {
  const { serverBaseUrl, csrfToken, timeoutMs } = params;
  const url = URL.parse('/auth/mint', serverBaseUrl);
  if (!url || !csrfToken || !/^https?:$/.test(url.protocol) || !isLoopbackHostname(url.hostname)) {
    return DEFINITIVE;
  }
  try {
    const signal = AbortSignal.timeout(timeoutMs);
    const response = await postToLanguageServer(url, { csrfToken, signal });
    const body = await readBody(response, 3 * MAX_MINT_RESPONSE_BYTES);
    if (body === undefined || body.length > MAX_MINT_RESPONSE_BYTES) return DEFINITIVE;
    if ([502, 503, 504].includes(response.statusCode ?? 0)) return RETRYABLE;
    const token = response.statusCode === 200 && tokenIn(body);
    return token ? { kind: 'ok', token } : DEFINITIVE;
  } catch (error) {
    // Only an invalid request gives a TypeError, and would do so again. Other errors come from the connection.
    return error instanceof TypeError ? DEFINITIVE : RETRYABLE;
  }
}

function tokenIn(body: string): string | undefined {
  try {
    const token: unknown = JSON.parse(body)?.bootstrapToken;
    // A lone surrogate can't be encoded in a URL.
    return typeof token === 'string' && token.isWellFormed() ? token : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a segment of a URL's fragment holds a bootstrap token. */
export const isTokenSegment = (segment: string) => segment === 't' || segment.startsWith('t=');

export const hasBootstrapToken = (url: string) =>
  URL.parse(url)?.hash.slice(1).split('&').some(isTokenSegment) ?? false;

/** Replaces the fragment's token, or removes it when none is given. */
export function withBootstrapTokenFragment(urlString: string, bootstrapToken?: string): string {
  const url = URL.parse(urlString);
  if (!url) return urlString;
  const segments = url.hash
    .slice(1)
    .split('&')
    .filter((segment) => segment && !isTokenSegment(segment));
  if (bootstrapToken) segments.push(`t=${encodeURIComponent(bootstrapToken)}`);
  return withFragment(url, segments);
}

/** Replaces the URL's fragment. The first segment may itself begin with a "#", which stays. */
export function withFragment(url: URL, segments: readonly string[]): string {
  url.hash = segments.length > 0 ? `#${segments.join('&')}` : '';
  return url.href;
}

/** The address that a window loads when the server has moved to another port. Undefined if it keeps its page. */
export function buildLsRestartWindowUrl(
  currentWindowUrl: string,
  newServerBaseUrl: string,
): string | undefined {
  const base = URL.parse(newServerBaseUrl);
  if (!base) return undefined;
  const current = URL.parse(currentWindowUrl.trim());
  const isBlank = !current || current.href === 'about:blank';
  if (isBlank || current.protocol === 'chrome-error:') return `${newServerBaseUrl}/`;
  if (!/^https?:$/.test(current.protocol) || !isLoopbackHostname(current.hostname)) {
    return undefined;
  }
  current.protocol = base.protocol;
  current.hostname = base.hostname;
  // The usual port is an empty one, which a host without a port would leave as it is.
  current.port = base.port;
  return withBootstrapTokenFragment(current.href);
}
