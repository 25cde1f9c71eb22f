/*
 * Checks how values are refused, cut down or described against the actuator limits. Types and ids
 * go to validators that throw, conversation ids and error messages are clamped without an error,
 * and an answer's first broken limit comes back as text. The `limits` helper leaves unset numbers
 * at 0, which the code under test reads as "the server set no limit". The computed size of an
 * answer is compared with what the real encoder writes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf';
import {
  clampConversationIds,
  clampErrorMessage,
  fulfillLimitViolation,
  fulfillSize,
  validateActuatorId,
  validateActuatorType,
} from './limits.ts';
import { ActuatorLimitsSchema, FulfillRequestSchema } from './proto/gen/actuator_pb.js';

const limits = (init: MessageInitShape<typeof ActuatorLimitsSchema>) =>
  create(ActuatorLimitsSchema, init);

test('actuator types and ids that the server would refuse are refused here', () => {
  for (const type of ['computer', 'browser_viewer', 'a'.repeat(32)]) validateActuatorType(type);
  // The longest valid type has 32 characters, so 33 is one too many. 'a\n' fails because `$`
  // without the `m` flag doesn't match before a final newline.
  for (const type of ['', '1a', 'Computer', 'a\n', 'a'.repeat(33)]) {
    assert.throws(() => validateActuatorType(type), { message: `invalid actuator type "${type}"` });
  }
  validateActuatorId('A.b_c:d-1');
  for (const id of ['', 'a b', 'a'.repeat(129)]) {
    assert.throws(() => validateActuatorId(id), { message: `invalid actuator_id "${id}"` });
  }
});

test('conversation ids are clamped to the limits of the server, or of the protocol', () => {
  const many = Array.from({ length: 300 }, (_, i) => `c${i}`);
  // 129 letters of two UTF-8 bytes each make 258 bytes, over the protocol's 256, though the
  // string's length is only 129.
  const long = 'é'.repeat(129);
  // Of 5 ids 2 are kept, so the empty one, the duplicate and the long one count as dropped.
  assert.deepEqual(clampConversationIds(['a', '', 'a', 'b', long]), {
    kept: ['a', 'b'],
    dropped: 3,
  });
  assert.deepEqual(clampConversationIds([long], limits({ maxIdBytes: 512 })).kept, [long]);
  assert.deepEqual(clampConversationIds(many, limits({})), {
    kept: many.slice(0, 256),
    dropped: 44,
  });
  assert.equal(clampErrorMessage('x'.repeat(20_000)).length, 16_384);
});

test('the first limit that an answer breaks is named', () => {
  const blob = {
    name: 'b',
    data: new Uint8Array(10),
    mimeType: 'image/png',
    widthPx: 3,
    heightPx: 4,
  };
  const answer = create(FulfillRequestSchema, {
    outcome: { case: 'payload', value: { value: new Uint8Array(20) } },
    blobs: [{ ...blob, name: 'a', data: new Uint8Array(5) }, blob],
  });
  // Rows that break two limits pin the order of the checks: payload, number of blobs, then each
  // blob in turn. With the JPEG list, blob "a" is reported for its type before blob "b" for its
  // size, and 'image/PNG' doesn't match because case counts.
  for (const [init, expected] of [
    [{}, undefined],
    [{ maxPayloadBytes: 19, maxBlobs: 1 }, 'payload is 20 B, max 19 B'],
    [{ maxPayloadBytes: 20, maxBlobs: 1 }, '2 blobs, max 1'],
    [{ maxBlobBytes: 9 }, 'blob "b" is 10 B, max 9 B'],
    [
      { maxBlobBytes: 9, blobMimeTypes: ['image/jpeg', 'image/PNG'] },
      'blob "a" has MIME type "image/png", allowed: image/jpeg, image/PNG',
    ],
    [{ maxBlobDimensionPx: 3 }, 'blob "a" is 3x4 px, max 3 px'],
    [{ maxFulfillBytes: 99 }, 'fulfill is 100 B, max 99 B'],
  ] as const) {
    const set = limits({
      ...init,
      blobMimeTypes: [...('blobMimeTypes' in init ? init.blobMimeTypes : [])],
    });
    assert.equal(fulfillLimitViolation(answer, set, 100), expected);
  }
  assert.equal(fulfillLimitViolation(answer, undefined, 1e9), undefined);
});

test("an answer's size is known without encoding the blobs' data", () => {
  // The lengths lie around the points where a length prefix grows. At 127 the data's own length
  // takes one byte, but the blob around it is at least 129 bytes and needs two. At 0 the data
  // field is left out altogether.
  for (const length of [0, 1, 100, 127, 128, 16_370, 16_383, 16_384, 3_000_000]) {
    const blob = { name: 'b', data: new Uint8Array(length), widthPx: 300 };
    const answer = create(FulfillRequestSchema, { requestId: 'r', blobs: [blob, {}] });
    assert.equal(fulfillSize(answer), toBinary(FulfillRequestSchema, answer).length, `${length}`);
  }
});
