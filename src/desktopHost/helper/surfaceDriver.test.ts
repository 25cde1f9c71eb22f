/*
 * Drives `MacComputerSurfaceDriver` with a plain object as its helper, so no program runs.
 * `surface` records the arguments of helper calls in `calls` and mixes `state.reply` into the
 * replies, so a test sets `state.reply` before it uses the driver. The tests then compare the
 * requests that went out, or what the driver made of the reply, including malformed ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SurfaceMouseAction } from '../../computerActuator/driver/contract.ts';
import { MAX_PREVIEW_TARGETS } from '../preview/previewTargets.ts';
import type { DesktopHelperLike } from './desktopHelper.ts';
import { MacComputerSurfaceDriver } from './surfaceDriver.ts';

const policy = {
  allowedAppIds: ['example.notes'],
  pagePolicy: { enforce: true, epoch: 7, blockedDomains: ['bad.example'] },
};
const actor = { id: 'a', colorIndex: 3 };
const CONFINED = {
  allowed_bundle_ids: ['example.notes'],
  url_policy: { enforce: true, epoch: 7, policy_blocked_domains: ['bad.example'] },
  actor: { id: 'a', color_index: 3 },
};
const GEOMETRY = { display_id: 1, width_points: 1512, height_points: 982, scale_factor: 2 };

function surface({ started = true } = {}) {
  const calls: unknown[][] = [];
  const state = { reply: {} as Record<string, unknown>, running: started, probed: 0 };
  const ignore = () => {};
  const helper: DesktopHelperLike = {
    started,
    onTakeover: ignore,
    onReady: ignore,
    onExit: ignore,
    // A getter, so that a test can end the program later through `state.running`, while `started`
    // stays as it was given.
    get running() {
      return state.running;
    },
    async probe() {
      state.probed++;
      return { ok: true, geometry: GEOMETRY, grants: {}, ...state.reply };
    },
    // The set reply is spread last, so it can turn `ok` into a failure or replace a default field.
    async call(...args) {
      calls.push(args);
      return { ok: true, ...state.reply };
    },
  };
  const idleProbe = async () => ({ geometry: GEOMETRY, grants: {}, helper_version: 'idle' });
  const driver = new MacComputerSurfaceDriver({ helper, surfaceId: 'desk', idleProbe });
  return { driver, calls, state };
}

test('pointer and keyboard requests name the allowed apps and the agent, and have fitting timeouts', async () => {
  const { driver, calls } = surface();
  const at = { x: 1, y: 2 };
  const modifiers = ['cmd'];
  const lines = { deltaXLines: 0, deltaYLines: -3 };
  // Two clicks become `double_click`, but the right button takes precedence and gives
  // `right_click`. A scroll that has `x` without `y` is sent with neither, as half a position is
  // of no use.
  const cases: [SurfaceMouseAction, string, object][] = [
    [{ type: 'click', ...at, modifiers }, 'click', { ...at, modifiers }],
    [{ type: 'click', ...at, clickCount: 2, modifiers }, 'double_click', { ...at, modifiers }],
    [
      { type: 'click', ...at, clickCount: 2, button: 'right', modifiers },
      'right_click',
      { ...at, modifiers },
    ],
    [{ type: 'move', ...at }, 'move', at],
    [
      { type: 'drag', ...at, toX: 3, toY: 4, modifiers },
      'drag',
      { ...at, to_x: 3, to_y: 4, modifiers },
    ],
    [{ type: 'scroll', ...at, ...lines, modifiers }, 'scroll', { ...at, dx: 0, dy: -3, modifiers }],
    [{ type: 'scroll', x: 1, ...lines, modifiers }, 'scroll', { dx: 0, dy: -3, modifiers }],
  ];
  for (const [action, op, fields] of cases) {
    await driver.mouse(action, { policy, actor });
    assert.deepEqual(calls.pop(), [op, { ...fields, ...CONFINED }, 10_000]);
  }
  // An empty list of apps is sent as such and not left out, whereas a missing page policy or actor
  // adds no field. Typing this text gets 11,200ms, more than the 10 seconds of the pointer
  // requests.
  await driver.text('ab\ncd\tefg😀', { policy: { allowedAppIds: [] } });
  assert.deepEqual(calls.pop(), [
    'type',
    { text: 'ab\ncd\tefg😀', allowed_bundle_ids: [] },
    11_200,
  ]);
});

test("malformed fields of the helper's replies are ignored", async () => {
  const { driver, state } = surface();
  // A negative or fractional position and a height of zero are valid and pass unchanged. One bad
  // number, as in the loop below, drops the whole rectangle.
  const rect = { x: -5, y: 0.5, width: 10, height: 0 };
  state.reply = { bundle_id: 'example.notes', bounds: rect, window_bounds: rect };
  const target = { appId: 'example.notes', bounds: rect };
  assert.deepEqual(await driver.axPress('s1:e1', { policy }), target);
  for (const odd of [{ x: null }, { x: '1' }, { width: -1 }, { height: undefined }]) {
    state.reply = { bounds: { ...rect, ...odd } };
    assert.equal((await driver.axPress('s1:e1', { policy })).bounds, undefined);
  }

  const page = { bundle_id: 'b', host: 'h', url: 'u', verdict: 'POLICY_BLOCKED', redacted: 'true' };
  const window = { window_id: -1, title: 5, scale_factor: 'x' };
  // The width 2.5 is cut to 2, and 2 ** 40 exceeds 32 bits and becomes 0, like the window id -1.
  // The page entry 7 is skipped, and the text 'true' doesn't count as redacted.
  state.reply = {
    png_b64: 'aGk=',
    width_px: 2.5,
    height_px: 2 ** 40,
    browser_pages: [page, 7],
    window,
  };
  const { browserPages, png, widthPx, heightPx, targetWindow } = await driver.windowScreenshot({
    policy,
    appId: 'b',
    maxLongEdgePx: 800,
  });
  assert.equal(Buffer.from(png).toString(), 'hi');
  assert.deepEqual([widthPx, heightPx, targetWindow.windowId, targetWindow.title], [2, 0, 0, '']);
  const report = { appId: 'b', host: 'h', url: 'u', verdict: 'policy_blocked', redacted: false };
  assert.deepEqual(browserPages, [report]);

  // Only a reason in the form of an upper-case code is passed on. Lower case, a single letter and
  // 65 characters are all refused.
  for (const [reason, expected] of [
    ['SECURE_FIELD_REFUSED', 'SECURE_FIELD_REFUSED'],
    ['secure_field', undefined],
    ['S', undefined],
    [`A${'B'.repeat(64)}`, undefined],
  ]) {
    state.reply = { ok: false, error_code: 'KEY_DENIED', error: 'KEY_DENIED: no', reason };
    const error = { code: 'KEY_DENIED', message: 'KEY_DENIED: no', reason: expected };
    await assert.rejects(driver.key('cmd+q', { policy }), error);
  }
  // Only a real `true` is success. With no code or text in the reply, the driver supplies its own,
  // and `focused` returns undefined where `key` rejects.
  state.reply = { ok: 'yes' };
  const unknown = { code: 'ACTION_FAILED', message: 'ACTION_FAILED: unknown helper error' };
  await assert.rejects(driver.key('a', { policy }), unknown);
  assert.equal(await driver.focused(), undefined);
});

test('an app counts as missing only if the helper says exactly that', async () => {
  const { driver, state } = surface();
  state.reply = { bundle_id: 'example.notes' };
  assert.equal(await driver.resolveApp('Notes'), 'example.notes');
  state.reply = { ok: false, error_code: 'APP_NOT_FOUND', error: 'APP_NOT_FOUND: x' };
  assert.equal(await driver.resolveApp('x'), undefined);
  // A failure for another reason has to reject, or a late helper would make an installed app look
  // missing.
  state.reply = { ok: false, error_code: 'ACTION_FAILED', error: 'ACTION_FAILED: late' };
  await assert.rejects(driver.resolveApp('x'), { message: 'ACTION_FAILED: late' });
});

test('describing the desktop does not start a helper that was never needed', async () => {
  const idle = surface({ started: false });
  assert.equal((await idle.driver.describe()).executorVersion, 'idle');
  idle.driver.abort({ actorId: 'a' });
  await idle.driver.clearAbort();
  idle.driver.setTakeoverArmed(false);
  assert.deepEqual([idle.calls, idle.state.probed], [[], 0]);
  idle.driver.setTakeoverArmed(true);
  assert.deepEqual(idle.calls, [['arm_takeover', { armed: true }]]);

  const { driver, state } = surface();
  // This helper was started once and has ended, so it is still the one asked: version 3 can only
  // come from its own `probe`.
  state.running = false;
  state.reply = { confinement_version: 3, agent_queues: true };
  assert.equal((await driver.describe()).appConfinementVersion, 3);
  assert.equal(driver.multiAgent(), true);
  state.reply = { confinement_version: 2.5, agent_queues: 1, geometry: null };
  await assert.rejects(driver.describe(), /no geometry or grants/);
});

test('the apps that agents reached last are remembered, with the rules of those calls', async (t) => {
  const { driver, state } = surface();
  const seen = () =>
    driver.previewTargets().map(({ actorId, appId, windowId }) => [actorId, appId, windowId]);
  const { mock: errors } = t.mock.method(console, 'error', () => {});
  let changes = 0;
  driver.onPreviewTargets(() => {
    changes++;
    throw new Error('of no interest to the agent');
  });
  const caller = { policy: structuredClone(policy), actor };
  // Here `app` is a display name, so the window's id may belong to another app.
  state.reply = { bundle_id: 'example.notes', window: { window_id: 4 } };
  // The reply's window 4 is remembered, not the requested 9. The press that follows names no
  // window and leaves the 4 in place.
  await driver.axSnapshot({ appId: 'Notes', includeMenubar: false, windowId: 9, ...caller });
  state.reply = { bundle_id: 'example.notes' };
  await driver.axPress('s1:e1', caller);
  await driver.bindApp('Mail', { actor });
  driver.notePreviewTarget('example.mail', caller);
  await driver.key('a', { policy });
  assert.deepEqual(seen(), [
    ['', '', undefined],
    ['a', 'example.mail', undefined],
    ['a', 'example.notes', 4],
  ]);
  // Changing the caller's policy afterwards must not reach the remembered rules. `caller` holds a
  // clone, so the shared `policy` stays intact too.
  caller.policy.allowedAppIds.push('another');
  const { allowed_bundle_ids, url_policy } = CONFINED;
  assert.deepEqual(driver.previewTargets()[2]?.policyArgs, { allowed_bundle_ids, url_policy });
  // The five driver calls above report four changes. The listener throws at each, which is logged
  // and doesn't fail the call.
  assert.deepEqual([changes, errors.callCount()], [4, 4]);

  driver.forgetPreviewTargets('a');
  // Forgetting the same agent again removes nothing and reports no change, so the count rises only
  // from 4 to 5.
  driver.forgetPreviewTargets('a');
  assert.deepEqual([seen().length, changes], [1, 5]);
  // One target without an agent is left, so the last addition exceeds the limit by one and pushes
  // out that oldest entry.
  for (let i = 0; i < MAX_PREVIEW_TARGETS; i++) driver.notePreviewTarget(`app ${i}`, caller);
  assert.deepEqual([seen().length, seen().at(-1)?.[1]], [MAX_PREVIEW_TARGETS, 'app 0']);
});
