/*
 * Checks how callers of `take()` share a read, with a loader whose promises the test settles
 * itself. `makeReads` records each load in `loads`, so the array's length tells how many reads
 * have begun, and an entry's `resolve` decides what that read gives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Environment } from './loginShellEnv.ts';
import { LoginShellEnvReads } from './loginShellEnvReads.ts';

/** Creates reads for which the test gives the environment. */
function makeReads(keep: boolean) {
  const loads: PromiseWithResolvers<Environment | undefined>[] = [];
  const load = () => {
    const answer = Promise.withResolvers<Environment | undefined>();
    loads.push(answer);
    return answer.promise;
  };
  return { loads, reads: new LoginShellEnvReads({ keep, load }) };
}

for (const keep of [false, true]) {
  test(`a read serves ${keep ? 'all later callers' : 'only the next caller'}`, async () => {
    const { loads, reads } = makeReads(keep);
    reads.prefetch();
    // Starts nothing, since the first read is still held.
    reads.prefetch();
    loads[0]?.resolve({ A: '1' });
    assert.deepEqual(await reads.take(), { A: '1' });
    // Without `keep`, the first `take()` has released its finished read, so this call begins a
    // second load before anything is awaited.
    const next = reads.take();
    assert.equal(loads.length, keep ? 1 : 2);
    loads[1]?.resolve({ A: '2' });
    assert.deepEqual(await next, { A: keep ? '1' : '2' });
  });
}

test('a failed read is repeated for the next caller', async () => {
  const { loads, reads } = makeReads(true);
  const first = reads.take();
  loads[0]?.resolve(undefined);
  assert.deepEqual(await first, {});
  void reads.take();
  assert.equal(loads.length, 2);
  // Lets the pending `take()` end and cancel its wait.
  loads[1]?.resolve({});
});

test('a caller goes on without a slow read, and the next caller gets its result', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const warn = t.mock.method(console, 'warn', () => {});
  const { loads, reads } = makeReads(false);
  const first = reads.take();
  t.mock.timers.tick(10_000);
  assert.deepEqual(await first, {});
  assert.match(warn.mock.calls[0]?.arguments[0], /within 10 s/);
  // The read wasn't done when the wait ran out, so `take()` kept it, and the next call finds it
  // instead of loading again.
  loads[0]?.resolve({ LATE: '1' });
  assert.deepEqual(await reads.take(), { LATE: '1' });
  assert.equal(loads.length, 1);
});
