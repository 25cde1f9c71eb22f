import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { escapeHtml } from '../../util/html.ts';
import { unexpected } from '../../util/unexpected.ts';
import { PAGES } from './callbackPages.ts';
import { replaceState, SIGN_IN_CALLBACK_PATH } from './hostSignInUrls.ts';

/** Where a sign-in's callback comes in, and how it is recognised. */
export interface SignInTarget {
  port: number;
  path?: string;
  /** The `state` that the host has chosen, which it gets back with the callback. */
  hostState: string;
  /** The only origin that the callback may name in its `iss` parameter. */
  issuer?: string;
  listenHosts: string[];
}

export interface SignInCallbackOptions extends SignInTarget {
  /** The application's `state`, which the callback must have. The host doesn't know it, so it can't fake a callback. */
  state: string;
  ttlMs: number;
  /** The page that the browser shows after a successful sign-in. */
  successUrl?: string;
  onSignedIn?: () => void;
  hostLabel?: string;
  /** Passes the callback's path and query on to the host and gives the HTTP status. */
  relay: (pathAndQuery: string) => Promise<number>;
  log?: (line: string) => void;
}

type SignInCallbackEnd = 'relayed' | 'refused' | 'expired' | 'closed';

export interface SignInCallbackHandle extends SignInTarget {
  path: string;
  state: string;
  ended: Promise<SignInCallbackEnd>;
  close(): Promise<void>;
}

const SECURITY_HEADERS = {
  'Cache-Control': 'no-store',
  'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
  // The page's address contains the sign-in code.
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  Connection: 'close',
};

/** Bytes in a callback's headers. Browsers send the cookies of all servers on `localhost`. */
const MAX_HEADER_BYTES = 256 * 2 ** 10;

/** Listens for the callback of a sign-in. Resolves when it listens on all addresses. */
export async function startSignInCallback(
  options: SignInCallbackOptions,
): Promise<SignInCallbackHandle> {
  const { successUrl } = options;
  if (successUrl && new URL(successUrl).protocol !== 'https:') {
    throw new Error('The sign-in success page must be https');
  }
  const callback = new SignInCallback(options);
  await callback.listen();
  return callback;
}

class SignInCallback implements SignInCallbackHandle {
  readonly port: number;
  readonly path: string;
  readonly state: string;
  readonly hostState: string;
  readonly issuer?: string;
  readonly listenHosts: string[];
  readonly #options: SignInCallbackOptions;
  readonly #hostLabel: string;
  readonly #servers: Server[] = [];
  readonly #ended = Promise.withResolvers<SignInCallbackEnd>();
  #expiry?: NodeJS.Timeout;
  #isTaken = false;
  #closed?: Promise<void>;

  constructor(options: SignInCallbackOptions) {
    this.port = options.port;
    this.path = options.path ?? SIGN_IN_CALLBACK_PATH;
    this.state = options.state;
    this.hostState = options.hostState;
    this.issuer = options.issuer;
    this.listenHosts = options.listenHosts;
    this.#options = options;
    this.#hostLabel = escapeHtml(options.hostLabel ?? 'the SSH host');
  }

  get ended(): Promise<SignInCallbackEnd> {
    return this.#ended.promise;
  }

