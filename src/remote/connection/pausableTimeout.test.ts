/*
 * Checks on a fake clock that paused time doesn't count and that a timeout fires at most once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PausableTimeout } from './pausableTimeout.ts';

test('a paused timeout stands still', (t) => {
  let now = 0;
  t.mock.timers.enable({ apis: ['setTimeout'] });
  t.mock.method(performance, 'now', () => now);
  // The class reads both clocks, so they must move together.
  const pass = (seconds: number) => {
    now += seconds * 1000;
    t.mock.timers.tick(seconds * 1000);
  };
  let fired = 0;
  const timeout = new PausableTimeout(() => fired++, 60_000);
  pass(20);
  timeout.pause();
  timeout.pause();
  pass(600);
  timeout.resume();
  timeout.resume();
  // 20 s have run, so 40 s are left: nothing happens at 39, and it fires at 40.
  pass(39);
  assert.equal(fired, 0);
  pass(1);
  assert.equal(fired, 1);
  timeout.resume();
  pass(60);
  assert.equal(fired, 1);

  const cleared = new PausableTimeout(() => fired++, 1000);
  cleared.clear();
  cleared.resume();
  pass(1);
  assert.equal(fired, 1);
});
