/*
 * Speaks the server's side of the WebSocket protocol directly on a socket that an HTTP server
 * hands over at an upgrade. The constructor answers the upgrade, and from then on a single
 * generator turns incoming chunks into messages, which `receive` takes one at a time. Frames are
 * built and parsed by plain functions that keep no state.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';

const BINARY = 0x82;
const CLOSE = 0x88;

/** The server's end of a WebSocket. */
export class WebSocketPeer {
  readonly #socket: Duplex;
  readonly #messages: AsyncGenerator<Buffer, void, void>;
  /** Whether the client sent a close frame before it disconnected. */
  closedByClient = false;

  constructor(request: IncomingMessage, socket: Duplex) {
    this.#socket = socket;
    // The generator's body starts with the first `receive`. Until then no frame is parsed, and
    // `closedByClient` can't change.
    this.#messages = this.#read();
    // Without a listener, an error event would be thrown as an uncaught exception. `#read` deals
    // with the error itself.
    socket.on('error', () => {});
    socket.write(upgradeResponse(request));
  }

  /** The client's next message. Undefined once it has disconnected. */
  async receive(): Promise<Buffer | undefined> {
    const { value } = await this.#messages.next();
    return value ?? undefined;
  }

  send(message: Uint8Array): void {
    this.#socket.write(serverFrame(BINARY, message));
  }

  close(): void {
    this.#socket.end(serverFrame(CLOSE, Buffer.alloc(0)));
  }

  async *#read(): AsyncGenerator<Buffer, void, void> {
    // Holds what isn't parsed yet, as a chunk may end within a frame or contain several.
    let bytes = Buffer.alloc(0);
    try {
      for await (const chunk of this.#socket) {
        bytes = Buffer.concat([bytes, chunk]);
        for (let frame = readClientFrame(bytes); frame; frame = readClientFrame(bytes)) {
          bytes = bytes.subarray(frame.end);
          // A close frame isn't a message. Reading goes on until the socket ends.
          if (frame.head === CLOSE) this.closedByClient = true;
          else yield frame.payload;
        }
      }
    } catch (error) {
      // A client that resets its connection counts as disconnected.
      if (error !== this.#socket.errored) throw error;
    }
  }
}

export interface UpgradeAnswer {
  accept?: string;
  protocol?: string;
}

export function upgradeResponse(request: IncomingMessage, answer: UpgradeAnswer = {}): string {
  const key = `${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
  const { accept = createHash('sha1').update(key).digest('base64'), protocol = 'fido.cable' } =
    answer;
  // The last element, joined by another line break, produces the blank line that ends the headers.
  return [
    'HTTP/1.1 101 Switching Protocols',
    'Upgrade: websocket',
    'Connection: Upgrade',
    `Sec-WebSocket-Accept: ${accept}`,
    `Sec-WebSocket-Protocol: ${protocol}`,
    '\r\n',
  ].join('\r\n');
}

/** Encodes a frame. `head` is its first byte: the final bit and the opcode. */
export function serverFrame(head: number, payload: Uint8Array): Buffer {
  const { length } = payload;
  if (length < 126) return Buffer.concat([Buffer.of(head, length), payload]);
  // A length of 300 is sent as 126 and the two bytes 0x01 0x2c, the end of the 8-byte number.
  const size = Buffer.alloc(8);
  size.writeBigUInt64BE(BigInt(length));
  return length <= 0xffff
    ? Buffer.concat([Buffer.of(head, 126), size.subarray(6), payload])
    : Buffer.concat([Buffer.of(head, 127), size, payload]);
}

/**
 * Returns undefined while the frame is incomplete, so the caller can retry with more bytes.
 */
export function readClientFrame(bytes: Buffer) {
  if (bytes.length < 2) return;
  assert.ok(bytes[1]! & 0x80, 'a client has to mask its frames');
  const short = bytes[1]! & 0x7f;
  const lengthBytes = short === 127 ? 8 : short === 126 ? 2 : 0;
  // The mask's 4 bytes precede the payload. With 200 bytes of payload, `short` is 126, `start` is
  // 8 and `end` is 208.
  const start = 2 + lengthBytes + 4;
  if (bytes.length < start) return;
  const length = lengthBytes ? Number(`0x${bytes.toString('hex', 2, 2 + lengthBytes)}`) : short;
  const end = start + length;
  if (bytes.length < end) return;
  const mask = bytes.subarray(start - 4, start);
  const payload = Buffer.from(bytes.subarray(start, end).map((byte, i) => byte ^ mask[i % 4]!));
  return { head: bytes[0]!, payload, end };
}
