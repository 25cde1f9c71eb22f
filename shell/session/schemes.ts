import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';

export type SchemeHandler = (request: Request) => Response | Promise<Response>;

interface Ticket {
  url: string;
  handler: SchemeHandler;
}

/** Connection matters between Chromium and the server below. */
const OWN_HEADERS = new Set(['accept-encoding', 'connection', 'content-length', 'host']);
const BODILESS = [204, 205, 304];

/** Declared before the engine starts. */
export const customSchemes = new Set<string>();

/**
 * Chromium knows no further schemes: it refuses frames and fetches of them. Inside it,
 * `scheme://authority/` is therefore `https://authority.scheme.invalid/`.
 */
export function addressInEngine(url: string): string {
  const [, scheme = '', authority, rest] = /^([\w+.-]+):\/\/([^/?#]*)(.*)$/s.exec(url) ?? [];
  return customSchemes.has(scheme) ? `https://${authority}.${scheme}.invalid${rest}` : url;
}

export function addressInApplication(url: string): string {
  const [, authority, scheme = '', rest] =
    /^https:\/\/([^/?#]*)\.([^./?#]+)\.invalid(.*)$/s.exec(url) ?? [];
  return customSchemes.has(scheme) ? `${scheme}://${authority}${rest}` : url;
}

/** What the engine must show the shell of each scheme. Images come under their own address. */
export const schemePatterns = () =>
  [...customSchemes].flatMap((scheme) => [
    { urlPattern: `${scheme}://*` },
    { urlPattern: `https://*.${scheme}.invalid/*` },
  ]);

/**
 * Answers requests to custom schemes. Chromium gets each under a loopback address of its own, which
 * its pages don't notice, so bodies stream both ways.
 */
class SchemeServer {
  #tickets = new Map<string, Ticket>();
  #server = createServer((request, response) => void this.#serve(request, response));
  #listening: Promise<unknown> | undefined;

  async addressFor(ticket: Ticket): Promise<string> {
    this.#listening ??= once(this.#server.listen(0, '127.0.0.1').unref(), 'listening');
    await this.#listening;
    const key = randomUUID();
    this.#tickets.set(key, ticket);
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/${key}`;
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const key = incoming.url?.slice(1) ?? '';
    const ticket = this.#tickets.get(key);
    this.#tickets.delete(key);
    if (!ticket) return void outgoing.destroy();
    const leaving = new AbortController();
    outgoing.on('close', () => leaving.abort());
    try {
      const response = await ticket.handler(toRequest(ticket.url, incoming, leaving.signal));
      outgoing.writeHead(response.status, response.statusText, toHeaders(response));
      if (!response.body || BODILESS.includes(response.status)) return void outgoing.end();
      await pipeline(Readable.fromWeb(response.body as ReadableStream), outgoing);
    } catch {
      // The request fails without an answer.
      outgoing.destroy();
    }
  }
}

function toRequest(url: string, incoming: IncomingMessage, signal: AbortSignal): Request {
  const { method = 'GET' } = incoming;
  const headers = new Headers();
  for (const [name, value] of Object.entries(incoming.headers)) {
    if (OWN_HEADERS.has(name)) continue;
    for (const single of [value ?? ''].flat()) headers.append(name, addressInApplication(single));
  }
  const hasBody = method !== 'GET' && method !== 'HEAD';
  return new Request(url, {
    method,
    headers,
    signal,
    ...(hasBody && { body: Readable.toWeb(incoming) as never, duplex: 'half' }),
  });
}

function toHeaders({ headers }: Response): [string, string][] {
  // The body is a decoded one, of whatever length.
  const own = [...headers].filter(([name]) => !/^content-(encoding|length)$/.test(name));
  return own.map(([name, value]) => [name, name === 'location' ? addressInEngine(value) : value]);
}

const server = new SchemeServer();

type Offers = Pick<Electron.Protocol, 'handle' | 'unhandle' | 'isProtocolHandled'>;

/** The scheme handlers of one session. */
export class Schemes implements Offers {
  #handlers = new Map<string, SchemeHandler>();

  handle(scheme: string, handler: Parameters<Electron.Protocol['handle']>[1]): void {
    if (this.#handlers.has(scheme)) throw new Error('The scheme has been intercepted');
    this.#handlers.set(scheme, handler as SchemeHandler);
  }
  unhandle(scheme: string): void {
    this.#handlers.delete(scheme);
  }
  isProtocolHandled(scheme: string): boolean {
    return this.#handlers.has(scheme);
  }

  /** Where a request is answered in truth, or nothing if its scheme isn't served here. */
  static async answerFor(schemes: Schemes, address: string): Promise<string | undefined> {
    const url = addressInApplication(address);
    const handler = schemes.#handlers.get(url.slice(0, url.indexOf(':')));
    return handler && server.addressFor({ url, handler });
  }
}
