import { hash, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import type { Duplex } from 'node:stream';
import {
  encodeWebSocketFrame,
  MAX_WEBSOCKET_MESSAGE_BYTES,
  WebSocketOpcode,
  WebSocketReader,
} from './webSocketFrames.ts';

const CABLE_WEBSOCKET_SUBPROTOCOL = 'fido.cable';
const WEBSOCKET_GUID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
/** Bytes accepted from a tunnel server. A sign-in takes a few kilobytes. */
const MAX_RECEIVED_BYTES = 4 * MAX_WEBSOCKET_MESSAGE_BYTES;
/** How long a tunnel server may take to receive the last messages before the connection is cut. */
const GOODBYE_MS = 2000;

export interface CableWebSocketConnection {
  send(message: Uint8Array): void;
  /** Closes the connection after all messages have been sent. */
  close(): void;
}

/** At most one of `onClose` and `onError` is called, and neither after `close` or `abort`. */
export interface CableWebSocketCallbacks {
  onOpen(connection: CableWebSocketConnection): void;
  onMessage(message: Buffer): void;
  onClose(): void;
  onError(error: Error): void;
}

interface CableWebSocketAttempt {
  abort(): void;
}

/** Opens a WebSocket to a tunnel server. Has no timeout: the caller aborts it. */
export function connectCableWebSocket(
  targetUrl: string,
  callbacks: CableWebSocketCallbacks,
  requestImpl = httpsRequest,
): CableWebSocketAttempt {
  const url = new URL(targetUrl);
  const key = randomBytes(16).toString('base64');
  let closed = false;
  let socket: Duplex | undefined;
  let received = 0;

  const request = requestImpl({
    host: url.hostname,
    port: url.port || 443,
    path: url.pathname + url.search,
    headers: {
      Host: url.host,
      Upgrade: 'websocket',
      Connection: 'Upgrade',
      'Sec-WebSocket-Key': key,
      'Sec-WebSocket-Version': '13',
      'Sec-WebSocket-Protocol': CABLE_WEBSOCKET_SUBPROTOCOL,
    },
  });
  request.on('response', ({ statusCode = 'unknown' }) => {
    fail(new Error(`caBLEv2 tunnel server returned HTTP ${statusCode}`));
  });
  request.on('error', fail);
  request.on('upgrade', (response, upgraded, firstBytes) => {
    socket = upgraded;
    socket.on('error', fail);
    socket.on('close', hangUp);
    if (closed) return socket.destroy();
    const refusal = refusalOf(response, key);
    if (refusal) return fail(new Error(refusal));
    callbacks.onOpen({ send: (message) => write(WebSocketOpcode.BINARY, message), close });
    const reader = new WebSocketReader();
    receive(reader, firstBytes);
    socket.on('data', (chunk) => receive(reader, chunk));
  });
  request.end();

  function receive(reader: WebSocketReader, chunk: Buffer): void {
    if (closed) return;
    received += chunk.length;
    if (received > MAX_RECEIVED_BYTES) return fail(new Error('The tunnel server sends too much'));
    let ping: Buffer | undefined;
    try {
      for (const { kind, payload } of reader.read(chunk)) {
        if (kind === 'data') callbacks.onMessage(payload);
        else if (kind === 'ping') ping = payload;
        else hangUp();
        if (closed) return;
      }
      // Only the latest ping is answered, and none while the server doesn't read.
      if (ping && !socket?.writableNeedDrain) write(WebSocketOpcode.PONG, ping);
    } catch (error) {
      fail(error as Error);
    }
  }

  function write(opcode: number, payload: Uint8Array): void {
    if (!closed) socket?.write(encodeWebSocketFrame(opcode, payload));
  }

  function close(): void {
    if (closed) return;
    write(WebSocketOpcode.CLOSE, Buffer.alloc(0));
    closed = true;
    socket?.end(() => socket?.destroy());
    setTimeout(() => socket?.destroy(), GOODBYE_MS).unref();
  }

  function abort(): void {
    if (closed) return;
    closed = true;
    request.destroy();
    socket?.destroy();
  }

  function fail(error: Error): void {
    if (closed) return;
    abort();
    callbacks.onError(error);
  }

  function hangUp(): void {
    if (closed) return;
    abort();
    callbacks.onClose();
  }

  return { abort };
}

function refusalOf(response: IncomingMessage, key: string): string | undefined {
  if (response.headers['sec-websocket-accept'] !== webSocketAccept(key)) {
    return 'Invalid Sec-WebSocket-Accept from tunnel';
  }
  const header = (response.headersDistinct['sec-websocket-protocol'] ?? []).join(',');
  const [protocol, ...others] = header
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);
  if (protocol === CABLE_WEBSOCKET_SUBPROTOCOL && others.length === 0) return;
  return `Invalid or missing Sec-WebSocket-Protocol from tunnel: "${header}"`;
}

/** The `Sec-WebSocket-Accept` header with which a server must answer the client's key. */
export function webSocketAccept(key: string): string {
  return hash('sha1', key + WEBSOCKET_GUID, 'base64');
}
