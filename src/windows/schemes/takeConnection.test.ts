/*
 * Checks when `takeConnection` aborts a request. The clock is mocked and moves only as each test
 * tells it. All tests use one server address and so one queue, hence each disposes of its requests
 * at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { takeConnection } from './takeConnection.ts';

test('a request that finds all connections taken gets one, also if no later one comes', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const waits = Array.from({ length: 7 }, () => takeConnection('http://127.0.0.1:1'));
  const ended = () => waits.map(({ signal }) => signal.aborted).lastIndexOf(true) + 1;
  const pass = (ms: number) => {
    for (const end = now + ms; now < end; t.mock.timers.tick(1000)) now += 1000;
  };
  pass(10_000);
  assert.equal(ended(), 0);
  // All seven were made together, so the oldest must have waited more than 60 seconds: it is
  // aborted at 61,000 ms. Six are left then, which is no longer too many.
  pass(60_000);
  assert.equal(ended(), 1, 'the others leave room enough');
  for (const wait of waits) wait[Symbol.dispose]();
});

test('only GET requests are aborted, and only when no connection is free', (t) => {
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const take = (method: string) => takeConnection('http://127.0.0.1:1', method);
  const waits = ['POST', 'GET', 'GET', 'GET', 'GET'].map(take);
  const aborted = () => waits.map(({ signal }) => signal.aborted).indexOf(true);
  now = 60_000;
  waits.push(take('GET'));
  assert.equal(aborted(), -1);
  // This is the seventh request. The oldest GET, at index 1, gives way, since the POST before it
  // is never aborted.
  waits.push(take('GET'));
  assert.equal(aborted(), 1);
  for (const wait of waits) wait[Symbol.dispose]();
});

test('all requests that a page makes at once are answered, however slow their server is', (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const take = () => takeConnection('http://127.0.0.1:1');
  const waits = Array.from({ length: 30 }, take);
  const pass = (ms: number) => {
    now += ms;
    t.mock.timers.tick(ms);
  };
  pass(15_000);
  // From now on an answer begins every two seconds, and the page asks for more after each.
  for (let answered = 0; answered < 30; answered++) {
    // Each answer restarts the wait, so the checks see at most 2 seconds without one and abort
    // nothing.
    waits[answered]?.[Symbol.dispose]();
    waits.push(take());
    pass(2000);
  }
  assert.equal(waits.filter(({ signal }) => signal.aborted).length, 0);
  for (const wait of waits) wait[Symbol.dispose]();
});
