/*
 * Checks how video frame records are split out of a byte stream and how their headers are read.
 * The parser tests feed chunks into a fresh parser and compare the records and log lines it
 * collects. The header tests call the reading functions directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  encodeFrameRecord,
  FrameParser,
  type FrameRecord,
  frameHeaderOf,
  frameWindowOf,
  MAX_FRAME_HEADER_BYTES,
  MAX_FRAME_PAYLOAD_BYTES,
} from './frameRecords.ts';

function parser() {
  const records: FrameRecord[] = [];
  const log: string[] = [];
  const frames = new FrameParser(
    (record) => records.push(record),
    (line) => log.push(line),
  );
  const seen = () => records.map(({ streamId, payload }) => `${streamId} ${payload}`);
  return { frames, records, log, seen };
}

const record = (stream_id: unknown, payload = '') =>
  encodeFrameRecord({ stream_id }, Buffer.from(payload));

/** A record with made-up lengths. */
function claiming(headerLength: number, payloadLength: number): Buffer {
  // Filled with spaces, so the header is no valid JSON. The payload is only claimed: none of its
  // bytes follow.
  const bytes = Buffer.alloc(12 + headerLength, ' ');
  bytes.write('VMRF');
  bytes.writeUInt32BE(headerLength, 4);
  bytes.writeUInt32BE(payloadLength, 8 + headerLength);
  return bytes;
}

test('records are complete, however the pipe splits them', () => {
  // The last payload equals the magic, which must not be taken for the start of another record.
  const bytes = Buffer.concat([record('a', 'first'), record('b'), record('c', 'VMRF')]);
  // The sizes split records inside the magic, the lengths and the payloads, and the last one
  // passes everything at once.
  for (const size of [1, 5, 13, bytes.length]) {
    const { frames, seen } = parser();
    for (let at = 0; at < bytes.length; at += size) frames.push(bytes.subarray(at, at + size));
    assert.deepEqual(seen(), ['a first', 'b ', 'c VMRF']);
  }
});

test('bytes that are no record are skipped, and the next record is found', () => {
  const long = { stream_id: 'x'.repeat(65) };
  // The first four put the parser out of step. The others are complete records with a header that
  // is rejected, such as a stream id one character over the limit of 64.
  const cases = [
    Buffer.from('rubbish'),
    claiming(0, 0),
    claiming(MAX_FRAME_HEADER_BYTES + 1, 0),
    claiming(4, MAX_FRAME_PAYLOAD_BYTES + 1),
    claiming(MAX_FRAME_HEADER_BYTES, 0),
    record(7),
    encodeFrameRecord(long),
    encodeFrameRecord([]),
  ];
  for (const bytes of cases) {
    const { frames, seen, log } = parser();
    frames.push(Buffer.concat([bytes, record('next')]));
    // One log line per case shows that resyncing isn't reported again for the same disturbance.
    assert.deepEqual([seen(), log.length], [['next '], 1]);
  }
  const { frames, seen } = parser();
  // The rubbish ends with the first three bytes of the magic. The parser must keep them, as the
  // next chunk begins with the fourth.
  frames.push(Buffer.from('so much rubbish VMR'));
  frames.push(record('split').subarray(3));
  assert.deepEqual(seen(), ['split ']);
});

test('malformed fields of a header are ignored, and a frame counts as redacted when in doubt', () => {
  const header = (fields: object) => frameHeaderOf({ stream_id: 's', ...fields });
  const bare = { streamId: 's', tsMs: 0, widthPx: 0, heightPx: 0, codec: '', key: false };
  assert.deepEqual(header({}), { ...bare, redacted: true, minimized: false });
  // Widths are rounded down and negative sizes become 0. The 0 for redacted isn't false, so the
  // frame still counts as redacted.
  const odd = { width_px: 1279.7, height_px: -5, ts_ms: '1', redacted: 0, minimized: 1, key: 'y' };
  const expected = { ...bare, widthPx: 1279, redacted: true, minimized: false };
  assert.deepEqual(header({ ...odd, redact_reason: 'Locked', window: {} }), expected);
  const reason = (redacted: boolean, redact_reason: string) =>
    header({ redacted, redact_reason })?.redactReason;
  assert.equal(reason(true, 'screen_locked'), 'screen_locked');
  // One character over the longest reason, which has 32.
  assert.equal(reason(true, 'x'.repeat(33)), undefined);
  // A frame that isn't redacted has no reason, even if the header gives one.
  assert.equal(reason(false, 'screen_locked'), undefined);

  // A negative position and a height of 0 are valid. The missing window id becomes 0 and the
  // missing scale factor 1.
  const place = { x: -1, y: 0.5, width_points: 10, height_points: 0 };
  const window = { x: -1, y: 0.5, widthPoints: 10, heightPoints: 0 };
  assert.deepEqual(frameWindowOf(place), { ...window, windowId: 0, scaleFactor: 1 });
  assert.equal(frameWindowOf({ ...place, width_points: -1 }), undefined);
  assert.equal(frameWindowOf({ ...place, x: null }), undefined);
});
