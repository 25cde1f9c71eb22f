/*
 * Runs the window catcher against a real window while the test plays the Hub page. `pointAtTab`
 * opens a tab with the pointer over it and replaces the outgoing calls: mouse events for the tab
 * land in `sent`, questions to the Hub page in `probes`, and `answer` replies to the newest
 * question. The tests then press, move, drag or switch tabs and compare the exact order of events.
 * They share one shell, started before the first test and stopped after the last.
 */
import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { type Point, screen } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import type { CatcherPointerDown } from './catcherPresses.ts';
import type { WcvCdpMouseParams } from './protocolInput.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
// `stop` is assigned only once the shell has started, so it must be looked up when the hook runs.
after(() => stop());

/** The tab's position in the window, and the pointer's in the tab. */
const ORIGIN = { x: 300, y: 50 };
const AT = { x: 10, y: 20, modifiers: 0 };
/**
 * The Hub page reports in window coordinates, the tab gets its own: 300 + 10 and 50 + 20 make 310,
 * 70 here, which arrives in the tab as 10, 20.
 */
const HOLE = { dipX: ORIGIN.x + AT.x, dipY: ORIGIN.y + AT.y, isHole: true };

/** Opens a window with the pointer over its shown tab. The test answers for the Hub page. */
async function pointAtTab(t: TestContext) {
  const opened = openTabWindow(t, { hasThreeLayers: true });
  const { controller, window, page, acquire } = opened;
  const open = async (tabKey: string) => {
    const entry = await acquire(tabKey);
    entry.reveal.settle();
    return entry;
  };
  const show = (tabKey: string) => {
    opened.show(tabKey);
    controller.reconcileWindow(window, 'tab-shown');
  };
  const entry = await open('a');
  show('a');
  const catcher = controller.stackOf(window).catcher!;

  /** Mouse events that tabs got, as "type x y". */
  const sent: string[] = [];
  /** Questions to the Hub page. */
  const probes: { requestId: number; dipX: number; dipY: number }[] = [];
  // The event is noted at once but stays under way for one more turn of the event loop. In that
  // time further moves can pile up, which the tests with many moves rely on.
  const dispatch = async ({ type, x, y }: WcvCdpMouseParams) => {
    sent.push(`${type} ${x} ${y}`);
    await setImmediate();
  };
  const { input } = controller.tabOf(entry);
  t.mock.method(input, 'mouse', dispatch);
  t.mock.method(input, 'cancelDrag', ({ x, y }: Point) => {
    sent.push(`dragCancel ${x} ${y}`);
  });
  // The real Hub page gets no messages at all, so it can't answer a question before the test does.
  // Running scripts in it still works.
  t.mock.method(page, 'send', (channel: string, probe: (typeof probes)[number]) => {
    if (channel === 'wcv:hub-probe-point') probes.push(probe);
  });
  const answer = (isHole: boolean) => {
    // Request ids start at 1, so 0 matches no question and the answer has no effect if nothing was
    // asked.
    const { requestId = 0 } = probes.at(-1) ?? {};
    catcher.handleProbeResponse({ requestId, isHole });
  };
  // This shows the catcher and sends the tab a first move. Taking that out of `sent` lets each
  // test begin with an empty list.
  catcher.handleHubCursor(HOLE);
  await setImmediate();
  assert.deepEqual(sent.splice(0), ['mouseMoved 10 20']);

  const press = (pressId: number, more: Partial<CatcherPointerDown> = {}) => {
    const down = { ...AT, pressId, button: 'left', rawButton: 0, clickCount: 1 } as const;
    return catcher.presses.down({ ...down, ...more });
  };
  const isShown = () => catcher.isShown;
  return { ...opened, catcher, open, show, sent, probes, answer, press, isShown };
}

test('a press waits 12 ms for the Hub page’s answer, after which the last one counts', async (t) => {
  const { sent, press, answer } = await pointAtTab(t);
  // Only `setTimeout` is mocked; `setImmediate` stays real, so awaiting it still lets pending
  // promises run between the ticks.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  void press(1);
  t.mock.timers.tick(11);
  await setImmediate();
  assert.deepEqual(sent, []);
  // At 12 ms the press settles with the last known answer, which is true since the pointer was
  // reported over a hole. The question is then forgotten, so the answer below finds nothing to
  // settle.
  t.mock.timers.tick(1);
  await setImmediate();
  assert.deepEqual(sent, ['mousePressed 10 20']);
  answer(false);
  await setImmediate();
  assert.deepEqual(sent, ['mousePressed 10 20'], 'too late');
});

