/*
 * Tests how the size of a view reaches its page in fullscreen, in pictures, under zoom and after a
 * crash. The tests share one window, view and page, so their order matters: the first puts the
 * view back to 400 by 300, which the picture test expects. The crash comes last, as it takes the
 * page's renderer process away.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { BaseWindow, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';

let shell: Awaited<ReturnType<typeof startShell>>;
let window: BaseWindow;
let view: WebContentsView;
let page: WebContents;

before(async () => {
  shell = await startShell();
  window = new BaseWindow({ width: 700, height: 500 });
  view = new WebContentsView();
  window.contentView.addChildView(view);
  view.setBounds({ x: 10, y: 20, width: 400, height: 300 });
  page = view.webContents;
  // The blue paragraph fills the top left quarter, 200 by 150 of 400 by 300, at any zoom because
  // it is sized in viewport units. `sizes` records every resize that the page sees.
  await page.loadURL(
    `data:text/html,<style>*{margin:0}html{background:red}</style><p style="width:50vw;height:50vh;background:blue"><script>
      sizes = []; onresize = () => sizes.push([innerWidth, innerHeight])</script>`,
  );
});
after(() => shell.stop());

test("a fullscreen element gets the size of its page's view", async () => {
  const events: string[] = [];
  window.on('enter-full-screen', () => events.push('enter-full-screen'));
  page.on('enter-html-full-screen', () => {
    events.push('enter-html-full-screen');
    view.setBounds({ x: 0, y: 0, width: 640, height: 480 });
  });
  const entered = once(window, 'enter-full-screen');
  // The `true` makes the call count as a user gesture, without which Chromium refuses fullscreen.
  await page.executeJavaScript(`document.querySelector('p').requestFullscreen()`, true);
  await entered;
  assert.deepEqual(events, ['enter-html-full-screen', 'enter-full-screen']);
  assert.ok(window.isFullScreen());
  const size = () => page.executeJavaScript('[innerWidth, innerHeight]');
  await until('a new size', () => page.executeJavaScript('sizes.length'));
  // One entry means that the page went straight to the bounds set in the handler, with no resize
  // to another size in between.
  assert.deepEqual(await page.executeJavaScript('sizes'), [[640, 480]]);
  const left = once(page, 'leave-html-full-screen');
  page.sendInputEvent({ type: 'keyDown', keyCode: 'Escape' });
  await left;
  assert.ok(!window.isFullScreen());
  view.setBounds({ x: 10, y: 20, width: 400, height: 300 });
  await until('the old size', async () => (await size())[0] === 400);
  assert.deepEqual(await size(), [400, 300]);
});

test("a page's picture has the size of its view at any zoom", async () => {
  const dot = async (x: number, y: number) =>
    (await page.capturePage({ x, y, width: 1, height: 1 })).toDataURL();
  const [blue, red] = [await dot(0, 0), await dot(399, 299)];
  assert.notEqual(blue, red);
  // The two points lie 3 pixels inside and outside the blue corner at (200, 150). At zoom 1.5 the
  // paragraph is about 133 by 100 CSS pixels, which is again 200 by 150 in the picture.
  for (const zoom of [1, 1.5]) {
    page.setZoomFactor(zoom);
    assert.deepEqual((await page.capturePage()).getSize(), { width: 400, height: 300 });
    // The new zoom takes effect a moment later.
    await until(
      `the zoom ${zoom}`,
      async () => (await dot(197, 147)) === blue && (await dot(203, 153)) === red,
    );
  }
});

test('a zoomed page gets the size that its view has been given during a screenshot', async () => {
  page.setZoomFactor(1.25);
  for (const width of [300, 400, 300, 400, 300, 400]) {
    const picture = page.capturePage();
    // The picture isn't awaited yet, so the new bounds arrive while it is being taken.
    view.setBounds({ x: 10, y: 20, width, height: 300 });
    await picture;
    // The widths divide evenly, 300 to 240 and 400 to 320, so an exact comparison works.
    const isRight = async () => (await page.executeJavaScript('innerWidth')) === width / 1.25;
    await until(`the width ${width}`, isRight);
  }
});

test('a page that crashes leaves fullscreen', async () => {
  const entered = once(page, 'enter-html-full-screen');
  await page.executeJavaScript('document.body.requestFullscreen()', true);
  await entered;
  const left = once(page, 'leave-html-full-screen');
  page.forcefullyCrashRenderer();
  await left;
  assert.ok(!window.isFullScreen());
});
