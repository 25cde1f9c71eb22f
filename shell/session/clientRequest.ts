/*
 * Implements the requests that the application sends itself, as an event emitter and as a `fetch`
 * built on it. Headers and body are collected until `end`, then sent with the session's cookies. A
 * redirect is announced by an event and, if followed, goes through the same sending again with a
 * new address and perhaps another method. A request thus leads to a response or an error, while an
 * abort silences later errors.
 */
import type { IncomingMessage } from 'node:http';
import { ElectronObject } from '../electronObject.ts';
import { toResponse } from './client.ts';
import type { Traffic } from './traffic.ts';

type Options = Electron.ClientRequestConstructorOptions;
type Supported = Pick<Electron.ClientRequest, 'setHeader' | 'write' | 'abort' | 'followRedirect'>;

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MAX_REDIRECTS = 20;
/** Headers that the application can't set. Chromium fails such a request. */
const FORBIDDEN_HEADERS =
  /^(content-length|cookie2|host|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/i;

/** A request that the application itself sends. The body is sent once it is complete. */
export class ClientRequest extends ElectronObject implements Supported {
  #options: Options;
  #traffic: Traffic;
  #url: URL;
  #method: string;
  #headers = new Map<string, string>();
  /**
   * Kept after sending, since a redirect with status 307 or 308 sends it again.
   */
  #body: Buffer[] = [];
  #redirects = 0;
  #following = false;
  #aborting = new AbortController();

  constructor(options: Options, traffic: Traffic) {
    super();
    this.#options = options;
    this.#traffic = traffic;
    const { method = 'GET', headers = {} } = options;
    this.#url = addressOf(this.#options);
    this.#method = method.toUpperCase();
    for (const [name, value] of Object.entries(headers)) this.setHeader(name, String(value));
  }

  setHeader(name: string, value: string): void {
    // Names that differ only in case are one header, and the last value wins.
    this.#headers.set(name.toLowerCase(), value);
  }

  write(chunk: string | Buffer): void {
    // Copies the chunk, so the caller may reuse its buffer before the request is sent.
    this.#body.push(Buffer.from(chunk as string));
  }
  end(chunk?: string | Buffer): this {
    if (chunk) this.write(chunk);
    // Even a forbidden header is reported by an event after this method has returned, not by an
    // exception.
    this.#send().catch((error) => this.#fail(error));
    return this;
  }
  abort(): void {
    if (this.#aborting.signal.aborted) return;
    this.#aborting.abort();
    this.emit('abort');
    this.emit('close');
  }
  followRedirect(): void {
    this.#following = true;
  }

  #fail(error: unknown): void {
    // An abort makes the pending request fail, but listeners have already heard `abort` and
    // `close`.
    if (!this.#aborting.signal.aborted) this.emit('error', error);
  }

  async #send(): Promise<void> {
    const refused = [...this.#headers.keys()].find((name) => FORBIDDEN_HEADERS.test(name));
    if (refused) throw new Error('net::ERR_INVALID_ARGUMENT');
    const url = this.#url;
    const headers: Record<string, string> = Object.fromEntries(this.#headers);
    // Asked again after each redirect, as the cookies depend on the address. If the jar has some,
    // they replace a `cookie` header of the application.
    const cookie = this.#sendsCookies() ? await this.#traffic.jar.headerFor(url) : '';
    const response = await this.#traffic.send(url, {
      method: this.#method,
      headers: { ...headers, ...(cookie && { cookie }) },
      body: Buffer.concat(this.#body),
      signal: this.#aborting.signal,
    });
    await this.#receive(url, response);
  }

  async #receive(url: URL, response: IncomingMessage): Promise<void> {
    const { statusCode = 0, headers } = response;
    // Comes first, so that a redirect's cookies are stored before the next request looks for them.
    await this.#traffic.jar.keep(url, headers['set-cookie'] ?? []);
    if (!REDIRECTS.has(statusCode) || !headers.location)
      return void this.emit('response', response);
    // Reads the unused body to its end, which frees the connection for another request.
    response.resume();
    const target = URL.parse(headers.location, url.href);
    if (target) this.#redirect(statusCode, target, headers);
    else this.#fail(new Error('net::ERR_INVALID_REDIRECT'));
  }

  #sendsCookies(): boolean {
    const { credentials, useSessionCookies, origin } = this.#options;
    // Compares with the current address, so a redirect to another origin sends no cookies.
    if (credentials === 'same-origin') return origin === this.#url.origin;
    return credentials === 'include' || useSessionCookies === true;
  }

  #redirect(status: number, target: URL, headers: NodeJS.Dict<string | string[]>): void {
    const { redirect = 'follow' } = this.#options;
    if (redirect === 'error')
      return this.#fail(new Error("Attempted to redirect, but redirect policy was 'error'"));
    // A POST answered with 302 becomes a GET without its body. With 307 it stays a POST and keeps
    // it.
    const keepsMethod = status === 307 || status === 308 || /^(GET|HEAD)$/.test(this.#method);
    const method = keepsMethod ? this.#method : 'GET';
    const values = Object.entries(headers).map(([name, value]) => [name, [value ?? ''].flat()]);
    // With "manual", only a listener that calls `followRedirect` during the event turns this on. A
    // later call has no effect, because the check follows at once.
    this.#following = redirect === 'follow';
    this.emit('redirect', status, method, target.href, Object.fromEntries(values));
    if (!this.#following) return this.#fail(new Error('Redirect was cancelled'));
    // Twenty redirects are followed and the next one fails, after its event.
    if (++this.#redirects > MAX_REDIRECTS)
      return this.#fail(new Error('net::ERR_TOO_MANY_REDIRECTS'));
    if (!keepsMethod) this.#body = [];
    this.#method = method;
    this.#url = target;
    this.#send().catch((error) => this.#fail(error));
  }
}

/** The address, which may be given whole or in parts. */
function addressOf({ url, protocol = 'http:', hostname, port, path = '/' }: Options): URL {
  return new URL(url ?? `${protocol}//${hostname}${port ? `:${port}` : ''}${path}`);
}

/** A `fetch` for a session. As in Electron, it fails if a redirect isn't to be followed. */
export async function fetchWith(
  traffic: Traffic,
  input: string | Request,
  init?: RequestInit,
): Promise<Response> {
  const request = input instanceof Request && !init ? input : new Request(input, init);
  const { url, method, headers, redirect } = request;
  // No origin is passed on, so "same-origin", the default of a `Request`, would never send
  // cookies.
  const credentials = request.credentials === 'omit' ? 'omit' : 'include';
  const outgoing = new ClientRequest({ url, method, redirect, credentials }, traffic);
  headers.forEach((value, name) => void outgoing.setHeader(name, value));
  const body = Buffer.from(await request.arrayBuffer());
  // The caller's own signal, as that of the copied request stops working once the request is garbage-collected.
  const signal = () => init?.signal ?? request.signal;
  return new Promise((resolve, reject) => {
    const abort = () => {
      outgoing.abort();
      // An abort emits no `error`, so the promise must be rejected here.
      reject(signal().reason);
    };
    // The signal may have fired while the body was being read, before the listener below existed.
    if (signal().aborted) return abort();
    signal().addEventListener('abort', abort, { once: true });
    outgoing.on('error', reject);
    outgoing.on('response', (response) => {
      // Until the body has ended, an abort must still stop it. Afterwards a long-lived signal
      // shouldn't collect listeners.
      response.once('close', () => signal().removeEventListener('abort', abort));
      resolve(toResponse(response));
    });
    outgoing.end(body);
  });
}
