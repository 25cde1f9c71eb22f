import { Agent, type ClientRequestArgs, type IncomingMessage, request } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import { createBrotliDecompress, createUnzip, createZstdDecompress } from 'node:zlib';
import type { BrowserContext } from '../engine/engine.ts';
import { type Headers, lowered, toEntries } from '../engine/headers.ts';
import { judge, shakeHands, type VerifyProc } from './certificates.ts';

/** The way of one session to the network, its word on certificates and its name for itself. */
export interface Way {
  context(): Promise<BrowserContext>;
  verifyProc(): VerifyProc;
  userAgent(): string;
}

export interface Outgoing {
  method: string;
  headers: Record<string, string | string[]>;
  body?: Readable | Buffer | undefined;
  signal: AbortSignal;
}

const DECODERS: Record<string, () => NodeJS.ReadWriteStream & Readable> = {
  gzip: createUnzip,
  deflate: createUnzip,
  br: createBrotliDecompress,
  zstd: createZstdDecompress,
};

/** Node's words for failed connections, in Chromium's. */
const ERRORS: Record<string, string> = {
  ECONNREFUSED: 'net::ERR_CONNECTION_REFUSED',
  ECONNRESET: 'net::ERR_CONNECTION_RESET',
  EPIPE: 'net::ERR_CONNECTION_RESET',
  ENOTFOUND: 'net::ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'net::ERR_NAME_NOT_RESOLVED',
  ETIMEDOUT: 'net::ERR_CONNECTION_TIMED_OUT',
};

/** The requests that the shell itself makes for a session, on the same way as the pages'. */
export class Client {
  #agents: Record<string, Agent>;
  #way: Way;

  constructor(way: Way) {
    this.#way = way;
    this.#agents = { 'http:': new WayAgent(way, false), 'https:': new WayAgent(way, true) };
  }

  /** Resolves with the answer as it came, redirects too, but with a decoded body. */
  send(url: URL, sent: Outgoing): Promise<IncomingMessage> {
    const { method, headers, body, signal } = sent;
    return new Promise((resolve, reject) => {
      const given = lowered(headers);
      const asked = 'accept-encoding' in given;
      const own = {
        'user-agent': this.#way.userAgent(),
        ...(!asked && { 'accept-encoding': Object.keys(DECODERS).join(', ') }),
      };
      const agent = this.#agents[url.protocol];
      const outgoing = request(url, { method, headers: { ...own, ...given }, signal, agent });
      outgoing.on('error', (error: NodeJS.ErrnoException) => {
        const known = ERRORS[error.code ?? ''];
        // Servers close connections that rest just when the next request sets out.
        const isStale = outgoing.reusedSocket && known === ERRORS.ECONNRESET;
        if (isStale && !(body instanceof Readable)) return resolve(this.send(url, sent));
        reject(known ? new Error(known, { cause: error }) : error);
      });
      outgoing.on('response', (response) =>
        resolve(asked || method === 'HEAD' ? response : decoded(response)),
      );
      if (body instanceof Readable) pipeline(body, outgoing, () => {});
      else outgoing.end(body);
    });
  }
}

class WayAgent extends Agent {
  #way: Way;
  #secure: boolean;

  constructor(way: Way, secure: boolean) {
    super({ keepAlive: true });
    this.#way = way;
    this.#secure = secure;
    if (secure) Object.assign(this, { protocol: 'https:', defaultPort: 443 });
  }

  override createConnection(
    { host, port }: ClientRequestArgs,
    done: NonNullable<Parameters<Agent['createConnection']>[1]>,
  ): undefined {
    this.#connect(host ?? '', Number(port)).then(
      (socket) => done(null, socket),
      (error) => done(error, undefined as never),
    );
  }

  async #connect(host: string, port: number) {
    const { forwarder } = await this.#way.context();
    // A talk with a proxy leaves the connection standing still. No server speaks first.
    if (!this.#secure) return (await forwarder.connect({ host, port })).resume();
    const { socket, error, certificate } = await shakeHands(forwarder, host, port);
    const verdict = await judge(this.#way.verifyProc(), certificate, host, error);
    if (verdict === 'accept' || (verdict === 'engine' && error === 'net::OK')) return socket;
    socket.destroy();
    throw new Error(error === 'net::OK' ? 'net::ERR_CERT_INVALID' : error);
  }
}

/** Servers encode as they like: whoever reads the answer wants to know nothing of it. */
function decoded(response: IncomingMessage): IncomingMessage {
  const decode = DECODERS[response.headers['content-encoding'] ?? ''];
  if (!decode || response.statusCode === 204 || response.statusCode === 304) return response;
  const { statusCode, statusMessage, httpVersion, headers, headersDistinct } = response;
  const body = pipeline(response, decode(), () => {});
  return Object.assign(body, {
    statusCode,
    statusMessage,
    httpVersion,
    headers,
    headersDistinct,
  }) as unknown as IncomingMessage;
}

const EMPTY = [204, 205, 304];

/** The same answer for those who think in terms of `fetch`. */
export function toResponse(received: IncomingMessage, headers?: Headers): Response {
  const { statusCode: status = 0, statusMessage: statusText } = received;
  const sent = toEntries(headers ?? (received.headers as Headers));
  return new Response(
    EMPTY.includes(status) ? null : (Readable.toWeb(received) as ReadableStream),
    {
      status,
      statusText,
      headers: sent.map(({ name, value }) => [name, value]),
    },
  );
}
