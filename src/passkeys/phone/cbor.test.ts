import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CborValue, decodeCbor, encodeCbor } from './cbor.ts';

const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex');
const nested = (arrays: number, core: string) => hex('81'.repeat(arrays) + core);

// RFC 8949, Appendix A: the examples within CTAP2's subset.
const published: [CborValue, string][] = [
  [0, '00'],
  [23, '17'],
  [24, '1818'],
  [100, '1864'],
  [1000, '1903e8'],
  [1000000, '1a000f4240'],
  [1000000000000, '1b000000e8d4a51000'],
  [-1, '20'],
  [-10, '29'],
  [-100, '3863'],
  [-1000, '3903e7'],
  [false, 'f4'],
  [true, 'f5'],
  [null, 'f6'],
  [hex(''), '40'],
  [hex('01020304'), '4401020304'],
  ['', '60'],
  ['IETF', '6449455446'],
  ['"\\', '62225c'],
  ['\u00fc', '62c3bc'],
  ['\u{10151}', '64f0908591'],
  [[], '80'],
  [[1, [2, 3], [4, 5]], '8301820203820405'],
  [
    Array.from({ length: 25 }, (_, i) => i + 1),
    `9819${'0102030405060708090a0b0c0d0e0f1011121314151617'}18181819`,
  ],
  [new Map(), 'a0'],
  [
    new Map<number, number>([
      [1, 2],
      [3, 4],
    ]),
    'a201020304',
  ],
  [
    new Map<string, CborValue>([
      ['a', 1],
      ['b', [2, 3]],
    ]),
    'a26161016162820203',
  ],
];

test('the examples of RFC 8949 encode and decode', () => {
  for (const [value, encoded] of published) {
    assert.equal(encodeCbor(value).toString('hex'), encoded);
    assert.deepEqual(decodeCbor(hex(encoded)), value);
  }
  assert.equal(encodeCbor(18446744073709551615n).toString('hex'), '1bffffffffffffffff');
  assert.equal(encodeCbor(-18446744073709551616n).toString('hex'), '3bffffffffffffffff');
});

test('CBOR map keys are sorted by the length of their encoding first', () => {
  const keys = ['type', 1000, 'id', 5, 'a', 0, -1, 'b'];
  const encoded = encodeCbor(new Map(keys.map((key) => [key, null])));
  const sorted = decodeCbor(encoded) as Map<string | number, null>;
  assert.deepEqual([...sorted.keys()], [0, 5, -1, 'a', 'b', 1000, 'id', 'type']);
});

test('the CBOR decoder accepts what the standard allows beyond the canonical form', () => {
  assert.equal(decodeCbor(hex('1805')), 5);
  assert.equal(decodeCbor(hex('61ff')), '\ufffd');
  assert.equal(decodeCbor(hex('3b001ffffffffffffe')), -Number.MAX_SAFE_INTEGER);
  assert.equal(decodeCbor(hex('ffff07'), 2), 7);
  assert.equal((decodeCbor(hex('a2 01 f5 6131 f4')) as Map<unknown, unknown>).size, 2);
  assert.doesNotThrow(() => decodeCbor(nested(16, '80')));
  assert.equal((decodeCbor(hex(`990400${'00'.repeat(1024)}`)) as unknown[]).length, 1024);
});

test('invalid CBOR is refused with a reason', () => {
  const refused: [Buffer, string][] = [
    [hex(''), 'Unexpected end of CBOR buffer'],
    [hex('a101'), 'Unexpected end of CBOR buffer'],
    [hex('0102'), 'Trailing bytes after top-level CBOR value'],
    [hex('18'), 'Truncated CBOR uint8'],
    [hex('f9'), 'Truncated CBOR uint16'],
    [hex('1a000000'), 'Truncated CBOR uint32'],
    [hex('1b00'), 'Truncated CBOR uint64'],
    [hex('1b0020000000000000'), 'CBOR uint64 exceeds MAX_SAFE_INTEGER'],
    [hex('4201'), 'Truncated CBOR byte string'],
    [hex('7b001fffffffffffff'), 'Truncated CBOR text string'],
    [hex('9f'), 'Unsupported CBOR additional info: 31'],
    [hex('990401'), 'CBOR array length exceeds maximum (1024)'],
    [hex('b90401'), 'CBOR map length exceeds maximum (1024)'],
    [nested(17, '00'), 'CBOR nesting depth exceeds maximum (16)'],
    [hex('a1 4101 00'), 'Unsupported CBOR map key type'],
    [hex('a1 4101 f7'), 'Unsupported CBOR simple value: 23'],
    [hex('a2 0101 0102'), 'Duplicate CBOR map key: 1'],
    [hex('f93c00'), 'Unsupported CBOR simple value: 25'],
    [hex('c000'), 'Unsupported CBOR major type: 6'],
  ];
  for (const [bytes, message] of refused) assert.throws(() => decodeCbor(bytes), { message });
  assert.throws(() => encodeCbor(1.5), { message: 'Floating-point CBOR values are not supported' });
  assert.throws(() => encodeCbor([undefined as never]), {
    message: 'Unsupported CBOR value type: undefined',
  });
});
