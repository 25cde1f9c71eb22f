/*
 * Sends input to real windows and checks what the application's listeners, the page's scripts and
 * the focus state make of it. Each test opens a window of its own with the same page, whose script
 * logs the events it receives; heard takes entries out of that log, so later checks see only new
 * ones.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { BaseWindow, BrowserWindow, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { pressKeys } from '../testing/index.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

/**
 * Each entry holds the type, then the key, the wheel's distance or the mouse button, and whether
 * the event is trusted. The frame starts 100 pixels down, clear of the button, for the test that
 * clicks into it.
 */
const PAGE = `<body style="margin:0"><button style="width:100px;height:50px">b</button>
  <iframe sandbox srcdoc="x" style="position:absolute;left:0;top:100px"></iframe>
  <script>
    log = [];
    for (const type of ['keydown', 'keypress', 'keyup', 'mousedown', 'mouseup', 'click', 'wheel'])
      addEventListener(type, (event) =>
        log.push([type, event.key ?? event.deltaY ?? event.button, event.isTrusted].join(' ')));
  </script>`;

async function openWindow() {
  const window = new BrowserWindow({ width: 400, height: 300 });
  await window.loadURL(`data:text/html,${encodeURIComponent(PAGE)}`);
  return { window, page: window.webContents };
}

/** Waits until the page has logged this number of events, and returns them. */
const heard = (page: Electron.WebContents, count: number): Promise<string[]> =>
  page.executeJavaScript(`new Promise((done) => {
    const look = () => (log.length < ${count} ? setTimeout(look) : done(log.splice(0)));
    look();
  })`);

test('the application gets each input event before the page, and can prevent it', async () => {
  const { window, page } = await openWindow();
  // Arrays come from the listeners that run before the page gets the input, plain strings from
  // input-event.
  const seen: unknown[] = [];
  page.on('before-input-event', (event, { type, key, shift }) => {
    seen.push([type, key, shift]);
    if (key === 'x') event.preventDefault();
  });
  page.on('before-mouse-event', (event, { type, x, y, button }) => {
    seen.push([type, x, y, button]);
    if (button === 'right') event.preventDefault();
  });
  page.on('input-event', (_event, { type }) => seen.push(type));

  page.sendInputEvent({ type: 'keyDown', keyCode: 'x' });
  page.sendInputEvent({ type: 'keyDown', keyCode: 'a', modifiers: ['shift'] });
  page.sendInputEvent({ type: 'char', keyCode: 'a' });
  page.sendInputEvent({ type: 'mouseDown', x: 10, y: 10, button: 'right' });
  page.sendInputEvent({ type: 'mouseDown', x: 10, y: 10, clickCount: 1 });
  page.sendInputEvent({ type: 'mouseUp', x: 10, y: 10, clickCount: 1 });
  page.sendInputEvent({ type: 'mouseWheel', x: 10, y: 10, deltaX: 0, deltaY: -20 });
  // The key x and the right button were prevented, so no plain string follows their arrays. A char
  // has no array, as before-input-event doesn't report it.
  assert.deepEqual(seen.splice(0), [
    ['keyDown', 'x', false],
    ['keyDown', 'A', true],
    'rawKeyDown',
    'char',
    ['mouseDown', 10, 10, 'right'],
    ...[['mouseDown', 10, 10, 'left'], 'mouseDown', ['mouseUp', 10, 10, 'left'], 'mouseUp'],
    ...[['mouseWheel', 10, 10, 'left'], 'mouseWheel'],
  ]);
  // The page sees the opposite sign for the wheel: a deltaY of -20 arrives as 20.
  const expected = ['keydown A', 'keypress a', 'mousedown 0', 'mouseup 0', 'click 0', 'wheel 20'];
  assert.deepEqual(
    await heard(page, expected.length),
    expected.map((event) => `${event} true`),
  );

  page.debugger.attach();
  // Both presses share the key code and differ only in key, which is what the listener checks.
  const press = { type: 'rawKeyDown', windowsVirtualKeyCode: 65, code: 'KeyA' };
  await page.debugger.sendCommand('Input.dispatchKeyEvent', { ...press, key: 'x' });
  await page.debugger.sendCommand('Input.dispatchKeyEvent', { ...press, key: 'a' });
  assert.deepEqual(seen.splice(0), [
    ['keyDown', 'x', false],
    ['keyDown', 'a', false],
    'rawKeyDown',
  ]);
  // Had the prevented x reached the page, it would be in the log before this entry.
  assert.deepEqual(await heard(page, 1), ['keydown a true']);
  window.destroy();
});

