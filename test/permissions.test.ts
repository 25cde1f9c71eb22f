/*
 * Runs a Hub on a simulated Mac that lacks the accessibility permission, and drives the permission
 * calls of its page. newMac builds both anew for each test, with shortcuts for calling the page
 * and listing the helper processes that show the guide. The first test follows one guide from its
 * opening to the grant. The second holds back the opening of the settings, so that the guide is
 * closed or its page reloaded in between, and ends with a relaunch.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { MacHub } from './macHub.ts';

/** A Mac on which the Hub lacks a permission, and the Hub page that helps to grant it. */
async function newMac(t: TestContext) {
  const mac = await MacHub.start(t, { grants: { accessibility: false, screen: true } });
  const { hub, programs } = mac;
  const page = await hub.page();
  await hub.until('a subscription', () => mac.calls('subscribe')[0]);
  return {
    mac,
    hub,
    programs,
    page,
    call: (code: string) => hub.evaluate<{ guide?: string }>(page, `vmrComputerPreview.${code}`),
    panels: () => programs.starts(programs.helper, 'perm-guide'),
  };
}

test('a Hub page leads the user to the missing permission, until it is granted', async (t) => {
  const { mac, hub, programs, call, panels } = await newMac(t);
  const grants = { screenRecording: true, screenRecordingNeedsRelaunch: false };
  assert.deepEqual(await call('getPermissions()'), { accessibility: false, ...grants });
  const shown = {
    registered: 'skipped',
    promptedThisSession: false,
    guide: 'shown',
    appName: 'Quorvane',
  };
  const open = `openPermissionSettings('accessibility')`;
  assert.deepEqual(await call(open), shown);
  const [opened] = await hub.ask('opened');
  assert.match(opened!.target, /^x-apple\.systempreferences:.*\?Privacy_Accessibility$/);
  await hub.until('a drop', () => hub.output.includes('[PermGuide] state: enable by=drop'));
  assert.match(hub.output, /dropped: accepted=true operation=copy on_settings=true/);
  // The second call gives the same answer but starts no second helper: the running one gets a
  // state request, and panels() below must still hold a single entry.
  assert.deepEqual(await call(open), shown);
  await hub.until('the tile again', () => programs.requests('state')[0]);
  const [panel, ...others] = panels();
  assert.deepEqual(others, []);
  const bundle = join(programs.dir, 'Quorvane.app');
  const what = ['--app', bundle, '--name', 'Quorvane', '--state', 'add'];
  assert.deepEqual(panel!.args, ['perm-guide', '--pane', 'accessibility', ...what]);
  assert.equal(panel!.env.VMR_ENABLE_CUA, undefined);

  await hub.ask('setGrants', { accessibility: true });
  assert.deepEqual(await call('getPermissions()'), { accessibility: true, ...grants });
  await hub.until('a new Hello', () =>
    mac.calls('update').some(({ message }) => message.hello.grants.accessibility),
  );
  await hub.until('the end of the panel', () => programs.requests('close')[0]);
  const granted = { ...shown, registered: 'already-granted', guide: 'unavailable' };
  assert.deepEqual(await call(open), granted);
  await hub.quit();
});

test("no guide is shown for a Hub page that doesn't want it any more", async (t) => {
  const { hub, page, programs, call, panels } = await newMac(t);
  const open = `openPermissionSettings('accessibility')`;
  const areOpening = (count: number) =>
    hub.until('the settings', async () => (await hub.ask('opened')).length === count);
  await hub.ask('holdOpening');
  // Not awaited, since the call can't finish while the opening is held; waiting here would keep
  // the test from ever reaching the lines that close the guide and let the settings open.
  const late = call(open);
  await areOpening(1);
  await call('closePermissionGuide()');
  await hub.ask('letOpen');
  assert.equal((await late).guide, 'unavailable');

  await hub.ask('holdOpening');
  // The promise stored in isOld also marks this document: it is truthy, and a reload leaves a new
  // window without it. Because of void, evaluate doesn't wait for the promise.
  await hub.evaluate(page, `void (window.isOld = vmrComputerPreview.${open})`);
  await areOpening(2);
  await hub.evaluate(page, 'void location.reload()');
  const isOld = () => hub.evaluate(page, 'Boolean(window.isOld)').catch(() => true);
  await hub.until('the page anew', async () => !(await isOld()));
  await hub.ask('letOpen');
  // An absence can't be awaited, so a late panel gets 400 ms to appear. The empty list covers the
  // guide closed further above as well.
  await setTimeout(400);
  assert.deepEqual(panels(), []);

  await hub.page();
  await call(open);
  await hub.until('a panel', () => panels()[0]);
  const relaunch = 'vmrComputerPreview.relaunchApp()';
  // Later, as the page may close before it has answered.
  await hub.evaluate(page, `void setTimeout(() => [${relaunch}, ${relaunch}])`);
  assert.equal(await hub.ended(), 0);
  assert.ok(hub.relaunchArgs);
  // Two calls to relaunch must lead to one restart and one request to close the panel.
  assert.equal(hub.output.match(/Starting again/g)?.length, 1);
  assert.equal(programs.requests('close').length, 1);
});
