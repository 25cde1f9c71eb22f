/*
 * Checks what pinch gestures do to a page and which protocol commands they become. The first test
 * zooms a real page and reads its scale back. The others mock the session's `send` and hold back
 * its answer, which keeps a gesture under way while more pinches arrive.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

const at = (x: number, scaleFactor: number) => ({ x, y: 10, scaleFactor });

test('a hidden page can be zoomed by pinches, and back', async (t) => {
  const { controller, acquire } = openTabWindow(t, { pinchTimeoutMs: 60_000 });
  const entry = await acquire('a');
  const { guest } = entry;
  const scaleAfter = async (factor: number) => {
    await controller.tabOf(entry).document.pinches.pinch(at(100, factor));
    return Math.round(await guest.executeJavaScript('visualViewport.scale * 100'));
  };
  // The factors multiply: 2, then 2 * 1.5 = 3. The 0.1 is raised to 0.25, and since 3 * 0.25 is
  // below 1, the page ends at its smallest scale, 1.
  assert.deepEqual(
    [await scaleAfter(2), await scaleAfter(1.5), await scaleAfter(0.1)],
    [200, 300, 100],
  );
});

test('pinches that come during another are merged into one, and dropped if that one times out', async (t) => {
  const { controller, acquire } = openTabWindow(t);
  const { session, document } = controller.tabOf(await acquire('a'));
  let answer = Promise.withResolvers<void>();
  const sent = t.mock.method(session, 'send', () => answer.promise);
  const gestures = () =>
    sent.mock.calls.flatMap(({ arguments: [method, params] }) =>
      method === 'Input.synthesizePinchGesture' ? [params] : [],
    );
  const pinch = (x: number, factor: number) => document.pinches.pinch(at(x, factor));

  for (const nothing of [1, 0, -2, Number.NaN]) await pinch(5, nothing);
  // The first runs at once, with 10 cut to 4. The others merge at the newest point: 2 * 1.5 * 2 =
  // 6, cut to 4 at x = 40.
  const done = [pinch(10, 10), pinch(20, 2), pinch(30, 1.5), pinch(40, 2)];
  answer.resolve();
  await Promise.all(done);
  const speed = { relativeSpeed: 5000 };
  assert.deepEqual(gestures(), [
    { ...at(10, 4), ...speed },
    { ...at(40, 4), ...speed },
  ]);

  sent.mock.resetCalls();
  answer = Promise.withResolvers();
  // The gestures above left the document marked as zoomed, so the one command counted here is the
  // query for the viewport. It gets no answer, and the timeout drops the waiting pinch.
  await Promise.all([pinch(10, 2), pinch(20, 2)]);
  assert.equal(sent.mock.callCount(), 1);
});

test('a pinch under way does not hold up those on the next document', async (t) => {
  const { controller, acquire } = openTabWindow(t, { pinchTimeoutMs: 60_000 });
  const tab = controller.tabOf(await acquire('a'));
  const answer = Promise.withResolvers<void>();
  const sent = t.mock.method(tab.session, 'send', () => answer.promise);
  // Reads `tab.document` anew, so the second call reaches the pinches of the next document.
  const pinch = () => void tab.document.pinches.pinch(at(10, 2));
  pinch();
  await tab.entry.guest.loadURL('data:text/html,next');
  pinch();
  await until('the second pinch', () => sent.mock.callCount() === 2);
  // Else the pinch's timeout would keep the test's process alive.
  answer.resolve();
});
