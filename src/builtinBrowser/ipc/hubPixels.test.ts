/*
 * Checks the pure conversions from Hub pixels to DIP with small numbers: slots, their options and
 * the pointer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hubCssBoundsOptionsToDip, hubCssMouseToDip, hubCssToDip } from './hubPixels.ts';

test('the edges of a slot stay in place at every zoom', () => {
  const slot = { x: 10.3, y: 0, width: 100.4, height: 7.5 };
  // At factor 1 the very same object comes back, with its fractions.
  assert.equal(hubCssToDip(slot, 1), slot);
  // Rounding the width itself would give 125.5, so 126, and move the right edge from 138 to 139.
  assert.deepEqual(hubCssToDip(slot, 1.25), { x: 13, y: 0, width: 125, height: 9 });
  for (const bad of [null, 'slot', [1, 2, 3, 4]]) {
    assert.throws(() => hubCssToDip(bad, 1), { message: 'Invalid WCV bounds' });
  }
});

test('only valid and known options of a slot are passed on', () => {
  // 0.3 rounds to 0 and is dropped like a negative length, while 10,000 is cut to the maximum.
  const cases: [options: unknown, expected: unknown][] = [
    [{ contentWidth: 10_000, contentHeight: 0.3 }, { contentWidth: 8192 }],
    [{ contentWidth: -5, contentHeight: 20, other: 1 }, { contentHeight: 20 }],
    [{ isTransitioning: false, contentWidth: '7' }, { isTransitioning: false }],
    [{ other: 1 }, undefined],
    [undefined, undefined],
  ];
  for (const [options, expected] of cases) {
    assert.deepEqual(hubCssBoundsOptionsToDip(options, 1), expected);
  }
});

test("the pointer's position is scaled, but negative values are left as they are", () => {
  const params = { type: 'mouseWheel', x: -5, y: 2.5, deltaX: 0.5, deltaY: -3 } as const;
  assert.deepEqual(hubCssMouseToDip(params, 2), { ...params, y: 5, deltaX: 1, deltaY: -6 });
  // Rounding at factor 1 could turn a small delta into 0.
  assert.equal(hubCssMouseToDip(params, 1), params, 'a slow wheel still turns');
});
