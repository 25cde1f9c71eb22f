/*
 * These tests open real prompt windows through askOnWindow and act as the user: they type, click,
 * close and reload. A test calls ask, passes the new window to shownWindow, and calls arm to end
 * the time in which input is ignored. That time is under the test's control because the page's
 * timer is replaced before the prompt's texts arrive. Questions of the kinds "confirm" and
 * "notice" open message boxes or nothing to answer, and go through the simulated boxes instead.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, afterEach, before, beforeEach, mock, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { app, BaseWindow, type BrowserWindow } from 'electron';
import {
  clickWindow,
  openBoxes,
  pressKeys,
  type BaseWindow as ShellWindow,
  state,
  typeText,
  WebContents,
} from '../../../shell/testing/index.ts';
import { painted } from '../../../test/painted.ts';
import { checkNoPageIsLeft, startShell } from '../../../test/shell.ts';
import { getHubWindows } from '../../windows/registry.ts';
import { HostQuestions } from '../questions/hostQuestions.ts';
import { askOnWindow, type MarkedSshPrompt } from './askOnWindow.ts';
import { ARMING_MS } from './promptMessages.ts';
import { destroyPromptWindows } from './promptWindow.ts';

let stop: () => Promise<void>;
before(async () => {
  mock.method(console, 'log', () => {});
  ({ stop } = await startShell());
});
after(() => stop());

let parent: BaseWindow;
/**
 * Stands for ssh's wait for an answer. An aborted controller stays aborted, so a test that aborts
 * it must put a new one here before it asks again.
 */
let waiting: AbortController;
beforeEach(() => {
  parent = new BaseWindow();
  waiting = new AbortController();
});
afterEach(async () => {
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  assert.deepEqual([state.faults, openBoxes], [[], []]);
  await checkNoPageIsLeft();
});

/**
 * The signal is read at each call, so a replaced controller takes effect with the next prompt. The
 * spread comes last to let a test override any default.
 */
const ask = (prompt: Partial<MarkedSshPrompt> = {}) =>
  askOnWindow(
    parent,
    'devbox',
    {
      kind: 'secret',
      message: "Enter passphrase for key '/home/me/.ssh/id_ed25519': ",
      retry: false,
      signal: waiting.signal,
      hostPromptsMarked: true,
      ...prompt,
    },
    new HostQuestions(),
  );

/** Runs code in the world of the prompt window's preload script. */
function runInPreload(window: BrowserWindow, code: string): Promise<unknown> {
  const { worlds, frames } = WebContents.pageOf(window.webContents as unknown as WebContents);
  return worlds.run(frames.main, [code], { world: 999 });
}

/** The prompt window, once it shows its texts. It ignores input until `arm` is called, however slow the machine is. */
async function shownWindow(): Promise<BrowserWindow> {
  // Looks only once, so the prompt must have been asked, and its window created, before this call.
  const window = BaseWindow.getAllWindows().find((each) => each !== parent) as BrowserWindow;
  // The texts are sent once the load has finished, which is after this event, so the page's script
  // finds the replacement when it sets its timer. The callback and delay are kept as globals of
  // that world. The listener stays, because a reload brings a fresh world with the real timer.
  window.webContents.on('dom-ready', () => {
    void runInPreload(window, 'setTimeout = (arm, ms) => Object.assign(self, { arm, ms }); 0');
  });
  // Waiting for an event that has already passed would never end.
  if (!window.isVisible()) await once(window, 'show');
  // The preload script has filled the page by the time that it answers this.
  assert.notEqual(await textOf(window, 'title'), '');
  await painted(window.webContents);
  return window;
}

/** Lets the time pass in which the prompt window ignores input. */
async function arm(window: BrowserWindow): Promise<void> {
  // Runs the stored callback, which unlocks the field, and returns the delay that the page asked
  // for.
  assert.equal(await runInPreload(window, 'arm(); ms'), ARMING_MS);
}

const textOf = (window: BrowserWindow, id: string) =>
  window.webContents.executeJavaScript(`document.getElementById('${id}').innerText`);

test('the user types a secret, and the prompt window ignores input at first', async () => {
  parent.minimize();
  const answer = ask({ retry: true });
  const window = await shownWindow();
  // The field is read-only at this point, so the text is dropped and Enter submits nothing. Had
  // any of it stayed, the answer at the end would differ.
  await typeText('meant for the window below');
  await pressKeys('Enter');
  assert.deepEqual([window.getTitle(), window.isFocused()], ['SSH: devbox', true]);
  // The prompt is a window too, but must not be counted among the hub windows.
  assert.deepEqual([parent.isVisible(), getHubWindows()], [true, [parent]]);
  assert.equal(await textOf(window, 'title'), 'Passphrase for id_ed25519');
  assert.match(await textOf(window, 'retry'), /^Asked again/);
  await arm(window);

  // Each "é" takes two bytes in UTF-8, so this makes 1024 bytes, which is refused. With one "é"
  // replaced by "x" below, it is 511 × 2 + 1 = 1023 bytes, which is accepted.
  await typeText('é'.repeat(512));
  await pressKeys('Enter');
  assert.equal(await textOf(window, 'too-long'), "That's too long.");
  await pressKeys('Backspace');
  await typeText('x');
  await pressKeys('Enter');
  assert.deepEqual(await answer, { kind: 'secret', text: `${'é'.repeat(511)}x` });
  // The answer is only handed over after the window has closed, so no further wait is needed.
  assert.ok(window.isDestroyed());
});

