/*
 * Forces two reservations to draw the same port, and checks that the second moves on to another.
 */
import assert from 'node:assert/strict';
import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';
import { test } from 'node:test';
import { reserveLoopbackPort } from './loopbackPort.ts';

test('connects that begin together get different ports', async (t) => {
  const random = () => 20_000 + Math.floor(12_000 * Math.random());
  const tried = random();
  let tries = 0;
  t.mock.method(crypto, 'randomInt', () => (tries++ < 2 ? tried : random()));
  // The named import of `randomInt` in `loopbackPort.ts` sees the mock only after this sync.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  await using first = await reserveLoopbackPort();
  await using second = await reserveLoopbackPort();
  assert.notEqual(first.address().port, second.address().port);
});
