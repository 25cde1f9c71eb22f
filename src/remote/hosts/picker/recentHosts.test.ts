/*
 * Checks the list of recent hosts against a small in-memory store: its order and limit, the
 * reading of older or damaged entries, and failing saves. `remember` is called without waiting, so
 * the tests await a later `forget` before they look at what was saved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Changes, Items } from '../../../store/storageManager.ts';
import { RecentSshHosts } from './recentHosts.ts';

function listIn(items: Items) {
  const updates: Changes[] = [];
  const recent = new RecentSshHosts({
    // A copy, so that the list can change `items` only through `updateItems`.
    getItems: async () => ({ ...items }),
    async updateItems(changes) {
      updates.push(changes);
      Object.assign(items, changes);
    },
  });
  return { recent, updates };
}

test('the list has the last ten hosts without duplicates, the latest first', async () => {
  const { recent, updates } = listIn({});
  for (const number of Array(10).keys()) recent.remember(`box${number}`);
  recent.remember('box3', '/config');
  recent.remember('box5');
  await recent.forget('box5', '/other');
  // Twelve calls of `remember` save once each. The `forget` matches no entry, as box5 was
  // remembered without a config file, and saves nothing.
  assert.equal(updates.length, 12);
  // Box3 appears twice because its config file makes it a separate entry. That makes eleven, so
  // the oldest, box0, drops out.
  const names = ['5', '3', '9', '8', '7', '6', '4', '3', '2', '1'].map((number) => `box${number}`);
  const list = await recent.list();
  assert.deepEqual(
    list.recent.map(({ host }) => host),
    names,
  );
  assert.deepEqual(list.recentHosts, [...new Set(names)]);
  assert.deepEqual(list.recentConfigFiles, { box3: '/config' });
  // Only the entry with the config file goes. The plain box3 stays and has no file to report.
  await recent.forget('box3', '/config');
  assert.deepEqual((await recent.list()).recentConfigFiles, {});
});

test('the list of an earlier release is taken over', async (t) => {
  const log = t.mock.method(console, 'warn', () => {});
  // The current key holds broken JSON, which causes the one warning, and the list is then built
  // from the two older keys. The 7 and the second "a" are skipped, and null means no config file.
  const items = {
    'ssh.recentConnections': '[{',
    'ssh.recentHosts': '["a", "b", 7, "a"]',
    'ssh.recentConfigFiles': '{ "b": "/config", "a": null }',
  };
  const { recent } = listIn(items);
  const taken = [{ host: 'a' }, { host: 'b', configFile: '/config' }];
  assert.deepEqual((await recent.list()).recent, taken);
  assert.equal(log.mock.callCount(), 1);
  recent.remember('c');
  await recent.forget('nobody');
  assert.deepEqual(JSON.parse(items['ssh.recentConnections']), [{ host: 'c' }, ...taken]);
  // Only the last entry is usable, and it loses its unknown property.
  const odd = [{ host: 'a', configFile: null }, { host: 1 }, null, { host: 'b', more: 1 }];
  items['ssh.recentConnections'] = JSON.stringify(odd);
  assert.deepEqual((await recent.list()).recent, [{ host: 'b' }]);
});

test('a failed save of the list breaks neither the connect nor later saves', async (t) => {
  const log = t.mock.method(console, 'warn', () => {});
  const recent = new RecentSshHosts({
    getItems: async () => ({ 'ssh.recentConnections': '[{"host":"a"}]' }),
    updateItems: () => Promise.reject(new Error('full')),
  });
  recent.remember('b');
  // `forget` passes the failure to its caller, whereas the failed `remember` before it only logs a
  // warning.
  await assert.rejects(recent.forget('a'), { message: 'full' });
  assert.equal(log.mock.calls[0]?.arguments[0], '[SSH] Could not save the recent hosts:');
});
