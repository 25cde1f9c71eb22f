import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMultiClickTrackerState, nextMultiClickCount } from './multiClick.page.ts';

test('quick presses in one place count as double and triple clicks', () => {
  const presses: [time: number, x: number, button: number, count: number][] = [
    [0, 0, 0, 1],
    [500, 5, 0, 2],
    [600, 5, 0, 3],
    [700, 5, 0, 1],
    [800, 11, 0, 1],
    [900, 11, 2, 1],
    [1401, 11, 2, 1],
    [1300, 11, 2, 1],
  ];
  const tracker = createMultiClickTrackerState();
  for (const [time, x, button, count] of presses) {
    assert.equal(nextMultiClickCount(tracker, time, x, 0, button), count, `at ${time}`);
  }
});
