/*
 * Sends values through the codec and back, and checks that the copy equals the original in
 * content, in shared and circular references, and that values without a copy are refused while
 * encoding.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { codec } from './codec.ts';

const copy = (value: unknown) => codec.decode(codec.encode(value));

test('the codec copies values as a structured clone does', () => {
  const values: unknown[] = [
    undefined,
    null,
    'text',
    [1.5, -0, Number.NaN, Number.POSITIVE_INFINITY, 12n],
    { a: undefined, $: 'own key', $$: { $: 'hole' }, nested: [{}, [[]]] },
    JSON.parse('{"__proto__": {"polluted": true}}'),
    // biome-ignore lint/suspicious/noSparseArray: holes survive
    [1, , 3],
    new Date(5),
    /a\/b/gi,
    new Map<unknown, unknown>([[{ key: 1 }, new Set([1, 'two'])]]),
    new Uint8Array([1, 2, 255]),
    new Float64Array([0.5, 2]).subarray(1),
    new Uint8Array([7, 8]).buffer,
  ];
  for (const value of values) assert.deepStrictEqual(copy(value), value);
  // `values[6]` is the array with a hole, so an entry added before it shifts this index. Reading
  // the item would give undefined for a hole too; only `in` tells them apart.
  assert.equal(1 in (copy(values[6]) as unknown[]), false);

  const error = copy(new RangeError('Too far')) as Error;
  assert.ok(error instanceof RangeError);
  assert.equal(error.message, 'Too far');
});

test('an object that occurs twice stays one object, also in a circle', () => {
  const shared = { name: 'shared' };
  const circle: Record<string, unknown> = { list: [shared, shared], at: new Date(1) };
  circle.self = circle;
  const { list, self } = copy(circle) as { list: unknown[]; self: unknown };
  assert.equal(list[0], list[1]);
  // The copy must point to itself, not to the original circle.
  assert.equal((self as typeof circle).self, self);
});

test("functions, symbols and page objects can't be copied", () => {
  // Two of the values sit inside a container, so refusal must also work from within.
  for (const value of [() => {}, [Symbol('s')], { a: new WeakMap() }, Promise.resolve()]) {
    assert.throws(() => codec.encode(value), { message: 'An object could not be cloned.' });
  }
});