test('the user can send an empty answer, also after a reload', async () => {
  const answer = ask({ message: ' ' });
  const window = await shownWindow();
  await arm(window);
  // Listens before the reload starts, so that the event can't be missed.
  const loaded = once(window.webContents, 'did-finish-load');
  window.webContents.reload();
  await loaded;
  await painted(window.webContents);
  assert.equal(await textOf(window, 'title'), 'Sign in to devbox');
  // The reloaded page has locked its field again, so this Enter must do nothing. Otherwise it
  // would already send the empty answer.
  await pressKeys('Enter');
  await arm(window);
  assert.ok(!window.isDestroyed(), 'input is ignored again after a reload');
  const { width, height } = window.getContentBounds();
  await clickWindow(window as unknown as ShellWindow, width - 50, height - 30);
  // An empty text is an answer of its own, for instance for a key without a passphrase, and must
  // not turn into a cancellation.
  assert.deepEqual(await answer, { kind: 'secret', text: '' });
});

test('a prompt ends when the user cancels, ssh no longer waits, or its window closes', async () => {
  // The last way destroys the parent that all of them share, so it has to stay last.
  const ways: Record<string, (window: BrowserWindow) => unknown> = {
    'with a key': () => pressKeys('Escape'),
    'by closing it': (window) => window.close(),
    'as ssh no longer waits': () => waiting.abort(),
    'as its page is gone': (window) => window.webContents.emit('render-process-gone'),
    'as the application quits': () => {
      // The prompt window must go first: Electron crashes if it is destroyed during or after the
      // end of its parent.
      destroyPromptWindows();
      parent.destroy();
    },
  };
  for (const [name, end] of Object.entries(ways)) {
    const answer = ask();
    await end(await shownWindow());
    // A page that is gone is a failure, not a decision of the user, so it rejects instead of
    // cancelling.
    if (name === 'as its page is gone') await assert.rejects(answer, /didn't load/);
    else assert.deepEqual(await answer, { kind: 'cancel' }, name);
    waiting = new AbortController();
  }
  // The parent was destroyed by the last way above, so there is no window left to ask on.
  assert.deepEqual(await ask(), { kind: 'cancel' });

  parent = new BaseWindow();
  const ofClosing = ask();
  // Closes the parent without waiting for the prompt to show, so the prompt window is destroyed
  // while it may still be loading.
  parent.close();
  assert.deepEqual(await ofClosing, { kind: 'cancel' });
});

test('no foreign script runs in the prompt window, and it can neither navigate nor open a window', async () => {
  const script = { type: 'frame', id: 'foreign', filePath: '/nowhere.js' } as const;
  const addScript = (_event: unknown, { session }: Electron.WebContents) =>
    session.registerPreloadScript(script);
  // Adds the script as soon as the prompt's page is created, and only to that one, to check that
  // it is gone again once the prompt shows.
  app.once('web-contents-created', addScript);
  const answer = ask({ message: '<img src=x><a href="https://elsewhere.example">' });
  const { webContents: page } = await shownWindow();
  assert.deepEqual(page.session.getPreloadScripts(), []);
  // The value of the last expression comes back: null as no window was opened, then no image and
  // no link, since the message was set as text.
  const found = await page.executeJavaScript(`
    location.href = 'https://elsewhere.example/';
    [open('https://elsewhere.example/'), document.images.length, document.links.length]`);
  assert.deepEqual(found, [null, 0, 0]);
  // Still cancels the prompt, which shows that the page hasn't navigated away.
  await pressKeys('Escape');
  await answer;
});

test('ssh gets a yes only from a click on "Yes", and no answer to a request to touch a key', async () => {
  const question = "The authenticity of host 'devbox (10.0.0.5)' can't be established. (yes/no)? ";
  const confirm = () => ask({ kind: 'confirm', message: question });
  // The entries pair each button's index with its meaning: 0 is "Yes", 1 is "No".
  for (const [button, yes] of [true, false].entries()) {
    const answer = confirm();
    const { message, detail, defaultId } = openBoxes[0]?.options ?? {};
    assert.deepEqual([message, detail, defaultId], ['Trust devbox?', question.trim(), 1]);
    // The clock is real in this file, so a "Yes" has to wait until it counts. A "No" is pressed at
    // once and counts all the same.
    if (yes) await sleep(ARMING_MS + 50);
    openBoxes[0]?.answer(button);
    assert.deepEqual(await answer, { kind: 'confirm', yes });
  }
  const endless = ask({ kind: 'confirm', message: `Sure?${'\n.'.repeat(900)} (yes/no)?` });
  // The message has 901 lines. A host could otherwise make the box so tall that its buttons leave
  // the screen.
  assert.equal(openBoxes[0]?.options.detail?.split('\n').length, 30);
  waiting.abort();
  await endless;
  waiting = new AbortController();
  const touch = ask({ kind: 'notice', message: 'Confirm user presence' });
  waiting.abort();
  assert.deepEqual(await touch, { kind: 'cancel' });
  waiting = new AbortController();
  const orphan = confirm();
  // A destroyed window emits "closed" but no "close", and the question has to end all the same.
  parent.destroy();
  assert.deepEqual(await orphan, { kind: 'cancel' });
});
