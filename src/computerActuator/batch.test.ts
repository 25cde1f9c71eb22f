/*
 * Sends batches of actions through a simulated desktop surface and checks three things: the
 * result, the calls that reached the surface, and the activities told to the host. Tests call
 * `desktop()` for a surface whose `names` and `calls` log what it was asked to do; describing it
 * isn't logged. `run` gives just the result, while `request` followed by `answer` gives the blobs
 * too. Hooks such as `onCall` let a test fail a call or raise a stop while a batch is waiting in
 * it.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { DesktopSurface, SurfaceCall } from '../../standins/desktop/surface.ts';
import { action, cleanUpDesktops, desktop, seen } from '../../test/computer.ts';
import { ComputerDriverError } from './driver/contract.ts';

// Part of the checks, not just tidying: the last test has no assertion of its own and relies on
// this.
afterEach(cleanUpDesktops);

const click = action('CLICK', { xPoints: 10, yPoints: 20 });
const bind = action('BIND_APP', { app: 'Notes' });
const snapshot = action('AX_SNAPSHOT', { app: 'Notes' });
const press = action('AX_PRESS', { ref: 's1:e1' });
const picture = action('WINDOW_SCREENSHOT', { app: 'Notes' });
const notes = { allowedBundleIds: ['example.notes'] };

test('a batch does its actions in order and shows the result', async () => {
  const { surface, request, answer, activities } = await desktop();
  // The label's direction override and zero-width space must be gone from the actor, which leaves
  // `Planner`. The asked long edge of 5000 pixels is cut, so the picture comes out 2048 wide.
  request('a 1', {
    ...seen,
    actorLabel: '\u202ePlanner\u200b',
    captureAfter: true,
    maxScreenshotLongEdgePx: 5000,
    actions: [click, action('TYPE', { text: 'hello' })],
  });
  const { result, blobs } = await answer('a 1');
  assert.equal(result.ok, true);
  assert.equal(result.completedActions, 2);
  assert.deepEqual(surface.names, ['click', 'text', 'capture']);
  assert.deepEqual(surface.calls[0], {
    name: 'click',
    args: { x: 10, y: 20, modifiers: [] },
    actorId: 'a',
    allowedAppIds: seen.allowedBundleIds,
  });
  assert.equal(blobs[0]?.name, 'screenshot');
  assert.equal(result.screenshotWidthPx, 2048);
  assert.equal(result.geometry?.widthPoints, 1512);
  assert.equal(result.focusedAppName, 'Notes');
  // The closing capture adds no `screenshot` activity, because only SCREENSHOT actions are counted
  // for that.
  assert.deepEqual(
    activities.map(({ kind, mode, ok }) => `${kind} ${mode} ${ok}`),
    ['click foreground true', 'type foreground true', 'done foreground true'],
  );
  // The colour is a hash of the id alone, so the same agent keeps it across requests.
  assert.deepEqual(activities[0]?.actor, { id: 'a', label: 'Planner', colorIndex: 4 });
  assert.deepEqual(activities[0]?.point, { x: 10, y: 20 });
});

test('a request that does not fit the surface is refused before any input', async () => {
  const { surface, run, activities } = await desktop();
  // Fields, expected error, expected calls. Without `seen` the click fails the geometry check,
  // which forces a fresh capture for the model. The press is background work, so the wrong display
  // doesn't matter and it gets as far as the surface. The 2001 emoji are 4002 UTF-16 units but
  // count as 2001 characters.
  const cases = [
    [{ actions: [click] }, /^GEOMETRY_CHANGED: /, ['capture']],
    [{ ...seen, expectedDisplayId: 2, actions: [press] }, undefined, ['axPress']],
    [{ ...seen, actions: Array(21).fill(click) }, /^ACTION_FAILED: batch has 21 .*max 20/, []],
    [{ ...seen, actions: [action('TYPE', { text: '💥'.repeat(2001) })] }, /text has 2001/, []],
    [{ ...seen, actions: [{ type: 99 }] }, /unsupported action type 99/, []],
  ] as const;
  for (const [index, [fields, error, expected]] of cases.entries()) {
    surface.calls.length = 0;
    const result = await run(`a ${index}`, { ...fields, actions: [...fields.actions] });
    if (error) assert.match(result.error, error);
    else assert.equal(result.errorCode, 'STALE_REF');
    assert.deepEqual(surface.names, expected);
    assert.equal(result.screenshotWidthPx > 0, expected[0] === 'capture');
  }
  assert.ok(activities.every(({ ok }) => !ok));
});

test('a surface that confines too little gets no input, and the server hears of it', async () => {
  const { ls, surface, run } = await desktop();
  surface.description.appConfinementVersion = 2;
  const { error } = await run('a 1', { actions: [bind], captureAfter: true, foreground: true });
  assert.match(error, /^CONFINEMENT_OUTDATED: .* v2, but this request requires v3; update/);
  // Even the requested capture is left out: too low a level blinds the batch for reading as well
  // as for input.
  assert.deepEqual(surface.names, []);
  await ls.next('update');
  // A fractional level isn't rounded down to 2 but counts as 0, so even a plain click is refused.
  surface.description.appConfinementVersion = 2.5;
  assert.match((await run('a 2', { ...seen, actions: [click] })).error, /v0, but .* requires v2;/);
  assert.deepEqual(surface.names, []);
});

test('the final screenshot shows what the last action was on', async () => {
  const { surface, request, answer } = await desktop();
  // Actions, `captureAfter`, expected blobs. A WAIT in a foreground batch asks for a capture by
  // itself. A click after a window picture drops that picture, as the window may have changed; the
  // display is then shown only if `captureAfter` is set. A picture taken last stays and takes the
  // place of the display capture. The last batch is background work, which never captures the
  // display.
  const cases = [
    [[click], false, []],
    [[click, action('WAIT')], false, ['screenshot']],
    [[action('SCREENSHOT')], false, ['screenshot']],
    [[picture, click], false, []],
    [[picture, click], true, ['screenshot']],
    [[click, picture], true, ['window_screenshot']],
    [[picture, action('WAIT')], true, ['window_screenshot']],
    [[bind, action('WAIT')], true, []],
  ] as const;
  for (const [index, [actions, captureAfter, expected]] of cases.entries()) {
    request(`a ${index}`, { ...seen, actions: [...actions], captureAfter });
    const { result, blobs } = await answer(`a ${index}`);
    assert.equal(result.error, '');
    assert.deepEqual(
      blobs.map(({ name }) => name),
      expected,
      `case ${index}`,
    );
    assert.equal(result.screenshotWidthPx, blobs[0]?.widthPx ?? 0);
    assert.equal(
      result.windowGeometry?.windowId,
      expected[0]?.startsWith('window') ? 5 : undefined,
    );
    // Only foreground batches name the focused app. Where no display capture brings it, as for the
    // lone click, the surface is asked separately.
    assert.equal(result.focusedPid, actions.includes(click) || index === 2 ? 7 : 0);
  }
  assert.ok(!surface.armed);
});

test('a failed element action is followed by the tree of its own app, or by none', async () => {
  const { surface, run } = await desktop();
  const stale = action('AX_PRESS', { ref: 'a3.s9:e1' });
  const other = action('BIND_APP', { app: 'Browser' });
  // In the second case Browser was bound last, yet the tree must be that of Notes, which the
  // pressed element belongs to. In the third, nothing tells whose element the stale ref was, so
  // the bound app must not be guessed.
  const cases = [
    [notes, [stale], 'example.notes'],
    [seen, [snapshot, other, press], 'example.notes'],
    [seen, [bind, stale], undefined],
  ] as const;
  for (const [index, [fields, actions, app]] of cases.entries()) {
    surface.onCall = ({ name }) => {
      if (name === 'axPress') throw new ComputerDriverError('STALE_REF', 'STALE_REF: gone');
    };
    // Snapshot refs are numbered in the order of the reads. The first case reads one tree after
    // its failure, so the second case's own snapshot is number 2 and its press needs `s2:e1`.
    const epoch = surface.names.filter((name) => name === 'axSnapshot').length + 1;
    const fresh = actions.map((each) =>
      each === press ? { ...press, ref: `s${epoch}:e1` } : each,
    );
    const result = await run(`a ${index}`, { ...fields, actions: fresh, axSnapshotAfter: true });
    assert.equal(result.errorCode, 'STALE_REF');
    const { name, args } = surface.calls.at(-1) as SurfaceCall;
    assert.equal(name === 'axSnapshot' ? args.appId : undefined, app, `case ${index}`);
    assert.equal(result.axSnapshotText !== '', app !== undefined);
  }
});

test('a window that the actions have closed is noted in place of its tree, and is no failure', async () => {
  const { surface, run } = await desktop();
  surface.onCall = ({ name }) => {
    const text = 'ACTION_FAILED: no window\n of Notes';
    if (name === 'axSnapshot') throw new ComputerDriverError('ACTION_FAILED', text);
  };
  const result = await run('a 1', { actions: [bind], axSnapshotAfter: true });
  assert.equal(result.ok, true);
  // The code prefix is stripped and the line break becomes a space, hence the two spaces before
  // `of`.
  const note = '(no accessibility snapshot after the actions: no window  of Notes)';
  assert.equal(result.axSnapshotText, note);
});

test('input stays out of the apps that another agent holds', async () => {
  const { surface, run } = await desktop();
  const fields = { ...seen, lockedBundleIds: ['Example.Browser'] };
  const refused = await run('a 1', { ...fields, actions: [click] });
  assert.match(refused.error, /^TARGET_CHANGED: .* call focus_app/);
  // The click is confined to the locked list, in lower case, instead of the full allowed list that
  // the first test sees.
  assert.deepEqual(surface.calls[0]?.allowedAppIds, ['example.browser']);

  const focus = action('FOCUS_APP', { app: 'Notes' });
  assert.equal((await run('a 2', { ...fields, actions: [focus, click] })).error, '');
  // This refusal has nothing to do with another agent's lock, so the surface's own code must come
  // through rather than TARGET_CHANGED.
  surface.frontApp = 'example.mail';
  const foreign = await run('a 3', { ...fields, actions: [click] });
  assert.equal(foreign.errorCode, 'APP_NOT_ALLOWED');
});

test('a Stop at any wait wins, and hides what was read of the desktop', async () => {
  const at = (name: string) => (surface: DesktopSurface, stop: () => void) => {
    surface.onCall = (call) => (call.name === name ? stop() : undefined);
  };
  const cases: Record<string, (surface: DesktopSurface, stop: () => void) => void> = {
    describe(surface, stop) {
      surface.onDescribe = stop;
    },
    lift(surface, stop) {
      surface.onClearAbort = stop;
    },
    click: at('click'),
    tree: at('axSnapshot'),
    capture: at('capture'),
  };
  for (const [when, hold] of Object.entries(cases)) {
    const { surface, registration, request, answer } = await desktop();
    hold(surface, () => {
      // The hooks are cleared first so that the stop is raised once. It isn't awaited, so the
      // batch finds the fence when its pending call returns.
      surface.onDescribe = surface.onClearAbort = undefined;
      void registration.stop();
    });
    const actions = [bind, click];
    request('a 1', { ...seen, actions, captureAfter: true, axSnapshotAfter: true });
    const { result, blobs } = await answer('a 1');
    assert.equal(result.errorCode, 'USER_STOP', when);
    assert.deepEqual([blobs, result.axSnapshotText, result.focusedAppName], [[], '', '']);
  }
});

test('nothing is read once a fence is up, also if that was a moment ago', async () => {
  const { surface, registration, run } = await desktop();
  // Delays the stop by 0 to 19 microtask turns after the click, so that the fence goes up at
  // different steps between the click and the capture.
  for (let moment = 0; moment < 20; moment++) {
    surface.onCall = async ({ name }) => {
      if (name !== 'click') return;
      surface.onCall = undefined;
      void (async () => {
        for (let i = 0; i < moment; i++) await undefined;
        await registration.stop();
      })();
    };
    // The surface notes calls behind its fence, and the clean-up fails on them.
    await run(`a ${moment}`, { ...seen, actions: [click], captureAfter: true });
    // Lifts the fence, or the next round's click would be refused and test nothing.
    await registration.resume();
  }
});