test('hiding a tab cancels its drags, then releases its buttons, then moves the pointer out', async (t) => {
  const { registry, controller, window, catcher, press, answer, sent, isShown } =
    await pointAtTab(t);
  for (const pressId of [1, 2]) {
    const pressed = press(pressId);
    answer(true);
    await pressed;
  }
  const entry = registry.getEntry('a')!;
  const data = { items: [], dragOperationsMask: 1 };
  catcher.drags.intercept(controller.tabOf(entry), data);
  catcher.presses.wheel({ ...AT, deltaX: 0, deltaY: 9 });
  const presses = ['mousePressed 10 20', 'mousePressed 10 20'];
  assert.deepEqual(sent.splice(0), presses, 'no wheel while a button is held');
  registry.hide('a');
  controller.reconcileWindow(window, 'tab-hidden');
  // Two presses of the same button end in one release. It is sent at -1, -1, outside the tab,
  // unlike the release of a real click. All three events must have gone out already when
  // `reconcileWindow` returns, as nothing is awaited before the check.
  assert.deepEqual(sent, ['dragCancel 10 20', 'mouseReleased -1 -1', 'mouseMoved -1 -1']);
  assert.equal(isShown(), false);
});

test('a click counts though the pointer leaves the tab before the page has got it', async (t) => {
  const { catcher, press, answer, sent } = await pointAtTab(t);
  void press(1);
  answer(true);
  await until('the press', () => sent.length > 0);
  const release = { ...AT, pressId: 1, button: 'left', clickCount: 1, outOfBounds: false } as const;
  // Not awaited, so that the pointer leaves while the press may still be under way. The release
  // must keep its place at 10, 20; at -1, -1 the click would be lost.
  void catcher.presses.up(release);
  catcher.handleHubCursor({ ...HOLE, isHole: false });
  assert.deepEqual(sent, ['mousePressed 10 20', 'mouseReleased 10 20', 'mouseMoved -1 -1']);
});

test('a press in the Hub page that is aborted clicks on nothing there', async (t) => {
  const { registry, controller, window, page, press, answer } = await pointAtTab(t);
  await page.executeJavaScript(`new Promise((done) => {
    document.body.innerHTML = '<button style="position:fixed;inset:0">';
    window.felt = [];
    for (const type of ['mousedown', 'click']) {
      addEventListener(type, ({ target }) => felt.push(type + ' ' + target.localName));
    }
    requestAnimationFrame(done);
  })`);
  const pressed = press(1);
  answer(false);
  await pressed;
  registry.hide('a');
  controller.reconcileWindow(window, 'tab-hidden');
  const felt = () => page.executeJavaScript('felt.join()');
  await until('the click', async () => (await felt()).includes('click'));
  // A click goes to the nearest common ancestor of the elements pressed and released on. The
  // release misses the button that fills the page, so the click lands on the root element and the
  // button isn't triggered.
  assert.equal(await felt(), 'mousedown button,click html');
});

test('of many moves the tab gets the first and the last', async (t) => {
  const { catcher, sent, probes } = await pointAtTab(t);
  for (let x = 1; x <= 1000; x++) {
    const move = { ...AT, x, pressId: null, isDragging: false, button: 'none' } as const;
    catcher.presses.move(move);
  }
  for (let turn = 0; turn < 3; turn++) await setImmediate();
  // The first move goes out directly. While it is under way, each later one replaces the one
  // waiting, so 2 to 999 are dropped.
  assert.deepEqual(sent, ['mouseMoved 1 20', 'mouseMoved 1000 20']);
  // One question to the Hub page is open at a time. As it stays unanswered here, later positions
  // only overwrite the queued one.
  assert.equal(probes.length, 1);
});

