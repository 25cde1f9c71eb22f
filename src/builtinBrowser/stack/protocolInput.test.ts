/*
 * Checks how input and session state reach a page over the debugger protocol. Some tests replace
 * the debugger's `sendCommand` and compare the recorded commands; others let a real page react,
 * hang or crash. The later ones change who controls or sees the tab, attach the session again and
 * then read its focus emulation and drag interception.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, type TestContext, test } from 'node:test';
import type { WebContents } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

/** Records the commands whose method begins with `domain`. The method `failing` is rejected. */
function commandsTo(t: TestContext, guest: WebContents, domain: string, failing = 'none') {
  const sent: [string, Record<string, unknown>][] = [];
  // Nothing reaches the page while this mock is in place. Commands of other domains are answered
  // too, but not recorded.
  t.mock.method(guest.debugger, 'sendCommand', async (method: string, params = {}) => {
    // Thrown before the recording, so a failing command does not appear in the list.
    if (method === failing) throw new Error('No');
    if (method.startsWith(domain)) sent.push([method, params]);
    return {};
  });
  return sent;
}

test('mouse events are clamped to the page, except moves that may leave it', async (t) => {
  const { controller, acquire, show } = openTabWindow(t);
  const entry = await acquire('a');
  show('a');
  const sent = commandsTo(t, entry.guest, 'Input.dispatchMouseEvent');
  const pointOf = async (
    type: 'mousePressed' | 'mouseMoved',
    x: unknown,
    y: unknown,
    free = false,
  ) => {
    // The casts let through values that break the types, such as a string or NaN.
    const params = { type, x: x as number, y: y as number };
    await controller.tabOf(entry).input.mouse(params, { allowOutOfBounds: free });
    return [sent.at(-1)?.[1].x, sent.at(-1)?.[1].y];
  };
  // Coordinates stop at 0 and at one less than the page's length. With the 400 by 300 viewport set
  // below, the point 500, 500 becomes 399, 299.
  assert.deepEqual(await pointOf('mouseMoved', -5, 3000), [0, 499]);
  // A free move keeps its place outside the page but loses its fraction: -5.4 becomes -5.
  assert.deepEqual(await pointOf('mouseMoved', -5.4, 3000, true), [-5, 3000]);
  // The permission to leave the page has no effect on a press.
  assert.deepEqual(await pointOf('mousePressed', -5, 3000, true), [0, 499]);
  // A numeric string is not converted: '7' counts as 0, just like NaN.
  assert.deepEqual(await pointOf('mousePressed', '7', Number.NaN), [0, 0]);
  await controller.setViewportSize('a', { width: 400, height: 300 });
  assert.deepEqual(await pointOf('mousePressed', 500, 500), [399, 299]);
});

test('a page still gets clicks after mouse events with huge numbers', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const entry = await acquire('a', { initialUrl: 'data:text/html,<title>Page</title>' });
  await entry.guest.executeJavaScript('void (onclick = () => (document.title = "clicked"))');
  const { input } = controller.tabOf(entry);
  const free = { allowOutOfBounds: true };
  const far = [1e300, -1e300, Number.MAX_VALUE];
  // Free moves are not clamped to the page, so the huge values have to be dealt with in another
  // way.
  for (const x of far) await input.mouse({ type: 'mouseMoved', x, y: 1 }, free);
  for (const deltaY of far) await input.mouse({ type: 'mouseWheel', x: 1, y: 1, deltaY });
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await input.mouse({ type, x: 9, y: 9, button: 'left', clickCount: 1 });
  }
  // The title changes in the page's own click handler, so the page must still be running and
  // taking input after the huge values.
  assert.equal(await entry.guest.executeJavaScript('document.title'), 'clicked');
});

test('a page gets the smallest turn of the wheel', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const entry = await acquire('a', { initialUrl: 'data:text/html,Page' });
  // Scripts wait for the end of the load, the wheel doesn't.
  await entry.guest.executeJavaScript(
    'void (felt = new Promise((done) => (onwheel = ({ deltaY }) => done(deltaY))))',
  );
  // Unlike the coordinates of a move, the turn of the wheel must keep its fraction. Rounded, 0.25
  // would become 0 and the page would not scroll.
  await controller.tabOf(entry).input.mouse({ type: 'mouseWheel', x: 1, y: 1, deltaY: 0.25 });
  assert.equal(await entry.guest.executeJavaScript('felt'), 0.25);
});

