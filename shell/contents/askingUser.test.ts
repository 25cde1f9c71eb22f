/*
 * Drives pages of a started shell through script dialogs and file choosers, and plays the user by
 * answering the entries of `openBoxes` and `openFileDialogs`. A local server supplies the pages,
 * whose host names `a.test` and `b.test` make the inner frame one of another site. A typical test
 * waits with a helper for a box or picker, answers it and then checks what the page's script got
 * back. The tests share both lists, so an entry left open by one would be found by the next.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { openBoxes, openFileDialogs } from '../testing/index.ts';

/** A page with a frame of another site. */
const server = createServer(({ url, headers }, response) => {
  // The port is taken from the request's own `Host` header, as it is known only at run time. A
  // request to `a.test:5000` gets a frame at `b.test:5000/frame`, and `/frame` itself gets only
  // the input, so frames don't nest.
  const frame = `<iframe src="http://b.test:${headers.host?.split(':')[1]}/frame"></iframe>`;
  response.setHeader('content-type', 'text/html');
  response.end(`<input type="file">${url === '/frame' ? '' : frame}`);
});
let userData: string;
let stop: () => Promise<void>;
before(async () => {
  ({ userData, stop } = await startShell());
  // Port 0 lets the system pick a free port. `openPage` reads it from `server.address()`, which
  // has no port before this event.
  await once(server.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  server.close().closeAllConnections();
  await stop();
});

async function openPage(): Promise<Electron.WebContents> {
  const { webContents: page } = new WebContentsView();
  await page.loadURL(`http://a.test:${(server.address() as AddressInfo).port}/`);
  return page;
}

/**
 * Both helpers look only at the first entry, so an answered box has to leave the list before the
 * next call can find a new one.
 */
const nextBox = () => until('a message box', () => openBoxes[0]);
const nextPicker = () => until('a file picker', () => openFileDialogs[0]);

test('a page waits for the message box of its dialog, which the debugger may answer as well', async () => {
  const page = await openPage();
  const { debugger: connection } = page;
  const heard: string[] = [];
  connection.on('message', (_event, method, { message }) => {
    // Chromium may still tell of the page's load.
    if (method.startsWith('Page.javascriptDialog')) heard.push(message ?? method);
  });
  connection.attach();
  await connection.sendCommand('Page.enable');

  const ask = (question: string) => page.executeJavaScript(question);
  // Not awaited yet: `confirm` blocks the page's script, so this promise settles only after the
  // answer below.
  const byUser = ask('confirm("by the user")');
  const box = await nextBox();
  assert.deepEqual([box.options.message, box.options.buttons], ['by the user', ['OK', 'Cancel']]);
  // An index into the buttons above: 0 is `OK`, which `confirm` returns as true.
  box.answer(0);
  assert.equal(await byUser, true);

  const byApplication = ask('confirm("by the application")');
  await nextBox();
  await connection.sendCommand('Page.handleJavaScriptDialog', { accept: true });
  assert.equal(await byApplication, true);
  // The message box stays open, though the dialog has been answered, until the event closes it.
  assert.equal(openBoxes.length, 1);
  page.emit('-cancel-dialogs');
  assert.equal(openBoxes.length, 0);
  // Nobody answers a box here. The call returns null by itself, yet the debugger hears of the
  // dialog, as the list below shows.
  assert.equal(await ask('prompt("never")'), null);

  // Questions of the shell's own scripts don't reach the debugger.
  await ask('navigator.permissions.query({ name: "geolocation" }).then(() => {})');
  const closed = 'Page.javascriptDialogClosed';
  // An opening event has a `message`, a closing one has none and is noted by its method. Three
  // dialogs make six entries, and the permission question must not add a seventh.
  assert.deepEqual(heard, ['by the user', closed, 'by the application', closed, 'never', closed]);
  page.close();
});

test('a page can be closed while a frame of another site shows a dialog', async () => {
  for (let pages = 0; pages < 2; pages++) {
    const page = await openPage();
    // An error before the box fails the test, and one at the close is no fault.
    await Promise.race([nextBox(), page.mainFrame.frames[0]!.executeJavaScript('confirm("?")')]);
    // Listens before the close, so that the event can't be missed.
    const closed = once(page, 'destroyed');
    page.close();
    await closed;
    assert.equal(openBoxes.length, 0);
  }
});

test('the user can stop the dialogs of a page, if the application offers it', async () => {
  for (const safeDialogs of [false, true]) {
    const { webContents: page } = new WebContentsView({ webPreferences: { safeDialogs } });
    await page.loadURL('about:blank');
    // The script asks three times in a row. Without `safeDialogs`, three boxes are answered and
    // give three times true. With it, the box ticked at the second question makes the third
    // `confirm` return false with no message box.
    const asked = page.executeJavaScript('[1, 2, 3].map((each) => confirm(each))');
    (await nextBox()).answer(0);
    const second = await nextBox();
    assert.equal(second.options.checkboxLabel !== undefined, safeDialogs);
    second.answer(0, safeDialogs);
    if (!safeDialogs) (await nextBox()).answer(0);
    assert.deepEqual(await asked, [true, true, !safeDialogs]);
    page.close();
  }
});

test("a file dialog opens when a page asks for files, unless the application's debugger answers", async () => {
  const page = await openPage();
  const [frame] = page.mainFrame.frames;
  assert.ok(frame);
  const file = join(userData, 'one.txt');
  writeFileSync(file, 'One');
  // The `true` at the end of the call counts as a user gesture, without which Chromium opens no
  // file chooser.
  const ask = (where: Pick<Electron.WebFrameMain, 'executeJavaScript'>) =>
    where.executeJavaScript('document.querySelector("input").click()', true);
  await ask(page);
  (await nextPicker()).choose([file]);
  const hasFile = 'document.querySelector("input").files[0]?.name === "one.txt"';
  await until('the chosen file', () => page.executeJavaScript(hasFile));

  const { debugger: connection } = page;
  connection.attach();
  await connection.sendCommand('Page.enable');
  await connection.sendCommand('Page.setInterceptFileChooserDialog', { enabled: true });
  const heard: string[] = [];
  connection.on('message', (_event, method) => heard.push(method));
  await ask(page);
  await until('the intercepted choice', () => heard.includes('Page.fileChooserOpened'));
  // The debugger has intercepted nothing in this frame's process.
  await ask(frame);
  (await nextPicker()).choose([]);
  // If the intercepted click had opened a picker as well, one would still be in the list.
  assert.equal(openFileDialogs.length, 0);
  page.close();
});

test('a page that prefers the newer file pickers gets its files, too', async () => {
  const { webContents: page } = new WebContentsView();
  // Only pages of secure origins have the newer pickers.
  await page.loadURL(`http://localhost:${(server.address() as AddressInfo).port}/frame`);
  // Not awaited here, as the script ends only once the picker below has been answered. It falls
  // back to the input where the newer function is missing.
  const opened = page.executeJavaScript(
    `(async () => {
      if (window.showOpenFilePicker) return (await showOpenFilePicker())[0].name;
      const input = document.querySelector('input');
      input.click();
      await new Promise((resolve) => { input.onchange = resolve; });
      return input.files[0].name;
    })()`,
    true,
  );
  writeFileSync(join(userData, 'two.txt'), 'Two');
  const chosen = nextPicker().then((dialog) => dialog.choose([join(userData, 'two.txt')]));
  // Waiting for both at once lets a failure of either end the test.
  assert.equal((await Promise.all([opened, chosen]))[0], 'two.txt');
  page.close();
});
