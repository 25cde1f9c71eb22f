/*
 * Checks the rules of `ReconnectBudget` without a host or timers: delays are read as return
 * values, and a fixed random number makes them exact. A budget carries its counters from call to
 * call, so the order of calls within a test matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RemoteError, type RemoteErrorCode } from '../../errors/remoteError.ts';
import { ReconnectBudget } from './reconnectBudget.ts';

const failure = (code: RemoteErrorCode, retryable = true) =>
  new RemoteError(code, '', { retryable });
const lost = failure('CONNECTION_CLOSED');

/** A budget after a number of reconnects. */
function used(tries: number): ReconnectBudget {
  const budget = new ReconnectBudget();
  // Only `nextDelay` counts a reconnect, so this spends the budget without any failure.
  for (let i = 0; i < tries; i++) budget.nextDelay();
  return budget;
}

test('reconnects become rarer and stop after the thirtieth', () => {
  const budget = new ReconnectBudget();
  const nominal = [1, 2, 4, 8, 16, 30, 30].map((seconds) => seconds * 1000);
  // A random value of 0.5 gives the factor 0.75 + 0.25 = 1. The sixth delay would be 32 seconds,
  // but is capped at 30.
  assert.deepEqual(
    nominal.map(() => budget.nextDelay(() => 0.5)),
    nominal,
  );
  assert.deepEqual(
    [0, 1].map((random) => used(0).nextDelay(() => random)),
    [750, 1250],
  );

  const drops: [
    tries: number,
    error: RemoteError,
    sessionMs: number,
    again: boolean,
    delay: number,
  ][] = [
    [0, lost, 0, true, 1000],
    [0, failure('CONNECTION_CLOSED', false), 90_000, false, 1000],
    [3, lost, 59_999, true, 8000],
    [3, lost, 60_000, true, 1000],
    [29, lost, 0, true, 30_000],
    [30, lost, 59_999, false, 30_000],
    [30, lost, 60_000, true, 1000],
  ];
  for (const [tries, error, sessionMs, again, delay] of drops) {
    const spent = used(tries);
    // `afterDrop` must run first, as it may reset the count: after three tries the delay is 8000
    // ms, or 1000 ms once the session has lasted 60,000 ms.
    const outcome = [spent.afterDrop(error, sessionMs), spent.nextDelay(() => 0.5)];
    assert.deepEqual(outcome, [again, delay], `${tries} tries, ${sessionMs} ms`);
  }
});

test('a host is given up after five reconnects to other machines of its pool', () => {
  const budget = new ReconnectBudget();
  const miss = () => budget.afterFailure(failure('SHARED_HOME_UNSUPPORTED'));
  assert.deepEqual([miss(), miss(), miss(), miss()], [true, true, true, true]);
  // Another kind of failure doesn't reset the pool count, so the next miss is the fifth.
  assert.equal(budget.afterFailure(lost), true);
  assert.equal(miss(), false);
  budget.connected();
  assert.equal(miss(), true);
  assert.equal(budget.afterFailure(failure('SHARED_HOME_UNSUPPORTED', false)), false);
});

test("a server that doesn't answer is tried once more before the user must decide", () => {
  const budget = new ReconnectBudget();
  const deafServer = { version: '1', pid: 1 };
  const deaf = new RemoteError('LS_START_FAILED', '', { retryable: true, deafServer });
  // Any other failure in between begins the count anew, such as a reconnect to another machine of the pool.
  const failures = [deaf, failure('SHARED_HOME_UNSUPPORTED'), deaf, deaf];
  // The count of silent servers goes 1, 0, 1, 2, and reaching 2 ends the reconnects.
  assert.deepEqual(
    failures.map((error) => budget.afterFailure(error)),
    [true, true, true, false],
  );
});