test('keys of punctuation marks type these', async () => {
  const { window, page } = await openWindow();
  window.focus();
  await page.executeJavaScript(
    `document.body.innerHTML = '<input>'; document.querySelector('input').focus()`,
  );
  // The character codes of these signs are also key codes of other keys on Windows: 46 is the full
  // stop and Delete, 37 is % and the left arrow. Mixing them up would edit the text or move the
  // caret, and the letters at both ends would show it.
  const signs = `a.'(%&#$-!",/b`;
  for (const sign of signs) await pressKeys(sign);
  assert.equal(await page.executeJavaScript(`document.querySelector('input').value`), signs);
  window.destroy();
});

test('one page has the keyboard focus, and gets it back with its window', async () => {
  const { window, page } = await openWindow();
  const other = new BaseWindow({ width: 400, height: 300 });
  const views = [new WebContentsView(), new WebContentsView()] as const;
  for (const view of views) other.contentView.addChildView(view);
  const pages = [page, views[0].webContents, views[1].webContents] as const;
  const news: string[] = [];
  for (const [index, each] of pages.entries()) {
    each.on('focus', () => news.push(`focus ${index}`));
    each.on('blur', () => news.push(`blur ${index}`));
  }
  // Focus events are emitted during the action itself, so the news is complete when it returns.
  // The last element is the index of the focused page, or -1 if there is none.
  const after = (action: () => void) => {
    action();
    return [...news.splice(0), pages.findIndex((each) => each.isFocused())];
  };
  assert.deepEqual(
    after(() => window.focus()),
    ['focus 0', 0],
  );
  assert.deepEqual(
    after(() => pages[1].focus()),
    ['blur 0', 'focus 1', 1],
    'its window comes to the front',
  );
  assert.deepEqual(
    after(() => pages[2].focus()),
    ['blur 1', 'focus 2', 2],
  );
  // The page already has the focus, so no event is emitted.
  assert.deepEqual(
    after(() => pages[2].focus()),
    [2],
  );
  assert.deepEqual(
    after(() => window.focus()),
    ['blur 2', 'focus 0', 0],
  );
  // The window remembers which of its two pages had the focus last, and gives it back to that one.
  assert.deepEqual(
    after(() => other.focus()),
    ['blur 0', 'focus 2', 2],
  );
  // The other view of the window is still visible, but doesn't inherit the focus.
  assert.deepEqual(
    after(() => views[1].setVisible(false)),
    ['blur 2', -1],
  );
  assert.deepEqual(
    after(() => pages[2].focus()),
    [-1],
    'nobody sees it',
  );
  // Views' contents don't end with a BaseWindow, so they are closed one by one.
  for (const { webContents } of views) webContents.close();
  for (const each of [window, other]) each.destroy();
});

test('the frame that was clicked last is the focused one', async () => {
  const { window, page } = await openWindow();
  const { mainFrame } = page;
  /** A frame gets no click before it has been painted. */
  const clickInto = async (frame: Electron.WebFrameMain | undefined, y: number) => {
    // Clicks again every 50 milliseconds until the frame is reported as focused, since early
    // clicks may be lost.
    while (page.focusedFrame !== frame) {
      for (const type of ['mouseDown', 'mouseUp'] as const) {
        page.sendInputEvent({ type, x: 20, y, clickCount: 1 });
      }
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  await clickInto(mainFrame, 10);
  await clickInto(mainFrame.frames[0], 120);
  // Returning to the main frame shows that the last click counts, not just the first one into each
  // frame.
  await clickInto(mainFrame, 10);
  window.destroy();
});
