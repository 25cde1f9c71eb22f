/*
 * Runs `RemoteQuestions` against the shell's message boxes, which appear in `openBoxes`. Each test
 * gets a new window, connection and `RemoteQuestions`, so no answer or aborted signal carries
 * over. Where a box needs an answer, a test starts the call without awaiting it, ends the box with
 * `press`, an abort or a destroyed window, and awaits the promise after that. Awaiting it first
 * would hang, as nothing else answers the box.
 */
import assert from 'node:assert/strict';
import { after, afterEach, before, beforeEach, type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { BaseWindow, BrowserWindow, dialog } from 'electron';
import { openBoxes } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { registerRemoteWindow } from '../../windows/backends.ts';
import { logBlockedRequest } from '../blockedRequests.ts';
import { hostIdFor } from '../destination.ts';
import type { Displace } from '../displace.ts';
import { RemoteQuestions } from './remoteQuestions.ts';

const SHEET = { title: 'Restart', message: 'Now?', buttons: ['Restart', 'Later'] };
const replace = (pid: number): Displace => ({ kind: 'replace', server: { version: '1.2.3', pid } });

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

let window: BrowserWindow;
let connection: AbortController;
let questions: RemoteQuestions;
/**
 * Open displace questions are held in a WeakMap keyed by this object, so calls share a question
 * only if they pass the same object, not an equal copy.
 */
const host = { hostId: hostIdFor('devbox'), label: 'devbox', disposed: false };

beforeEach(() => {
  window = new BrowserWindow();
  connection = new AbortController();
  questions = new RemoteQuestions({
    // Gives undefined once a test has destroyed its windows, which is how a host without a window
    // is simulated.
    windowOf: () => BaseWindow.getAllWindows().at(0),
    closedSignalOf: () => connection.signal,
  });
});
afterEach(() => {
  for (const each of BaseWindow.getAllWindows()) each.destroy();
});

/** Presses a button of the open box, by default once an answer counts. */
async function press(t: TestContext, button: string, afterMs = 500): Promise<void> {
  await turn();
  const [box] = openBoxes;
  assert.ok(box, `a box with "${button}"`);
  // Computed before the clock is replaced: a mock that called `performance.now` itself would
  // recurse without end.
  const later = performance.now() + afterMs;
  const clock = t.mock.method(performance, 'now', () => later);
  box.answer(box.options.buttons?.indexOf(button) ?? -1);
  await turn();
  clock.mock.restore();
}

test('connects that need to stop the same server share one question', async (t) => {
  const ask = (pid: number, closing?: AbortSignal) =>
    questions.askOnce(host, replace(pid), window, SHEET, closing);
  // The second call finds the key of pid 1 and gets the same promise. The third has another key,
  // so it aborts that question, and both earlier calls resolve to undefined.
  const [first, shared, other] = [ask(1), ask(1), ask(2)];
  assert.deepEqual(await Promise.all([first, shared]), [undefined, undefined]);
  await press(t, 'Restart');
  assert.equal(await other, true);

  // The settled question has been removed by now, so the same pid opens a new box. "Later" is
  // button 1, and only response 0 counts as true.
  const refused = ask(2);
  await press(t, 'Later');
  assert.equal(await refused, false);
  const dropped = ask(2, connection.signal);
  connection.abort();
  assert.equal(await dropped, undefined);
  // Passes no `closing` signal, so the connection aborted above doesn't matter and only
  // `closeDisplaceQuestion` ends it.
  const moot = ask(2);
  questions.closeDisplaceQuestion(host);
  assert.equal(await moot, undefined);
  assert.deepEqual(openBoxes, []);
});

test('a window shows one message about its host at a time, however many there are', async (t) => {
  const log = t.mock.method(console, 'warn', () => {});
  const first = questions.tellNotConnected(window, 'devbox');
  // Returns at once without a box, because the first call marked the window as busy before its own
  // first await.
  await questions.showSheet(window, { message: 'dropped' });
  assert.deepEqual(
    openBoxes.map(({ options }) => options.message),
    ['Not connected to devbox'],
  );
  openBoxes[0]?.answer(0);
  await first;
  const outlived = questions.tellNotConnected(window, 'devbox');
  window.destroy();
  await outlived;
  assert.deepEqual(openBoxes, []);
  // A destroyed window would make `showSheet` return before it reaches the failing dialog.
  window = new BrowserWindow();
  t.mock.method(dialog, 'showMessageBox', () => Promise.reject(new Error('no display')));
  await questions.showSheet(window, { title: 'Sign-in failed', message: 'lost' });
  // Being the first warning, it also shows that the box which lost its window above was not
  // reported as a failure.
  assert.equal(log.mock.calls[0]?.arguments[0], '[SSH] Could not show "Sign-in failed":');
});

test("the user is asked once about a host's microphone access, and only in the focused window", async (t) => {
  const ask = () => questions.askMicrophone(host.hostId, host.label, window.webContents);
  // Takes the focus from the page's window, so the request is refused without a box and without
  // storing an answer.
  const elsewhere = new BrowserWindow();
  assert.equal(await ask(), false);
  elsewhere.destroy();
  window.focus();

  // A pause of the machine would otherwise make the early click a late one.
  const asked = performance.now();
  const clock = t.mock.method(performance, 'now', () => asked);
  const early = ask();
  await press(t, 'Allow', 100);
  clock.mock.restore();
  assert.equal(await early, false);
  // Both calls share one pending question. `press` also needs a box here, which proves that the
  // early click stored no answer: a stored one would be returned without asking.
  const both = [ask(), ask()];
  await press(t, "Don't Allow");
  assert.deepEqual(await Promise.all([...both, ask()]), [false, false, false]);
  assert.equal(questions.isMicrophoneRefused(host.hostId), true);

  questions.forgetMicrophoneAnswer('no host');
  // The padded name leads to the same `hostId`. Otherwise the refusal would still be stored and
  // the next `press` would find no box.
  questions.forgetMicrophoneAnswer(' devbox ');
  const again = ask();
  await press(t, 'Allow');
  assert.deepEqual(await Promise.all([again, ask()]), [true, true]);
});

test("a host page's box waits for another one, and then gives the focus back", async (t) => {
  registerRemoteWindow(window, { kind: 'ssh', ...host });
  window.focus();
  void questions.tellNotConnected(window, 'devbox');
  await turn();
  const box = { isQuestion: true, text: 'Delete?' };
  // The focus is read as soon as the answer arrives, so it must be back by then and not some turns
  // later.
  const answer = questions
    .showPageBox(window.webContents, box)
    .then((isAgreed) => ({ isAgreed, isFocused: window.isFocused() }));
  await press(t, 'OK');
  // The page's box can open while the first `press` still holds the clock 500 ms ahead. With 1000
  // ms, even then 500 ms have passed for it.
  await press(t, 'OK', 1000);
  assert.deepEqual(await answer, { isAgreed: true, isFocused: true });
});

test("a host's sign-ins need the user's consent, and are refused without a window", async (t) => {
  const { signal } = connection;
  const provider = 'locations/global/workforcePools/staff/providers/okay';
  const organization = questions.confirmOrganizationSignIn(host, provider, signal);
  assert.match(openBoxes[0]?.options.detail ?? '', /\nWorkforce pool: staff {2}Provider: okay$/);
  await press(t, 'Sign In');
  assert.equal(await organization, true);

  const loopback = () =>
    questions.confirmLoopbackSignIn(host, 'https://login.example:8443', signal);
  const dropped = loopback();
  assert.match(openBoxes[0]?.options.detail ?? '', /\nSign-in page: login\.example:8443$/);
  connection.abort();
  assert.equal(await dropped, false);
  // `windowOf` now finds nothing, so the answer is false and no box is opened.
  window.destroy();
  assert.equal(await loopback(), false);
});

test('only some of many blocked requests are logged', (t) => {
  const log = t.mock.method(console, 'warn', () => {});
  const blocking = { label: 'devbox', blockedRequests: 0 };
  for (let i = 0; i < 250; i++) logBlockedRequest(blocking, 'http://10.0.0.1:80/secret?token=1');
  assert.equal(log.mock.callCount(), 22);
  // The last line is about request 200, so the 50 after it stay silent. The path and the query are
  // left out, and so is port 80, the default of http.
  const last = 'Blocked a request from the devbox window to http://10.0.0.1 (200 so far).';
  assert.deepEqual(log.mock.calls.at(-1)?.arguments, [`[SSH] ${last}`]);
});
