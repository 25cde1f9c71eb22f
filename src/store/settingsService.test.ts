/*
 * Checks the settings service with a real store in a temporary folder and a fake power blocker.
 * The tests change settings through the store, and the service hears of them as its listener.
 * `blockers` holds the running ids and the number of starts, which the hook resets along with the
 * store.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { DEFAULTS, defaultSettings, SettingKey, SettingsService } from './settingsService.ts';
import { SleepBlocker } from './sleepBlocker.ts';
import { StorageManager } from './storageManager.ts';

let dir: string;
let storageManager: StorageManager;
const blockers = { running: new Set<number>(), started: 0 };
const powerSaveBlocker = {
  start(type: string) {
    assert.equal(type, 'prevent-display-sleep');
    blockers.running.add(blockers.started);
    // The first id is 0, so code that tests an id for truth instead of for undefined would never
    // stop this blocker.
    return blockers.started++;
  },
  stop: (id: number) => blockers.running.delete(id),
};

mock.method(console, 'log', () => {});

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'settings-'));
  storageManager = new StorageManager({ storagePath: join(dir, 's.json'), defaults: DEFAULTS });
  blockers.running.clear();
  blockers.started = 0;
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const makeService = () =>
  new SettingsService({ storageManager, sleepBlocker: new SleepBlocker(powerSaveBlocker) });

test('only macOS keeps running without a window by default', () => {
  const platforms = ['darwin', 'win32', 'linux'] as const;
  assert.deepEqual(
    platforms.map((platform) => defaultSettings(platform).runInBackground),
    [true, false, false],
  );
});

test('the computer stays awake exactly while the setting reads "true"', async () => {
  await storageManager.updateItems({ keepComputerAwake: 'true' });
  makeService();
  assert.equal(blockers.running.size, 1, 'the stored value counts from the start');
  // The service starts with one blocker running. The first `true` changes nothing, `TRUE` stops
  // it, the next `true` starts a second one, and null stops that, since the default is false.
  for (const [value, awake] of [
    ['true', 1],
    ['TRUE', 0],
    ['true', 1],
    [null, 0],
  ] as const) {
    await storageManager.updateItems({ keepComputerAwake: value });
    assert.equal(blockers.running.size, awake, `${value}`);
  }
  await storageManager.updateItems({ other: '1' });
  // The unrelated key leaves the count at two: one start in the constructor and one after `TRUE`.
  assert.equal(blockers.started, 2);
});

test('a listener gets only its own setting, and the default when that is deleted', async () => {
  const service = makeService();
  const heard: boolean[] = [];
  const subscription = service.onSettingChanged(SettingKey.AUTO_CHECK_FOR_UPDATES, (value) =>
    heard.push(value),
  );
  await storageManager.updateItems({ autoCheckForUpdates: 'false', runInBackground: 'true' });
  assert.equal(await service.getSetting(SettingKey.AUTO_CHECK_FOR_UPDATES), false);
  assert.equal(await service.getSetting(SettingKey.RUN_IN_BACKGROUND), true);
  // This update lacks the listener's key, so it isn't heard. The deletion after it is heard as
  // true, the default.
  await storageManager.updateItems({ runInBackground: 'false' });
  await storageManager.updateItems({ autoCheckForUpdates: null });
  subscription.dispose();
  await storageManager.updateItems({ autoCheckForUpdates: 'true' });
  assert.deepEqual(heard, [false, true]);
});
