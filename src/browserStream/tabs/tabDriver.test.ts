/*
 * Checks that each tab's queue in BrowserViewerTabDriver keeps order, drops what may no longer run
 * and merges what waits. The tests run against a started shell with a tab window, and mock single
 * methods of its controller. Most of them hold the first pasted text open, send more input behind
 * it, then release it and compare what reached the controller with what was asked.
 */
import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import type { CaptureInputEvent } from '../wire/channelMessages.ts';
import { BrowserViewerTabDriver } from './tabDriver.ts';
import { BrowserViewerTabSnapshotController } from './tabSnapshot.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

const tabKey = 'builtin-browser:root:a';
const always = () => true;
/** Returns true only the first time. */
const once = () => {
  // handleViewerMessage asks on arrival and again at the message's turn, so a viewer with this
  // check gets into the queue and is then turned down.
  let asked = 0;
  return () => ++asked === 1;
};

/** Opens a tab whose page doesn't take the first text until `release` is called. */
async function openSlowTab(t: TestContext) {
  const { registry, controller, acquire } = openTabWindow(t);
  await acquire(tabKey);
  registry.setPinned(tabKey, true);
  const typed: string[] = [];
  // One promise serves all calls of insertText: after the release, later texts pass without a
  // wait.
  const taken = Promise.withResolvers<void>();
  t.mock.method(controller, 'insertText', async (_key: string, text: string) => {
    // Noted before the wait, so `typed` lists texts whose insertion has begun, not ended.
    typed.push(text);
    await taken.promise;
  });
  const services = { registry, controller };
  const driver = new BrowserViewerTabDriver(
    services,
    new BrowserViewerTabSnapshotController(services),
  );
  const input = (event: CaptureInputEvent, mayControl = always) =>
    driver.handleViewerMessage(tabKey, { type: 'input_event', event }, mayControl);
  const say = (text: string, mayControl = always) => input({ kind: 'paste', text }, mayControl);
  return { registry, controller, driver, typed, input, say, release: taken.resolve };
}

test('actions on a tab run in order, and only if their viewer still has control', async (t) => {
  const { registry, driver, typed, say, release } = await openSlowTab(t);
  let isInControl = true;
  const mayControl = () => isInControl;
  const first = say('first');
  const said = [say('revoked', mayControl), say('second')];
  const asked = driver.controlTab(tabKey, { type: 'paste', text: 'third' }, always);
  const refused = driver.controlTab(tabKey, { type: 'reload' }, mayControl);
  // Lets pending promise callbacks run: the first task starts and hangs, and the others stay
  // behind it.
  await new Promise(setImmediate);
  assert.deepEqual(typed, ['first']);
  // Control is lost only now, after 'revoked' and the reload were accepted into the queue, so it
  // is the check at their turn that stops them. The message vanishes silently, while controlTab
  // rejects.
  isInControl = false;
  release();
  await assert.rejects(refused, /^Error: Active control lease required$/);
  await Promise.all([first, ...said, asked]);
  assert.deepEqual(typed, ['first', 'second', 'third']);

  // During an agent's step even a viewer with control is refused: the message is dropped without
  // an error, and controlTab says why.
  registry.setAgentStepActive(tabKey, true);
  await say('amid a step');
  const why = /^Error: Tab is under active agent control; stop the agent first$/;
  await assert.rejects(driver.controlTab(tabKey, { type: 'reload' }, always), why);
  assert.equal(typed.length, 3);
});

test('at most 64 messages wait for a tab', async (t) => {
  const { typed, say, release } = await openSlowTab(t);
  const first = say('0');
  // '0' must have begun before the rest is sent, or it would take one of the 64 waiting places
  // itself.
  await new Promise(setImmediate);
  // Of these 70, '1' to '64' find a place and '65' to '70' are dropped. With '0' that makes 65
  // texts.
  const said = Array.from({ length: 70 }, (_, index) => say(String(index + 1)));
  release();
  await Promise.all([first, ...said]);
  assert.deepEqual(
    typed,
    Array.from({ length: 65 }, (_, index) => String(index)),
  );
});

test('moves that wait for a slow page are merged, and clicks among them kept', async (t) => {
  const { controller, say, input, release } = await openSlowTab(t);
  const dispatch = t.mock.method(controller, 'dispatchMouseEvent', async () => {});
  const first = say('first');
  await new Promise(setImmediate);
  const moveTo = (x: number, mayControl = always) =>
    input({ kind: 'pointermove', x, y: 0 }, mayControl);
  const turn = (deltaY: number) => input({ kind: 'wheel', x: 0, y: 0, deltaX: 1, deltaY });
  // Each move is merged into the one that waits, so 200 moves take a single place and only x = 199
  // is dispatched.
  const said = Array.from({ length: 200 }, (_, x) => moveTo(x));
  said.push(input({ kind: 'pointerdown', x: 199, y: 0 }));
  // The viewer of this move has lost control by its turn.
  said.push(moveTo(5, once()), moveTo(6));
  // The first two turns add up to deltaX 1 + 1 = 2 and deltaY 10 - 30 = -20. The text between
  // keeps the last turn separate.
  said.push(turn(10), turn(-30), say('last'), turn(1));
  release();
  await Promise.all([first, ...said]);
  const felt = dispatch.mock.calls.map(({ arguments: [, { type, x, deltaX, deltaY } = {}] }) =>
    type === 'mouseWheel' ? [type, deltaX, deltaY] : [type, x],
  );
  assert.deepEqual(felt, [
    ['mouseMoved', 199],
    ['mousePressed', 199],
    ['mouseMoved', 6],
    ['mouseWheel', 2, -20],
    ['mouseWheel', 1, 1],
  ]);
});

test('a button that is released while the page hangs does not stay down', async (t) => {
  const { registry, say, input, release } = await openSlowTab(t);
  const { guest } = registry.getEntry(tabKey)!;
  await guest.executeJavaScript(`void addEventListener('mouseup', () => { isUp = true; })`);
  await input({ kind: 'pointerdown', x: 5, y: 5 });
  const slow = say('slow');
  const letGo = input({ kind: 'pointerup', x: 5, y: 5 });
  // By this clock both inputs have waited at least 5000 ms, more than the 4500 ms allowed, so
  // neither is dispatched. For the button the driver calls releaseInput instead, which must still
  // give the page its mouseup.
  const late = performance.now() + 5000;
  const clock = t.mock.method(performance, 'now', () => late);
  release();
  await Promise.all([slow, letGo]);
  clock.mock.restore();
  await until('the release', () => guest.executeJavaScript('window.isUp'));
});

test('a tab takes input as soon as it has its new document, however long that loads', async (t) => {
  const { registry, controller, driver } = await openSlowTab(t);
  // This never settles, so only the arrival of the new document can complete the action.
  t.mock.method(controller, 'navigate', () => new Promise(() => {}));
  // Mocked timers don't fire unless ticked, so no timeout set this way can end the wait first.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const url = 'http://a.test/';
  const navigated = driver.controlTab(tabKey, { type: 'navigate', url }, always);
  // The action must have started, and be listening for the new document, before the event is
  // emitted.
  await new Promise(setImmediate);
  registry.getEntry(tabKey)?.guest.emit('did-navigate', {}, url, 200, 'OK');
  assert.equal((await navigated).url, url);
});
