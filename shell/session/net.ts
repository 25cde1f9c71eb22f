import { request as requestPlain } from 'node:http';
import { request as requestSecure } from 'node:https';
import { Offered, offer } from '../offered.ts';
import { cookiesFor, keepCookies } from './cookies.ts';

type Options = Electron.ClientRequestConstructorOptions;
type Offers = Pick<
  Electron.ClientRequest,
  'setHeader' | 'getHeader' | 'removeHeader' | 'write' | 'abort' | 'followRedirect'
>;

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MAX_REDIRECTS = 20;
/** Chromium fails a request that sets one of these. */
const REFUSED =
  /^(content-length|cookie2|host|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/i;

/** A request of the application itself. The body is sent once it is complete. */
class ClientRequest extends Offered implements Offers {
  #options: Options;
  #url: URL;
  #method: string;
  #headers = new Map<string, string>();
  #body: Buffer[] = [];
  #redirects = 0;
  #following = false;
  #aborting = new AbortController();

  constructor(options: Options | string) {
    super();
    this.#options = typeof options === 'string' ? { url: options } : options;
    const { method = 'GET', headers = {} } = this.#options;
    this.#url = addressOf(this.#options);
    this.#method = method.toUpperCase();
    for (const [name, value] of Object.entries(headers)) this.setHeader(name, String(value));
  }

  setHeader(name: string, value: string): void {
    this.#headers.set(name.toLowerCase(), value);
  }
  getHeader(name: string): string {
    return this.#headers.get(name.toLowerCase()) ?? '';
  }
  removeHeader(name: string): void {
    this.#headers.delete(name.toLowerCase());
  }

  write(chunk: string | Buffer): void {
    this.#body.push(Buffer.from(chunk as string));
  }
  end(chunk?: string | Buffer): this {
    if (chunk) this.write(chunk);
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
    if (!this.#aborting.signal.aborted) this.emit('error', error);
  }

  async #send(): Promise<void> {
    const refused = [...this.#headers.keys()].find((name) => REFUSED.test(name));
    if (refused) throw new Error('net::ERR_INVALID_ARGUMENT');
    const url = this.#url;
    const headers: Record<string, string> = Object.fromEntries(this.#headers);
    const cookies = this.#sendsCookies() ? await cookiesFor(url) : '';
    if (cookies) headers.cookie = cookies;
    const send = url.protocol === 'https:' ? requestSecure : requestPlain;
    const { signal } = this.#aborting;
    const request = send(url, { method: this.#method, headers, signal });
    request.on('error', (error) => this.#fail(error));
    request.on('response', async (response) => {
      await keepCookies(url, response.headers['set-cookie'] ?? []);
      const { statusCode = 0, headers } = response;
      if (!REDIRECTS.has(statusCode) || !headers.location) return this.emit('response', response);
      response.resume();
      const target = URL.parse(headers.location, url.href);
      if (target) this.#redirect(statusCode, target, headers);
      else this.#fail(new Error('net::ERR_INVALID_REDIRECT'));
    });
    request.end(Buffer.concat(this.#body));
  }

  #sendsCookies(): boolean {
    const { credentials, useSessionCookies, origin } = this.#options;
    if (credentials === 'same-origin') return origin === this.#url.origin;
    return credentials === 'include' || useSessionCookies === true;
  }

  #redirect(status: number, target: URL, headers: NodeJS.Dict<string | string[]>): void {
    const { redirect = 'follow' } = this.#options;
    if (redirect === 'error')
      return this.#fail(new Error("Attempted to redirect, but redirect policy was 'error'"));
    const keepsMethod = status === 307 || status === 308 || /^(GET|HEAD)$/.test(this.#method);
    const method = keepsMethod ? this.#method : 'GET';
    const values = Object.entries(headers).map(([name, value]) => [name, [value ?? ''].flat()]);
    this.#following = redirect === 'follow';
    this.emit('redirect', status, method, target.href, Object.fromEntries(values));
    if (!this.#following) return this.#fail(new Error('Redirect was cancelled'));
    if (++this.#redirects > MAX_REDIRECTS)
      return this.#fail(new Error('net::ERR_TOO_MANY_REDIRECTS'));
    if (!keepsMethod) this.#body = [];
    this.#method = method;
    this.#url = target;
    this.#send().catch((error) => this.#fail(error));
  }
}

/** The address comes whole or in parts. */
function addressOf({ url, protocol = 'http:', hostname, port, path = '/' }: Options): URL {
  return new URL(url ?? `${protocol}//${hostname}${port ? `:${port}` : ''}${path}`);
}

export const net = offer('net', {
  request: (options: Options | string) => new ClientRequest(options),
});
