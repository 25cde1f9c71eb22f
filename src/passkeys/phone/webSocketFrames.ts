import { randomBytes } from 'node:crypto';
import { ByteQueue } from './byteQueue.ts';

export const MAX_WEBSOCKET_MESSAGE_BYTES = 1024 * 1024;

export const WebSocketOpcode = {
  CONTINUATION: 0x0,
  TEXT: 0x1,
  BINARY: 0x2,
  CLOSE: 0x8,
  PING: 0x9,
  PONG: 0xa,
} as const;

const FINAL = 0x80;
const MASKED = 0x80;
const CONTROL = 0x8;
const MAX_CONTROL_BYTES = 125;

/** Encodes a whole message as one frame. Clients must mask their frames. */
export function encodeWebSocketFrame(opcode: number, payload: Uint8Array): Buffer {
  const mask = randomBytes(4);
  const head = frameHead(opcode, payload.length);
  const frame = Buffer.concat([head, mask, payload]);
  const masked = frame.subarray(head.length + mask.length);
  for (let i = 0; i < masked.length; i++) masked[i]! ^= mask[i % 4]!;
  return frame;
}

function frameHead(opcode: number, length: number): Buffer {
  if (length < 126) return Buffer.of(FINAL | opcode, MASKED | length);
  const wide = length > 0xffff;
  const head = Buffer.alloc(wide ? 10 : 4);
  head[0] = FINAL | opcode;
  head[1] = MASKED | (wide ? 127 : 126);
  if (wide) head.writeBigUInt64BE(BigInt(length), 2);
  else head.writeUInt16BE(length, 2);
  return head;
}

export interface ServerMessage {
  kind: 'data' | 'ping' | 'close';
  payload: Buffer;
}

interface Frame {
  final: boolean;
  opcode: number;
  payload: Buffer;
}

/** Splits a server's byte stream into whole messages. Throws when the server violates the protocol. */
export class WebSocketReader {
  readonly #stream = new ByteQueue();
  /** The received part of a fragmented message. */
  #unfinished: ByteQueue | undefined;

  *read(chunk: Uint8Array): Generator<ServerMessage, void, void> {
    this.#stream.append(chunk);
    for (let frame = this.#nextFrame(); frame; frame = this.#nextFrame()) {
      const message = this.#messageOf(frame);
      if (message) yield message;
    }
  }

  #nextFrame(): Frame | undefined {
    const bytes = this.#stream.waiting;
    if (bytes.length < 2) return;
    if (bytes[1]! & MASKED) {
      throw new Error('RFC 6455 violation: server-to-client WebSocket frame must not be masked');
    }
    let length = bytes[1]!;
    let start = 2;
    if (length === 126) {
      start = 4;
      if (bytes.length < start) return;
      length = bytes.readUInt16BE(2);
    } else if (length === 127) {
      start = 10;
      if (bytes.length < start) return;
      length = Number(bytes.readBigUInt64BE(2));
    }
    const max = bytes[0]! & CONTROL ? MAX_CONTROL_BYTES : MAX_WEBSOCKET_MESSAGE_BYTES;
    if (length > max) throw new Error('Oversized WebSocket frame');
    const end = start + length;
    if (bytes.length < end) return;
    this.#stream.skip(end);
    return {
      final: (bytes[0]! & FINAL) !== 0,
      opcode: bytes[0]! & 0x0f,
      payload: Buffer.from(bytes.subarray(start, end)),
    };
  }

  #messageOf({ final, opcode, payload }: Frame): ServerMessage | undefined {
    switch (opcode) {
      case WebSocketOpcode.CLOSE:
        return { kind: 'close', payload };
      case WebSocketOpcode.PING:
        return { kind: 'ping', payload };
      case WebSocketOpcode.TEXT:
      case WebSocketOpcode.BINARY:
        if (this.#unfinished) {
          throw new Error('Interleaved WebSocket data frame during fragmentation');
        }
        if (final) return { kind: 'data', payload };
        this.#unfinished = new ByteQueue();
        this.#unfinished.append(payload);
        return;
      case WebSocketOpcode.CONTINUATION:
        return this.#continue(payload, final);
    }
  }

  #continue(payload: Buffer, final: boolean): ServerMessage | undefined {
    const message = this.#unfinished;
    if (!message) throw new Error('Unexpected WebSocket continuation frame');
    if (message.waiting.length + payload.length > MAX_WEBSOCKET_MESSAGE_BYTES) {
      throw new Error('Oversized fragmented WebSocket message');
    }
    message.append(payload);
    if (!final) return;
    this.#unfinished = undefined;
    return { kind: 'data', payload: message.waiting };
  }
}
