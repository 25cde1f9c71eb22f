/*
 * Runs the bridge in a real page and feeds it input through the DevTools protocol, so that the
 * browser's own capture and drag events take part. One page, prepared in `before`, serves all the
 * tests. `sent()` empties the page's record at each call, so an assertion covers just the steps
 * since the previous call. Press ids and click series carry on from step to step, which makes the
 * order of the steps matter.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Protocol } from 'devtools-protocol';
import { type WebContents, WebContentsView } from 'electron';
import { buildSync } from 'esbuild';
import { WebContents as ShellContents } from '../../shell/testing/index.ts';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';

/** The script under test, with a record of the messages it sends and a clock that stands still. */
const SCRIPT = `
  import { computePinchScaleFactor, installCatcherInputBridge } from './catcherInput.page.ts';
  Object.assign(window, { sent: [], computePinchScaleFactor });
  window.orders = {};
  const messages = {
    send: (channel, message) => sent.push([channel.replace('wcv:catcher-', ''), message]),
    on: (channel, listener) => (orders[channel.replace('wcv:catcher-', '')] = listener),
    removeListener: () => {},
  };
  installCatcherInputBridge(window, messages, () => 0, ({ name }) => name && '/there/' + name);`;

let stop: () => Promise<void>;
let page: WebContents;
before(async () => {
  ({ stop } = await startShell());
  const view = new WebContentsView();
  view.setBounds({ x: 0, y: 0, width: 200, height: 100 });
  page = view.webContents;
  await page.loadURL(
    'data:text/html,<body style="margin:0;height:100vh"><p style="margin:0;width:50px">text</p>',
  );
  // The engine may give the page its view's size only after the load.
  await until("the view's size", () => page.executeJavaScript('innerWidth === 200'));
  // The page can't resolve the TypeScript imports by itself, so the script is bundled in memory
  // into one piece.
  const stdin = { contents: SCRIPT, resolveDir: import.meta.dirname };
  const [bundle] = buildSync({ stdin, bundle: true, write: false, format: 'iife' }).outputFiles;
  await page.executeJavaScript(`${bundle?.text};0`);
});
after(async () => {
  page.close();
  await stop();
});

type Message = Record<string, unknown>;

/** The messages since the last call, each as "type phase pressId x count outside". */
async function sent(): Promise<string[]> {
  const messages = (await page.executeJavaScript('sent.splice(0)')) as [string, Message?][];
  // Only undefined, null and false are left out, so an x of 0 would still show. A move without a
  // press has a null id and reads "pointer-move 40".
  return messages.map(([type, { pressId, phase, x, clickCount, outOfBounds } = {}]) =>
    [type, phase, pressId, x, clickCount && `count ${clickCount}`, outOfBounds && 'outside']
      .filter((word) => word !== undefined && word !== null && word !== false)
      .join(' '),
  );
}

const protocol = () => ShellContents.pageOf(page as unknown as ShellContents);
type Mouse = Partial<Protocol.Input.DispatchMouseEventRequest>;
/**
 * The protocol's own `clickCount` stays 1 in these tests, so a count of 2 in a message comes from
 * the bridge's tracker.
 */
const mouse = (type: 'Pressed' | 'Moved' | 'Released', x: number, more: Mouse = {}) =>
  protocol().send('Input.dispatchMouseEvent', {
    type: `mouse${type}`,
    x,
    y: 10,
    button: 'left',
    clickCount: 1,
    ...more,
  });
const hover = (x: number) => mouse('Moved', x, { button: 'none' });

