import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readClientFrame, serverFrame } from '../../../standins/phone/webSocketPeer.ts';
import {
  encodeWebSocketFrame,
  MAX_WEBSOCKET_MESSAGE_BYTES as MAX,
  WebSocketReader,
} from './webSocketFrames.ts';

const FINAL = 0x80;
const frame = (head: number, size: number) => serverFrame(head, Buffer.alloc(size, size));
const read = (reader: WebSocketReader, chunks: Iterable<Buffer>) =>
  Array.from(chunks, (chunk) => [...reader.read(chunk)]).flat();

test('a frame that violates the WebSocket protocol is refused at its head', () => {
  const hostile: [Buffer[], string][] = [
    [
      [encodeWebSocketFrame(2, Buffer.of(1)).subarray(0, 2)],
      'RFC 6455 violation: server-to-client WebSocket frame must not be masked',
    ],
    [[frame(FINAL | 2, MAX + 1).subarray(0, 10)], 'Oversized WebSocket frame'],
    [[frame(FINAL | 9, 126)], 'Oversized WebSocket frame'],
    [[frame(2, 1), frame(FINAL | 2, 1)], 'Interleaved WebSocket data frame during fragmentation'],
    [[frame(FINAL, 1)], 'Unexpected WebSocket continuation frame'],
    [[frame(2, 600_000), frame(FINAL, 600_000)], 'Oversized fragmented WebSocket message'],
  ];
  for (const [chunks, message] of hostile) {
    assert.throws(() => read(new WebSocketReader(), chunks), { message });
  }
});

test('WebSocket messages are read whole, however they are split', () => {
  const bytes = Buffer.concat([
    frame(FINAL | 1, 0),
    frame(2, 3),
    frame(FINAL | 9, 5),
    frame(0, 200),
    frame(FINAL | 0xa, 1),
    frame(FINAL, 70_000),
    frame(FINAL | 2, 126),
    frame(FINAL | 8, 2),
  ]);
  const expected = [
    { kind: 'data', payload: Buffer.alloc(0) },
    { kind: 'ping', payload: Buffer.alloc(5, 5) },
    {
      kind: 'data',
      payload: Buffer.concat([3, 200, 70_000].map((size) => Buffer.alloc(size, size))),
    },
    { kind: 'data', payload: Buffer.alloc(126, 126) },
    { kind: 'close', payload: Buffer.alloc(2, 2) },
  ];
  for (const size of [1, 7, 1000, bytes.length]) {
    const chunks = Array.from({ length: Math.ceil(bytes.length / size) }, (_, i) =>
      bytes.subarray(i * size, (i + 1) * size),
    );
    assert.deepEqual(read(new WebSocketReader(), chunks), expected);
  }
  const largest = read(new WebSocketReader(), [frame(FINAL | 2, MAX)]);
  assert.equal(largest[0]?.payload.length, MAX);
});

test("a WebSocket server can read the client's frames", () => {
  for (const size of [0, 125, 126, 65_535, 65_536]) {
    const payload = Buffer.alloc(size, 'abc');
    const written = encodeWebSocketFrame(2, payload);
    assert.deepEqual(readClientFrame(written), { head: 0x82, payload, end: written.length });
  }
});