test('commands to a page that hangs time out', async (t) => {
  const { controller, acquire } = openTabWindow(t, { commandTimeoutMs: 100 });
  const { guest } = await acquire('a', { initialUrl: 'data:text/html,<title>Page</title>' });
  // Scripts wait for the end of the load. Until then the page would still answer.
  await until('the end of the load', () => !guest.isLoading());
  // The endless loop blocks the page's main thread, so this promise is not awaited. The `catch`
  // covers its rejection when the page goes away.
  guest.executeJavaScript('for (;;);').catch(() => {});
  const unanswered = { message: 'The page does not answer' };
  const press = { type: 'mousePressed', x: 5, y: 5 } as const;
  await assert.rejects(controller.dispatchMouseEvent('a', press), unanswered);
  await assert.rejects(controller.insertText('a', 'text'), unanswered);
  await assert.rejects(controller.setViewportSize('a', { width: 9, height: 9 }), unanswered);
  // A capture reports the hanging page by null, whereas the commands above reject.
  assert.equal(await controller.capturePage('a'), null);
});

test('a page gets its input though its protocol domain can not be enabled', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const entry = await acquire('a');
  // Rejecting `Page.enable` makes attaching fail, while commands for input still get through.
  const sent = commandsTo(t, entry.guest, 'Input.', 'Page.enable');
  const key = { type: 'keyUp', key: 'a', modifiers: 8 } as const;
  await controller.dispatchKeyEvent('a', { ...key, nativeVirtualKeyCode: 65 });
  // The key event arrives without `nativeVirtualKeyCode`; its other fields are unchanged.
  assert.deepEqual(sent, [['Input.dispatchKeyEvent', key]]);
  assert.equal(controller.tabOf(entry).session.isAttached, false);
});

test('a page believes that it has the focus during an agent’s step only', async (t) => {
  const { controller, acquire, show } = openTabWindow(t);
  const entry = await acquire('a');
  const sent = commandsTo(t, entry.guest, 'Emulation.setFocus');
  // Empties the record as it reads it, so each check sees just the commands sent since the last
  // one.
  const states = () => sent.splice(0).map(([, { enabled }]) => enabled);
  show('a');
  await controller.tabOf(entry).session.attach();
  // Without an agent the emulation was never on, so there is nothing to switch off and no command
  // is sent.
  assert.deepEqual(states(), []);
  controller.setAgentControlling('a', true);
  await controller.tabOf(entry).session.attach();
  assert.deepEqual(states(), [true]);
  controller.setAgentControlling('a', false);
  await controller.tabOf(entry).session.attach();
  // Once it has been on, the end of control must send an explicit `false`.
  assert.deepEqual(states(), [false]);
});

test('in a three-layer window a page has emulated focus and intercepted drags when it needs them', async (t) => {
  const { registry, controller, window, acquire, show } = openTabWindow(t, {
    hasThreeLayers: true,
  });
  const entry = await acquire('a');
  await entry.guest.loadURL('data:text/html,text');
  // The load's end, after which the tab can be shown, may come later than the page's `load` event.
  await until('a tab that can be shown', () => entry.reveal.isReady);
  const attach = () => {
    const { session } = controller.tabOf(entry);
    // A busy page may take too long for the first attempt.
    return until('the session', async () => {
      // Attaching can end without an error and still leave the session detached, so the result is
      // read from `isAttached` and the attempt repeated.
      await session.attach();
      return session.isAttached;
    });
  };
  const hide = () => {
    // The registry changes first, since the controller then brings the window in line with it.
    registry.hide('a');
    controller.reconcileWindow(window, 'tab-hidden');
  };
  const driveCrashed = async () => {
    // The listener is added before the crash, so the event can't be missed.
    const gone = once(entry.guest, 'render-process-gone');
    entry.guest.forcefullyCrashRenderer();
    await gone;
    // Control begins while the page is dead. The document loaded next must still get the state of
    // a driven tab.
    controller.setAgentControlling('a', true);
    await entry.guest.loadURL('data:text/html,text');
  };
  // The rows build on one another, so their order matters: each act starts from the state that the
  // previous one left. Focus is not emulated in the rows "shown" and "hidden", and drags are not
  // intercepted in the two driven ones.
  const cases: [when: string, act: () => unknown, hasFocus: boolean, holdsDrags: boolean][] = [
    ['never shown', () => {}, true, true],
    ['shown', () => show('a'), false, true],
    ['given the keyboard', () => controller.elevate('a'), true, true],
    ['driven', () => controller.setAgentControlling('a', true), true, false],
    ['free again', () => controller.setAgentControlling('a', false), true, true],
    ['hidden', hide, false, true],
    ['watched from afar', () => registry.setRemoteStreamActive('a', true), true, true],
    ['driven since a crash', driveCrashed, true, false],
  ];
  for (const [when, act, ...expected] of cases) {
    await act();
    // The states are compared after a fresh attach, which gives the session the chance to follow
    // the change.
    await attach();
    const { focusEmulation, dragInterception } = controller.tabOf(entry).session;
    assert.deepEqual([focusEmulation.state, dragInterception.state], expected, when);
  }
});