test('a button is released at the right place though many moves are pending', async (t) => {
  const { catcher, press, answer, sent } = await pointAtTab(t);
  const pressed = press(1);
  answer(true);
  await pressed;
  const held = { ...AT, pressId: 1, button: 'left' } as const;
  for (let x = 1; x <= 1000; x++) catcher.presses.move({ ...held, x, isDragging: true });
  await catcher.presses.up({ ...held, x: 1000, clickCount: 1, outOfBounds: false });
  // The newest pending move goes out before the release, so the page sees the pointer arrive at
  // 1000 before the button goes up.
  assert.deepEqual(sent, ['mousePressed 10 20', 'mouseMoved 1000 20', 'mouseReleased 1000 20']);
});

test('a drag from outside is dropped at the right place though many moves are pending', async (t) => {
  const { registry, controller, catcher, answer } = await pointAtTab(t);
  const felt: string[] = [];
  const { input } = controller.tabOf(registry.getEntry('a')!);
  t.mock.method(input, 'drag', async ({ type, x }: { type: string; x: number }) => {
    felt.push(`${type} ${x}`);
  });
  const drag = { ...AT, types: ['text/plain'], hasFiles: false };
  for (let x = 1; x <= 1000; x++) void catcher.drags.handle({ ...drag, x, phase: 'over' });
  const dropped = catcher.drags.handle({ ...drag, x: 1000, phase: 'drop' });
  // The tab has felt nothing until this answer, so even the enter event carries the newest
  // position, 1000, instead of 1.
  answer(true);
  await dropped;
  assert.deepEqual(felt, ['dragEnter 1000', 'dragOver 1000', 'drop 1000']);
});

test('late answers of the Hub page about the pointer are ignored', async (t) => {
  const { catcher, probes, answer, isShown } = await pointAtTab(t);
  catcher.hover({ x: 50, y: 50, modifiers: 0 });
  const { requestId } = probes[0]!;
  // Leaving hides the catcher and voids the open question, whose id was kept above so that it can
  // be answered too late.
  catcher.handleHubCursor({ ...HOLE, isHole: false });
  assert.equal(isShown(), false);
  catcher.handleProbeResponse({ requestId, isHole: true });
  assert.equal(isShown(), false, 'hidden meanwhile');

  catcher.handleHubCursor(HOLE);
  catcher.hover({ x: 60, y: 60, modifiers: 0 });
  catcher.hover({ x: 70, y: 70, modifiers: 0 });
  answer(true);
  // The move to 70 came while the question about 60 was open. It was queued and asked only after
  // the answer true.
  assert.deepEqual(
    probes.slice(1).map(({ dipX }) => dipX - ORIGIN.x),
    [60, 70],
  );
  answer(false);
  assert.equal(isShown(), false);
});

test('a tab that appears below a resting pointer gets it once the Hub page has confirmed it', async (t) => {
  const { catcher, open, show, probes, answer, isShown } = await pointAtTab(t);
  const cursor = t.mock.getter(catcher.stack, 'pointer', () => ({ x: 0, y: 0 }));
  await open('b');
  show('b');
  // Switching tabs hides the catcher and would ask about a resting pointer, but 0, 0 lies outside
  // the tab's bounds, which begin at 300, 50.
  assert.deepEqual([isShown(), probes.length], [false, 0], 'the pointer is elsewhere by now');

  catcher.handleHubCursor(HOLE);
  cursor.mock.mockImplementation(() => ({ x: 400, y: 400 }));
  show('a');
  assert.equal(isShown(), false);
  // Now the pointer rests within the bounds at 400, 400, so the Hub page is asked. The catcher
  // stays hidden until the answer, since something of the Hub page may cover the tab there.
  assert.deepEqual(
    probes.map(({ dipX, dipY }) => [dipX, dipY]),
    [[400, 400]],
  );
  answer(true);
  assert.ok(isShown());
});

test('where the system does not tell the pointer’s position, the last known one counts', async (t) => {
  const { catcher, open, show, probes } = await pointAtTab(t);
  t.mock.method(screen, 'getCursorScreenPoint', () => ({ x: 0, y: 0 }));
  await open('b');
  show('b');
  // The question uses the position from the last report, 310, 70, and not the 0, 0 that the system
  // gives.
  assert.deepEqual(
    probes.map(({ dipX, dipY }) => [dipX, dipY]),
    [[HOLE.dipX, HOLE.dipY]],
  );
  assert.ok(catcher.isLive);
});
