import type { TLSSocket } from 'node:tls';
import { Code, ConnectError, type Interceptor } from '@connectrpc/connect';
import { createConnectTransport, Http2SessionManager } from '@connectrpc/connect-node';
import { openTrustedTls } from '../util/lsTrust.ts';
import { CSRF_HEADER } from '../util/product.ts';
import type { TransportFactory } from './contract.ts';

const LS_HOST = '127.0.0.1';

/**
 * Idle connections get no pings, as the session manager would go on pinging one that it has ended. Nor does
 * it end idle connections: a call that checks one at that moment would loop forever.
 */
const PINGS = {
  pingIntervalMs: 15_000,
  pingTimeoutMs: 10_000,
  idleConnectionTimeoutMs: Number.POSITIVE_INFINITY,
};

/** Largest message that the language server may send: without a limit one could take all memory. */
const MAX_MESSAGE_BYTES = 64 * 2 ** 20;

const ignore = () => {};

/**
 * Works around two faults of its base class. A connection that ends may emit an error after the base has
 * removed its listener, which would end the process; and a call would wait forever if the server closed its
 * stream without an answer.
 */
class SessionManager extends Http2SessionManager {
  override async request(...call: Parameters<Http2SessionManager['request']>) {
    const stream = await super.request(...call);
    const { session } = stream;
    if (session && !session.listeners('error').includes(ignore)) session.on('error', ignore);
    const onSilentEnd = () => stream.emit('error', new Error('The language server did not answer'));
    stream.on('error', ignore).once('close', onSilentEnd);
    stream.once('response', () => stream.off('close', onSilentEnd));
    return stream;
  }
}

export interface NodeTransportOptions {
  /** The language server's port now; throws while there is none. */
  getPort: () => number;
  /** Returns the language server's admin token. Called for each request. */
  getCsrfToken: () => string;
  host?: string;
  pinnedCertsPem?: readonly string[];
  log?: (line: string) => void;
}

/**
 * Carries actuator calls to the language server. All transports for one port share one HTTP/2
 * session; another port, or `close`, ends it with every call on it.
 */
export function nodeTransportFactory(
  options: NodeTransportOptions,
): TransportFactory & { close(): void } {
  const { getPort, getCsrfToken, host = LS_HOST, pinnedCertsPem } = options;
  let lastLine = '';
  const log = (line: string) => {
    // Each failed attempt to connect would log the same line.
    if (line !== lastLine) options.log?.(line);
    lastLine = line;
  };
  const interceptors = [csrfInterceptor(getCsrfToken)];
  let current: { port: number; session: Http2SessionManager } | undefined;

  const end = (reason: string) => {
    current?.session.abort(new ConnectError(reason, Code.Unavailable));
    current = undefined;
  };
  const transport = () => {
    const port = getPort();
    if (!Number.isInteger(port) || port < 1 || port > 65_535) {
      throw new Error(`invalid language server port: ${port}`);
    }
    const baseUrl = `https://${host}:${port}`;
    if (current?.port !== port) {
      end('language server port changed');
      const createConnection = () => createPinnedConnection(host, port, pinnedCertsPem, log);
      current = { port, session: new SessionManager(baseUrl, PINGS, { createConnection }) };
    }
    const { session } = current;
    return createConnectTransport({
      httpVersion: '2',
      baseUrl,
      sessionManager: session,
      useBinaryFormat: true,
      readMaxBytes: MAX_MESSAGE_BYTES,
      interceptors,
    });
  };
  return Object.assign(transport, { close: () => end('actuator transport closed') });
}

export function csrfInterceptor(getCsrfToken: () => string): Interceptor {
  return (next) => (request) => {
    request.header.set(CSRF_HEADER, getCsrfToken());
    return next(request);
  };
}

/** HTTP/2 writes nothing before `secureConnect`, which the socket emits once the certificate is trusted. */
export function createPinnedConnection(
  host: string,
  port: number,
  pinnedCertsPem: readonly string[] | undefined,
  log: (line: string) => void,
): TLSSocket {
  const socket = openTrustedTls({
    host,
    port,
    pinnedCertsPem,
    ALPNProtocols: ['h2'],
    onPinFallback: (error) =>
      log(`[ActuatorTransport] accepted the pinned LS certificate despite ${error}`),
    onRefused: (reason) => log(`[ActuatorTransport] ${reason}`),
  });
  // The session manager has no timeout for the handshake, nor for a ping if the connection closes without
  // an error meanwhile. All later calls would wait as well.
  const stuck = () => socket.destroy(new Error('TLS handshake timed out'));
  socket.setTimeout(PINGS.pingTimeoutMs, stuck);
  socket.once('secureConnect', () => socket.setTimeout(0, stuck));
  socket.once('end', () => socket.destroy(new Error('The language server closed the connection')));
  return socket;
}