  async listen(): Promise<void> {
    for (const host of this.listenHosts) {
      const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
        void this.#answer(request, response);
      });
      this.#servers.push(server);
      try {
        await once(server.listen(this.port, host), 'listening');
      } catch (error) {
        if (host === '::1' && isWithoutAddress(error)) continue;
        await this.close();
        throw error;
      }
      server.on('error', (error) => this.#log(`Sign-in callback error: ${error.message}`));
    }
    // Started last, as servers that don't listen yet can't be closed.
    this.#expiry = setTimeout(() => {
      this.#log('Gave up waiting for the sign-in callback.');
      void this.#end('expired');
    }, this.#options.ttlMs).unref();
  }

  close(): Promise<void> {
    return this.#end('closed');
  }

  /** Stops listening. Only the first reason counts. */
  #end(reason: SignInCallbackEnd): Promise<void> {
    this.#closed ??= this.#closeAll(reason);
    return this.#closed;
  }

  async #closeAll(reason: SignInCallbackEnd): Promise<void> {
    clearTimeout(this.#expiry);
    await Promise.all(
      this.#servers.map((server) => {
        const closed = new Promise((resolve) => server.close(resolve));
        server.closeAllConnections();
        return closed;
      }),
    );
    this.#ended.resolve(reason);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = this.#isTaken || this.#closed ? undefined : this.#callbackOf(request);
    if (!url) return send(response, 404, 'Not found\n', 'text/plain; charset=utf-8');
    this.#isTaken = true;
    clearTimeout(this.#expiry);
    const { socket } = request;
    if (!fromIssuer(url, this.issuer)) {
      this.#log('Refused a sign-in callback from another server.');
      response.on('close', () => void this.#end('refused'));
      return send(response, 400, PAGES.otherIssuer(this.#hostLabel));
    }
    // Closing with the answer would cut it off before the browser has read it.
    socket.once('close', () => void this.#end('relayed'));
    const { status, body, location } = await this.#relay(url);
    if (this.#closed || socket.destroyed) return;
    if (location) response.writeHead(status, { ...SECURITY_HEADERS, ...location }).end();
    else send(response, status, body);
  }

  /** The address of a request if it is the expected callback. */
  #callbackOf({ method, url = '' }: IncomingMessage): URL | undefined {
    const parsed = URL.parse(url, 'http://localhost');
    if (method !== 'GET' || parsed?.pathname !== this.path) return undefined;
    const states = parsed.searchParams.getAll('state');
    return states.length === 1 && states[0] === this.state ? parsed : undefined;
  }

  async #relay(url: URL): Promise<Answer> {
    const { relay, onSignedIn, successUrl } = this.#options;
    let status: number;
    try {
      status = await relay(`${this.path}?${withHostState(url.search, this.hostState)}`);
    } catch (error) {
      // The error's message may contain the sign-in code.
      this.#log(`Could not pass the sign-in callback on (${codeOf(error)}).`);
      return { status: 502, body: PAGES.unreachable(this.#hostLabel) };
    }
    this.#log(`Passed the sign-in callback on (HTTP ${status}).`);
    if (status < 200 || status > 399) {
      return { status: 502, body: PAGES.refused(this.#hostLabel, status) };
    }
    try {
      onSignedIn?.();
    } catch (error) {
      // This doesn't change that the user has signed in.
      unexpected(error);
    }
    if (!successUrl) return { status: 200, body: PAGES.signedIn };
    return { status: 302, body: '', location: { Location: successUrl, 'Content-Length': 0 } };
  }

  #log(line: string): void {
    this.#options.log?.(line);
  }
}

interface Answer {
  status: number;
  body: string;
  location?: { Location: string; 'Content-Length': number };
}

function send(
  response: ServerResponse,
  status: number,
  body: string,
  type = 'text/html; charset=utf-8',
): void {
  const length = { 'Content-Type': type, 'Content-Length': Buffer.byteLength(body) };
  response.writeHead(status, { ...SECURITY_HEADERS, ...length }).end(body);
}

/** Whether this computer lacks the address. Then no other program can intercept the callback there. */
const isWithoutAddress = (error: unknown) =>
  ['EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes((error as NodeJS.ErrnoException).code ?? '');

function codeOf(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown error';
  const { code } = error as NodeJS.ErrnoException;
  return typeof code === 'string' ? code : error.name;
}

/** Whether a callback comes from the expected server. Many servers send no `iss` parameter, so it may be missing. */
export function fromIssuer(url: URL, issuer: string | undefined): boolean {
  const senders = url.searchParams.getAll('iss');
  if (issuer === undefined || senders.length === 0) return true;
  const sender = senders.length === 1 ? URL.parse(senders[0]!) : null;
  return sender?.protocol === 'https:' && sender.origin === issuer;
}

/** Puts the host's own `state` back into the callback's query. */
export const withHostState = (search: string, hostState: string) =>
  replaceState(search, hostState, (name) => name === 'state');
