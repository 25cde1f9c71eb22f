/*
 * Runs the hole reporter in a page and checks the messages that it would send to the main process.
 * `install` loads the fixture and injects the bundled reporter with a fake message object, which
 * records into `window.sent` and exposes the reporter's listener as `window.probe`. The tests then
 * move the pointer, change the page or call the probe, and compare what was recorded. They share
 * one page, but each reloads it first, which gives it a reporter without history.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { buildSync } from 'esbuild';
import { WebContents as ShellContents } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';

/**
 * The active hole covers 100 to 300 on both axes, and its button 100 to 150. The button counts as
 * a cover, because the topmost element there is the button and not the hole. The other two
 * elements have attribute values that mark no active hole.
 */
const PAGE = `<body style="margin:0">
  <div id="hole" data-browser-hole="tab" style="position:absolute; left:100px; top:100px; width:200px; height:200px">
    <button style="width:50px; height:50px">button</button>
  </div>
  <div data-browser-hole="" style="position:absolute; left:400px; top:100px; width:200px; height:200px"></div>
  <div data-browser-hole="false" style="position:absolute; left:400px; top:300px; width:200px; height:200px"></div>`;

/** Starts the reporter, and records its messages. */
const SCRIPT = `
  import { installWcvThreeLayerHoleReporter } from './holeReporter.page.ts';
  window.sent = [];
  const messages = {
    send: (channel, message) => sent.push({ channel, ...message }),
    on: (_channel, listener) => { window.probe = (payload) => listener({}, payload) },
  };
  installWcvThreeLayerHoleReporter(messages, () => devicePixelRatio);`;

/**
 * The timer fires after the frame's callbacks, so a check that the reporter had scheduled for this
 * frame is done by then.
 */
const NEXT_FRAME = 'new Promise((done) => requestAnimationFrame(() => setTimeout(done)))';

let stop: () => Promise<void>;
let page: WebContents;
before(async () => {
  ({ stop } = await startShell());
  const view = new WebContentsView();
  view.setBounds({ x: 0, y: 0, width: 800, height: 600 });
  page = view.webContents;
});
after(async () => {
  page.close();
  await stop();
});

async function install() {
  await page.loadURL(`data:text/html,${encodeURIComponent(PAGE)}`);
  // `resolveDir` lets the import in the script text resolve as if it stood in this folder.
  const stdin = { contents: SCRIPT, resolveDir: import.meta.dirname };
  const [bundle] = buildSync({ stdin, bundle: true, write: false, format: 'iife' }).outputFiles;
  // The trailing 0 becomes the script's result, a plain value that can be sent back.
  await page.executeJavaScript(`${bundle?.text};0`);
  // Chromium loses the pointer's events in a page that hasn't painted yet.
  for (let frames = 0; frames < 2; frames++) await page.executeJavaScript(NEXT_FRAME);
}

/** The messages since the last call, after the page's next frame. */
const sent = () => page.executeJavaScript(`${NEXT_FRAME}.then(() => sent.splice(0))`);

const move = (x: number, y: number) =>
  ShellContents.pageOf(page as unknown as ShellContents).send('Input.dispatchMouseEvent', {
    type: 'mouseMoved',
    x,
    y,
  });

const report = (dipX: number, dipY: number, isHole: boolean, reason = 'pointermove') => ({
  channel: 'wcv:hub-cursor-hole-state',
  dipX,
  dipY,
  isHole,
  reason,
});

test('the pointer is reported over uncovered holes, and once when it leaves them', async () => {
  await install();
  await move(10, 10);
  assert.deepEqual(await sent(), [], 'outside');
  await move(200, 200);
  assert.deepEqual(await sent(), [report(200, 200, true)], 'entering');
  // Moves inside a hole are repeated although the answer stays true, as the message also carries
  // the position.
  await move(210, 200);
  assert.deepEqual(await sent(), [report(210, 200, true)], 'inside');
  await move(110, 110);
  assert.deepEqual(await sent(), [report(110, 110, false)], 'over a button in the hole');
  // The points (450, 200) and (450, 400) lie in the two inactive elements. The answer stays false,
  // which is no news.
  for (const y of [200, 400]) await move(450, y);
  assert.deepEqual(await sent(), [], 'over elements that are no holes');
});

test('an element that opens over a resting pointer is reported if it covers the hole', async () => {
  await install();
  await move(200, 200);
  await sent();
  // The changed attribute triggers a check under the resting pointer, but the answer is still true
  // and so nothing is sent.
  await page.executeJavaScript(
    'void (document.querySelector("#hole").dataset.other = 1, window.scrollBy(0, 1))',
  );
  assert.deepEqual(await sent(), []);
  await page.executeJavaScript(`void document.body.insertAdjacentHTML('beforeend',
    '<div id="menu" style="position:absolute; inset:0; background:white">')`);
  // No pointer event came with the menu, so the reporter uses the position that it remembers.
  assert.deepEqual(await sent(), [report(200, 200, false, 'stationary-overlay')]);
  await page.executeJavaScript('void document.querySelector("#menu").remove()');
  assert.deepEqual(await sent(), [report(200, 200, true, 'stationary-overlay')]);
});

test("questions about a point are answered at once, in the window's pixels", async () => {
  await install();
  // The probes and the reading of `sent` run in one script without a pause, so an answer that
  // waited for a frame would be missing.
  const answers = (...probes: object[]) =>
    page.executeJavaScript(`${JSON.stringify(probes)}.forEach(probe); sent.splice(0)`);
  const response = (requestId: number, isHole: boolean) => ({
    channel: 'wcv:hub-probe-point-response',
    requestId,
    isHole,
  });
  const point = { dipX: 200, dipY: 200 };
  const malformed = [0, -1, 1.5, '1'].map((requestId) => ({ requestId, ...point }));
  // Ignored are ids that aren't positive integers, a point without `dipY`, and a null payload.
  assert.deepEqual(await answers(...malformed, { requestId: 1, dipX: 5 }, null as never), []);
  assert.deepEqual(
    await answers({ requestId: 1, ...point }, { requestId: 2, dipX: 110, dipY: 110 }),
    [response(1, true), response(2, false)],
  );
  page.setZoomFactor(2);
  await until('the zoom', () => page.executeJavaScript('devicePixelRatio === 2'));
  await sent();
  // At zoom 2 the window's pixel 200 is CSS pixel 100, which is on the button. Pixel 400 is CSS
  // pixel 200, in the open part of the hole.
  assert.deepEqual(
    await answers({ requestId: 3, ...point }, { requestId: 4, dipX: 400, dipY: 400 }),
    [response(3, false), response(4, true)],
  );
  // The tests share this page, and their other coordinates assume a zoom of 1.
  page.setZoomFactor(1);
});
