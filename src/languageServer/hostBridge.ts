import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { promisify } from 'node:util';
import type { HostBridgeOptions } from './hostBridgeService.ts';

/** Open connections whose caller hasn't presented the token. Any program on this computer may open them. */
const MAX_UNKNOWN_CONNECTIONS = 50;
/** Connections without traffic for so long are closed. Every answer takes less time. */
const IDLE_TIMEOUT_MS = 5000;
/** Refused requests that are logged in one run of the application. */
const MAX_LOGGED_REFUSALS = 50;
/** Characters logged of a refused request's Host header. */
const MAX_LOGGED_DETAIL = 200;
const BIND_HOST = '127.0.0.1';
const LOOPBACK_ADDRESSES = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];
/** Bodies of refusals. They don't tell a caller which check has failed. */
const FORBIDDEN_BODY = '{"error":"forbidden"}';
const UNAUTHORIZED_BODY = '{"error":"unauthorized"}';

export interface HostBridgeServerHandle {
  url: string;
  /** Bearer token that the language server presents with every request. */
  token: string;
  close(): Promise<void>;
}

interface Refusal {
  status: 401 | 403;
  reason: string;
  detail?: string;
}

/** Starts a loopback server for the language server's requests to the application. It refuses all other callers. */
export async function startHostBridgeServer(
  options: HostBridgeOptions,
): Promise<HostBridgeServerHandle> {
  const token = randomBytes(32).toString('hex');
  let service: Promise<RequestListener> | undefined;
  let expectedHost = '';
  let refusals = 0;
  const unknown = new Set<Socket>();
  const answer: RequestListener = async (request, response) => {
    const refusal = refuse(request, expectedHost, token);
    if (!refusal) {
      unknown.delete(request.socket);
      if (/^100-continue$/i.test(request.headers.expect ?? '')) response.writeContinue();
      service ??= loadService(options);
      return (await service)(request, response);
    }
    const { status, reason, detail } = refusal;
    if (++refusals <= MAX_LOGGED_REFUSALS) {
      const more = detail ? ` (${detail.slice(0, MAX_LOGGED_DETAIL)})` : '';
      console.warn(`[HostBridgeServer] Rejected request: ${reason}${more}`);
    }
    const body = status === 403 ? FORBIDDEN_BODY : UNAUTHORIZED_BODY;
    response
      .writeHead(status, {
        'Content-Type': 'application/json',
        'Content-Length': body.length,
        'Cache-Control': 'no-store',
      })
      .end(body);
  };
  // Without these, Node answers some requests itself, and in another way than all other refusals.
  const server = createServer({ requireHostHeader: false }, answer);
  server.on('checkExpectation', answer);
  server.on('checkContinue', answer);
  server.timeout = IDLE_TIMEOUT_MS;
  // Refusing further connections instead would let silent ones keep the language server out.
  server.on('connection', (socket) => {
    unknown.add(socket);
    socket.once('close', () => unknown.delete(socket));
    const [oldest] = unknown;
    if (!oldest || unknown.size <= MAX_UNKNOWN_CONNECTIONS) return;
    unknown.delete(oldest);
    oldest.destroy();
  });
  server.listen(0, BIND_HOST);
  await once(server, 'listening');
  server.on('error', ({ message }) => {
    console.error(`[HostBridgeServer] Server error: ${message}`);
  });
  const { port } = server.address() as AddressInfo;
  expectedHost = `${BIND_HOST}:${port}`;
  return { url: `http://${expectedHost}`, token, close: () => close(server) };
}

/** Loads the slow RPC library at the first request, since the language server can't start before the bridge. */
async function loadService(options: HostBridgeOptions): Promise<RequestListener> {
  const { hostBridgeService } = await import('./hostBridgeService.ts');
  return hostBridgeService(options);
}

/** The first check that a request fails, if any. */
function refuse(request: IncomingMessage, host: string, token: string): Refusal | undefined {
  const { remoteAddress } = request.socket;
  if (!LOOPBACK_ADDRESSES.includes(remoteAddress ?? '')) {
    return { status: 403, reason: 'non-loopback peer', detail: remoteAddress };
  }
  // Protects from DNS rebinding: a web page that reaches this server sends its own host name.
  if (request.headers.host !== host) {
    return { status: 403, reason: 'unexpected Host header', detail: request.headers.host };
  }
  const presented = /^Bearer\s+(\S+)$/i.exec(request.headers.authorization?.trim() ?? '')?.[1];
  if (!presented) return { status: 401, reason: 'missing bearer token' };
  if (!isSameText(presented, token)) return { status: 401, reason: 'bad bearer token' };
  return undefined;
}

function isSameText(a: string, b: string): boolean {
  const [bytesOfA, bytesOfB] = [Buffer.from(a), Buffer.from(b)];
  return bytesOfA.length === bytesOfB.length && timingSafeEqual(bytesOfA, bytesOfB);
}

/** Closes the server and all connections, also those that are only kept alive. */
function close(server: Server): Promise<void> {
  const closed = promisify(server.close.bind(server))();
  server.closeAllConnections();
  return closed;
}
