import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('only the user gives a tab the keyboard focus, and an overlay takes it just for a while', async (t) => {
  const { registry, controller, window, page, acquire, show } = openTabWindow(t);
  const [{ guest: shown }, { guest: hidden }] = [await acquire('shown'), await acquire('hidden')];
  const revoked: string[] = [];
  registry.onRemoteControlRevoked((key, reason) => revoked.push(`${key} ${reason}`));
  const focused = () => [page, shown, hidden].findIndex((contents) => contents.isFocused());
  const isGranted = () => controller.getState('shown')?.userElevationLatch;
  show('shown');

  controller.setOverlayActive('shown', true);
  const covered = controller.elevate('shown');
  assert.deepEqual([covered?.zOrder, covered?.userElevationLatch], [0, false]);
  assert.deepEqual(revoked.splice(0), ['shown local-user-interaction']);
  controller.setOverlayActive('shown', false);
  controller.elevate('shown', 'look', false);
  assert.deepEqual([isGranted(), revoked.length], [false, 0]);

  controller.elevate('shown');
  assert.deepEqual([isGranted(), focused()], [true, 1]);
  controller.setPortalOverlayOpen(window, true);
  controller.setPortalOverlayOpen(window, false);
  assert.ok(isGranted());
  controller.demote('shown');
  controller.setOverlayActive('shown', true);
  controller.setOverlayActive('shown', false);
  assert.deepEqual([isGranted(), focused()], [false, 1]);
  controller.elevate('shown');

  // An agent's click can move the focus to a hidden tab.
  hidden.focus();
  await setImmediate();
  assert.deepEqual([isGranted(), focused()], [true, 1]);
  page.focus();
  assert.equal(isGranted(), false);
  hidden.focus();
  await setImmediate();
  assert.equal(focused(), 0);

  controller.elevate('shown');
  registry.hide('shown');
  controller.reconcileWindow(window, 'tab-hidden');
  show('shown');
  assert.equal(isGranted(), false);
});
