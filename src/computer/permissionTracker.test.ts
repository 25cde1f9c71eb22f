/*
 * Takes samples from one PermissionTracker while the grants behind it change, since what it saw
 * earlier decides whether a relaunch is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PermissionTracker } from './permissionTracker.ts';

test('screen recording needs a relaunch if it was granted during the run', () => {
  // The 1 is not a boolean, so accessibility counts as missing.
  let grants: () => unknown = () => ({ accessibility: 1, screen_recording: true });
  const tracker = new PermissionTracker(() => grants() as never);
  const sample = () => Object.values(tracker.sample());
  assert.deepEqual(sample(), [false, true, false]);
  // A failed read counts as nothing granted. The tracker remembers that screen recording was
  // missing, so each later grant asks for a relaunch.
  grants = () => {
    throw new Error('unreadable');
  };
  assert.deepEqual(sample(), [false, false, false]);
  grants = () => ({ accessibility: true, screen_recording: true });
  assert.deepEqual([sample(), sample()], Array(2).fill([true, true, true]));
});
