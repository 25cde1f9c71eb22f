/*
 * Sends HTTP and HTTPS requests for a session with Node's `request`, over sockets that the
 * session's forwarder opens. The client picks an agent by protocol, and the agent hands a TLS
 * socket over only after the certificate has passed, so a refused server receives no request.
 * Responses come back decoded unless the caller chose the encodings, and can then be turned into
 * those of `fetch`.
 */
import { Agent, type ClientRequestArgs, type IncomingMessage, request } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import { createBrotliDecompress, createUnzip, createZstdDecompress } from 'node:zlib';
import type { BrowserContext } from '../engine/engine.ts';
import { type Headers, lowered, toEntries } from '../engine/headers.ts';
import { connectTls, type VerifyProc, verifyCertificate } from './certificates.ts';

/** What the shell needs of a session to send requests for it. */
export interface SessionNetwork {
  context(): Promise<BrowserContext>;
  verifyProc(): VerifyProc;
  userAgent(): string;
}

export interface Outgoing {
  method: string;
  headers: Record<string, string | string[]>;
  /**
   * A stream can be read only once, so a request with one isn't repeated after a stale connection.
   */
  body?: Readable | Buffer | undefined;
  signal: AbortSignal;
}

/**
 * The keys are both what a request offers to accept and how the response's decoder is found.
 * `createUnzip` tells gzip and deflate apart by the data's header.
 */
const DECODERS: Record<string, () => NodeJS.ReadWriteStream & Readable> = {
  gzip: createUnzip,
  deflate: createUnzip,
  br: createBrotliDecompress,
  zstd: createZstdDecompress,
};

/** Chromium's errors for Node's codes. */
const ERRORS: Record<string, string> = {
  ECONNREFUSED: 'net::ERR_CONNECTION_REFUSED',
  ECONNRESET: 'net::ERR_CONNECTION_RESET',
  EPIPE: 'net::ERR_CONNECTION_RESET',
  ENOTFOUND: 'net::ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'net::ERR_NAME_NOT_RESOLVED',
  ETIMEDOUT: 'net::ERR_CONNECTION_TIMED_OUT',
};

/** Sends the shell's own requests for a session, through the session's proxy. */
export class Client {
  /**
   * Kept as long as the client, so that later requests can use idle connections again.
   */
  #agents: Record<string, Agent>;
  #network: SessionNetwork;

  constructor(network: SessionNetwork) {
    this.#network = network;
    this.#agents = {
      'http:': new SessionAgent(network, false),
      'https:': new SessionAgent(network, true),
    };
  }

  /** Resolves with the response, also with a redirect. Its body is decoded. */
  send(url: URL, sent: Outgoing): Promise<IncomingMessage> {
    const { method, headers, body, signal } = sent;
    return new Promise((resolve, reject) => {
      // With all names in lower case, a header of the caller replaces the shell's own in the merge
      // below.
      const given = lowered(headers);
      // A caller that names encodings itself gets the body as the server sent it.
      const asked = 'accept-encoding' in given;
      const own = {
        'user-agent': this.#network.userAgent(),
        ...(!asked && { 'accept-encoding': Object.keys(DECODERS).join(', ') }),
      };
      const agent = this.#agents[url.protocol];
      const outgoing = request(url, { method, headers: { ...own, ...given }, signal, agent });
      outgoing.on('error', (error: NodeJS.ErrnoException) => {
        const known = ERRORS[error.code ?? ''];
        // The server has closed an idle connection just when it was used again.
        const isStale = outgoing.reusedSocket && known === ERRORS.ECONNRESET;
        // A reset on a fresh connection is a real failure and is reported. The repeated request
        // may meet another stale connection, and is then sent once more.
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

class SessionAgent extends Agent {
  #network: SessionNetwork;
  #secure: boolean;

  constructor(network: SessionNetwork, secure: boolean) {
    super({ keepAlive: true });
    this.#network = network;
    this.#secure = secure;
    // Node's `request` refuses a URL whose protocol differs from the agent's, and takes the port
    // from here if the URL has none.
    if (secure) Object.assign(this, { protocol: 'https:', defaultPort: 443 });
  }

  /**
   * Returning undefined tells the agent to wait for the callback, as the connection is made
   * asynchronously.
   */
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
    const { forwarder } = await this.#network.context();
    // The connection to a proxy leaves the socket paused. No server speaks first.
    if (!this.#secure) return (await forwarder.connect({ host, port })).resume();
    const { socket, error, certificate } = await connectTls(forwarder, host, port);
    const verdict = await verifyCertificate(this.#network.verifyProc(), certificate, host, error);
    // An expired certificate passes if the application's procedure accepts it, but not if the
    // decision is left to the engine. A valid one can still be refused, and as it has no error of
    // its own, it gets a general one below.
    if (verdict === 'accept' || (verdict === 'engine' && error === 'net::OK')) return socket;
    socket.destroy();
    throw new Error(error === 'net::OK' ? 'net::ERR_CERT_INVALID' : error);
  }
}

/** The response with a decoded body. */
function decoded(response: IncomingMessage): IncomingMessage {
  const decode = DECODERS[response.headers['content-encoding'] ?? ''];
  // An unknown encoding, or a list such as "gzip, br", has no decoder and passes unchanged.
  // Responses with these two statuses have no body to decode.
  if (!decode || response.statusCode === 204 || response.statusCode === 304) return response;
  const { statusCode, statusMessage, httpVersion, headers, headersDistinct } = response;
  const body = pipeline(response, decode(), () => {});
  // The decoder is a plain stream, so it gets the fields that callers read from a response.
  return Object.assign(body, {
    statusCode,
    statusMessage,
    httpVersion,
    headers,
    headersDistinct,
  }) as unknown as IncomingMessage;
}

/**
 * Statuses for which the constructor of `Response` throws if it is given a body.
 */
const EMPTY = [204, 205, 304];

/** Converts the response to one of `fetch`. */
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