test('the catcher reports one release for each press, also when the page missed the event', async () => {
  await mouse('Pressed', 10);
  await mouse('Released', 10);
  assert.deepEqual(await sent(), ['pointer-down 1 10 count 1', 'pointer-up 1 10 count 1']);

  // The clock stands still and 12 is near 10, so this is the second click of a series. Its release
  // never comes: the press at 30 first ends press 2 at x = 30, then starts a new series, being too
  // far from 12.
  await mouse('Pressed', 12);
  await mouse('Pressed', 30);
  assert.deepEqual(
    await sent(),
    ['pointer-down 2 12 count 2', 'pointer-up 2 30 count 2', 'pointer-down 3 30 count 1'],
    'its end comes with the next press',
  );
  // Neither the loss of focus nor a second button ends press 3. The right button's press and
  // release reach the page as moves, because the left one is still down.
  await page.executeJavaScript('dispatchEvent(new FocusEvent("blur"))');
  await mouse('Pressed', 30, { button: 'right', buttons: 3 });
  await mouse('Released', 30, { button: 'right', buttons: 1 });
  assert.deepEqual(await sent(), ['pointer-move 3 30', 'pointer-move 3 30'], 'still held');
  // A move with no button held shows that the release was missed. Only the start of the message is
  // compared, since a release noticed through a lost capture would also say "outside".
  await hover(40);
  const [end, ...next] = await sent();
  assert.match(end ?? '', /^pointer-up 3 40/);
  assert.deepEqual(next, ['pointer-move 40'], 'no button is held any more');

  // Back uses up id 4 and sends no release.
  await mouse('Pressed', 10, { button: 'back' });
  await mouse('Released', 10, { button: 'back' });
  await mouse('Pressed', 10);
  // The page is 200 wide, so 300 is outside. The capture still brings the move and the release.
  await mouse('Moved', 300);
  await mouse('Released', 300);
  assert.deepEqual(await sent(), [
    'pointer-down 4 10 count 1',
    ...['pointer-down 5 10 count 1', 'pointer-move 5 300', 'pointer-up 5 300 count 1 outside'],
  ]);
  await hover(10);
  await hover(-99);
  assert.deepEqual(await sent(), ['pointer-move 10', 'pointer-leave']);

  await mouse('Pressed', 10);
  // Press 6 is forgotten: the move after it has no id, and the release isn't reported.
  await page.executeJavaScript('orders["reset-drag"]()');
  await mouse('Moved', 11);
  await mouse('Released', 11);
  assert.deepEqual(await sent(), ['pointer-down 6 10 count 1', 'pointer-move 11']);
});

test('the catcher reports a drag when it changes, and its data once it is dropped', async () => {
  const items = [{ mimeType: 'text/plain', data: 'word' }];
  const data = { items, files: ['/tmp/name'], dragOperationsMask: 1 };
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop', x: number) =>
    protocol().send('Input.dispatchDragEvent', { type, x, y: 10, data });
  await drag('dragEnter', 100);
  // The paragraph is 50 wide, so x = 100 is beside the text and x = 10 over it. Crossing to the
  // other element brings a new "enter", while the "leave" of the old one is held back. The second
  // "over" at each place equals the first and is skipped.
  for (const x of [100, 100, 10, 10]) await drag('dragOver', x);
  assert.deepEqual(await sent(), [
    'drag enter 100',
    'drag over 100',
    'drag enter 10',
    'drag over 10',
  ]);
  await drag('dragOver', -99);
  assert.deepEqual(await sent(), ['drag leave -99']);
  await drag('dragEnter', 10);
  await drag('drop', 10);
  // The path starts with "/there/" and not "/tmp/", which shows that it came from the `pathOf`
  // given to the bridge.
  const [, dropped] = (await page.executeJavaScript('sent.at(-1)')) as [string, Message];
  const { phase, types, hasFiles, files } = dropped;
  assert.deepEqual(
    { phase, types, hasFiles, files, items: dropped.items },
    {
      phase: 'drop',
      types: ['text/plain', 'Files'],
      hasFiles: true,
      files: ['/there/name'],
      items,
    },
  );
});

test('the wheel with Ctrl held is a pinch, by at most 1.2 at once', async () => {
  // The steps hold the arguments as source text. "1, 1" is one line, 40 pixels, and falls below
  // the lower limit. "-1, 2" is one page the other way, -800 pixels, whose exp(8) is cut to 1.2.
  const steps: [delta: string, factor: number][] = [
    ['0', 1],
    ['-10', Math.exp(0.1)],
    ['1, 1', 1 / 1.2],
    ['-1, 2', 1.2],
    ['NaN', 1],
  ];
  for (const [delta, factor] of steps) {
    assert.equal(await page.executeJavaScript(`computePinchScaleFactor(${delta})`), factor, delta);
  }
});
