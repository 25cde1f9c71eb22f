/*
 * Pins the limits of the viewer protocol: which messages are accepted, how a slot setting is
 * clamped, which tracks a description yields and when a host message is withheld. The functions
 * under test share no state, so the tests can run in any order. Refusal shows as `undefined`, not
 * as an exception.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { frameHeaderOf } from '../preview/frameRecords.ts';
import {
  clampVideoSlots,
  encodeHostMessage,
  frameMeta,
  MAX_DC_MESSAGE_BYTES,
  parseViewerMessage,
  videoMids,
} from './viewerProtocol.ts';

test("a viewer's message counts only in its exact form", () => {
  const parse = (message: unknown) => parseViewerMessage(JSON.stringify(message));
  assert.deepEqual(parse({ v: 1, t: 'stopAll', more: 1 }), { v: 1, t: 'stopAll' });
  const takeOver = { v: 1, t: 'takeOver', actorId: 'a' };
  assert.deepEqual(parse({ ...takeOver, streamId: 's' }), takeOver);
  assert.deepEqual(parse({ v: 1, t: 'keyframe', streamId: 's' })?.t, 'keyframe');
  // `toString` must not match as an inherited property name would, and `a\n` must not slip past
  // the end of the id pattern. 129 characters is one over the limit.
  const refused = [
    { v: '1', t: 'stopAll' },
    { v: 1, t: 'toString' },
    { v: 1, t: 'keyframe', streamId: 7 },
    { v: 1, t: 'stopAgent' },
    { v: 1, t: 'stopAgent', actorId: 'a b' },
    { v: 1, t: 'stopAgent', actorId: 'a\n' },
    { v: 1, t: 'stopAgent', actorId: 'x'.repeat(129) },
    [1],
    null,
  ];
  assert.deepEqual(
    refused.map(parse),
    refused.map(() => undefined),
  );
  assert.equal(parseViewerMessage(Buffer.from('{}')), undefined);
  assert.equal(parseViewerMessage('{'), undefined);
  // Trailing spaces are valid JSON, so padding changes the size alone: 65536 bytes pass, 65537
  // don't.
  const padded = (bytes: number) => JSON.stringify({ v: 1, t: 'stopAll' }).padEnd(bytes);
  assert.ok(parseViewerMessage(padded(MAX_DC_MESSAGE_BYTES)));
  assert.equal(parseViewerMessage(padded(MAX_DC_MESSAGE_BYTES + 1)), undefined);
});

test('every setting gives a valid number of video slots', () => {
  const odd = [undefined, 0, -1, 4.5, '3.0', '-2', '', true, Number.NaN, Infinity];
  assert.deepEqual(
    odd.map(clampVideoSlots),
    odd.map(() => 6),
  );
  // Text counts if it is digits with optional space around them; anything above 12 becomes 12.
  assert.deepEqual([3, ' 3 ', 13, '40'].map(clampVideoSlots), [3, 3, 12, 12]);
});

test('the video tracks of a description are found by their names', () => {
  // Decoys: mids before and after the video section, `m=videos`, and a video section without a
  // mid.
  const sdp = ['v=0', 'a=mid:no', 'm=audio 9', 'a=mid:0', 'm=video 9', 'a=x', 'a=mid: v0 ']
    .concat(['a=mid:later', 'm=videos 9', 'a=mid:odd', 'm=video 9', 'm=video 9', 'a=mid:v1'])
    .concat(['m=application 9', 'a=mid:dc']);
  assert.deepEqual(videoMids(sdp.join('\r\n')), ['v0', 'v1']);
  assert.deepEqual(videoMids(sdp.join('\n')), ['v0', 'v1']);
});

test('a message that is too large for the data channel is not sent', () => {
  const header = (redacted: boolean) => frameHeaderOf({ stream_id: 's', redacted })!;
  assert.equal(frameMeta('app', header(false), 'policy').redactReason, undefined);
  // Colour 0 must survive, so it is compared with `undefined` and not tested for truth.
  const meta = frameMeta('app', header(true), 'policy', 0);
  assert.deepEqual([meta.redactReason, meta.colorIndex, meta.window], ['policy', 0, null]);
  // `é` takes two bytes in UTF-8: 32768 of them fill the limit, and the other fields exceed it.
  // Counted in characters, the message would fit.
  assert.equal(
    encodeHostMessage({ ...meta, appId: 'é'.repeat(MAX_DC_MESSAGE_BYTES / 2) }),
    undefined,
  );
  assert.match(
    encodeHostMessage(meta) ?? '',
    /^\{"v":1,"t":"frame_meta","streamId":"s","appId":"app"/,
  );
});
