/*
 * Runs the pairing store on real files in one temporary folder, a separate path per test, to pin
 * down which contents count as no devices and which errors must stop a change.
 */
import assert from 'node:assert/strict';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { PairingStore } from './pairingStore.ts';

const folder = mkdtempSync(join(tmpdir(), 'hub-pairings-'));
after(() => rmSync(folder, { recursive: true }));

/**
 * Reading drops ids that aren't 64 lowercase hex digits.
 */
const [a, b] = ['a'.repeat(64), 'b'.repeat(64)] as const;

test('devices stay paired until they are revoked, whatever else the file holds', () => {
  const path = join(folder, 'new/pairings.json');
  const store = new PairingStore(path);
  assert.equal(store.revoke(a), false);
  store.pair(a, 'first');
  // Reading skips null and the id 'A', so the next `pair` writes the file without them.
  writeFileSync(path, JSON.stringify({ devices: [null, { deviceId: 'A' }, ...store.list()] }));
  store.pair(b, 'second');
  // Pairing again replaces the old entry and moves it to the end.
  store.pair(a, 'third');
  assert.deepEqual(
    store.list().map(({ deviceId, label }) => [deviceId, label]),
    [
      [b, 'second'],
      [a, 'third'],
    ],
  );
  assert.deepEqual([store.revoke(b), store.isPaired(a), store.isPaired(b)], [true, true, false]);
  const [device] = store.list();
  assert.equal(readFileSync(path, 'utf8'), JSON.stringify({ devices: [device] }, null, 2));
  assert.deepEqual(readdirSync(join(folder, 'new')), ['pairings.json']);

  // Cut-off JSON counts as an empty list, so pairing still works.
  writeFileSync(path, '{"devices":');
  assert.deepEqual(store.list(), []);
  store.pair(b, 'again');
  assert.equal(store.isPaired(b), true);
});

test('a pairing file that cannot be read is not replaced by one with a new device alone', () => {
  const path = join(folder, 'endless');
  // A link to itself fails with ELOOP, not the ENOENT of a missing file: `list` hides that, but
  // changes throw.
  symlinkSync(path, path);
  const store = new PairingStore(path);
  assert.deepEqual(store.list(), []);
  assert.throws(() => store.pair(a, 'x'), { code: 'ELOOP' });
  assert.throws(() => store.revoke(a), { code: 'ELOOP' });
  assert.deepEqual(store.list(), []);
});
