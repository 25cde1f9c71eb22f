/*
 * These tests drive the per-window queues for ssh's prompts, mostly against simulated windows and
 * once against a real ssh. Each askOn call returns a promise that stays pending until a box is
 * answered, so a test starts several, looks at the open boxes, presses "Yes" and only then awaits
 * the answers. The module shares one clock that sayYes moves forward, which makes an answer old
 * enough to count without real waiting.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { after, afterEach, before, mock, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { BaseWindow, type BrowserWindow } from 'electron';
import { openBoxes, pressKeys, state, typeText } from '../../../shell/testing/index.ts';
import { restoreEnvironment } from '../../../test/environment.ts';
import { painted } from '../../../test/painted.ts';
import { ON_LINUX } from '../../../test/remoteHome.ts';
import { startShell } from '../../../test/shell.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { SshHost } from '../../../test/sshHost.ts';
import { until } from '../../../test/until.ts';
import { showBox } from '../../windows/showBox.ts';
import { HostQuestions } from '../questions/hostQuestions.ts';
import type { MarkedSshPrompt } from './askOnWindow.ts';
import { PromptTurns } from './promptTurns.ts';

restoreEnvironment();

/**
 * Bound before the mock is installed. The mock calls this function, and would call itself without
 * end if it looked up performance.now at that time.
 */
const now = performance.now.bind(performance);
/**
 * Added to the real clock and not reset between tests, so time doesn't run backwards for a later
 * test.
 */
let skippedMs = 0;
let stop: () => Promise<void>;
before(async () => {
  mock.method(console, 'log', () => {});
  mock.method(performance, 'now', () => now() + skippedMs);
  ({ stop } = await startShell());
});
after(() => stop());
afterEach(() => {
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  assert.deepEqual(state.faults, []);
});

const prompt = (message: string): MarkedSshPrompt => ({
  kind: 'confirm',
  message,
  retry: false,
  signal: new AbortController().signal,
  hostPromptsMarked: true,
});
const shown = () => openBoxes.map(({ options, window }) => [options.detail, window?.id]);

/** Presses "Yes" in the oldest open box, by default once an answer counts. */
async function sayYes(afterMs = 500): Promise<void> {
  // The default just suffices, as an answer is early only while less than 500 ms have passed.
  skippedMs += afterMs;
  openBoxes[0]?.answer(0);
  await turn();
}

test('windows that were reopened at start-up show prompts one after another, others at once', async () => {
  const turns = new PromptTurns(new HostQuestions());
  const windows = ['a', 'b', 'c'].map(() => new BaseWindow());
  // Only these three share a queue. The picker isn't in the set, so its prompt waits for nothing
  // but its own window.
  for (const window of windows) turns.reopening.add(window);
  const picker = new BaseWindow();
  const answers = [...windows, picker].map((window, index) =>
    turns.askOn([window], 'devbox', prompt(`${index}`)),
  );
  await turn();
  assert.deepEqual(shown(), [
    ['0', windows[0]?.id],
    ['3', picker.id],
  ]);
  // A window whose prompt waits for its turn can show other questions meanwhile.
  void showBox(windows[2] as BaseWindow, { message: '', detail: 'Quit?' });
  // Prompt 2 still waits in the queue that the reopened windows share and hasn't entered the queue
  // of its own window yet, so this box opens at once.
  assert.deepEqual(shown().at(-1), ['Quit?', windows[2]?.id]);
  openBoxes.at(-1)?.answer(0);
  await sayYes();
  assert.deepEqual(shown(), [
    ['3', picker.id],
    ['1', windows[1]?.id],
  ]);
  // Answers 3, then 1, whose end lets 2 open, then 2.
  for (let i = 0; i < 3; i++) await sayYes();
  assert.deepEqual(await Promise.all(answers), Array(4).fill({ kind: 'confirm', yes: true }));
});

test('a queued prompt shows on the newest window that waits for the connection', async () => {
  const turns = new PromptTurns(new HostQuestions());
  const [first, second, third] = [new BaseWindow(), new BaseWindow(), new BaseWindow()];
  const parents = [first];
  // Without the watch, the third window would still count as open below, since its prevented close
  // doesn't destroy it.
  for (const window of [first, second, third]) turns.watch(window);
  const before = turns.askOn([first], 'devbox', prompt('before'));
  const moving = turns.askOn(parents, 'devbox', prompt('moving'));
  // askOn has already chosen the first window for this prompt, but reads the same array again when
  // its turn comes.
  parents.push(second, third);
  third.once('close', (event) => event.preventDefault());
  third.close();
  await turn();
  await sayYes();
  // When the turn came on the first window, that was no longer the newest open one, so nothing was
  // shown and askOn chose again. The third is closing, which leaves the second.
  assert.deepEqual(shown(), [['moving', second.id]]);
  await sayYes();
  assert.deepEqual(
    await Promise.all([before, moving]),
    Array(2).fill({ kind: 'confirm', yes: true }),
  );

  // Now both parents given below are closed or closing, so the prompt is cancelled without a box.
  first.close();
  assert.deepEqual(await turns.askOn([first, third], 'devbox', prompt('x')), { kind: 'cancel' });
});

test("ssh's prompts queue with the application's questions, and ignore an early click", async (t) => {
  // A pause of the machine would otherwise make the early click a late one.
  const begun = Math.ceil(performance.now());
  t.mock.method(performance, 'now', () => begun + skippedMs);
  const questions = new HostQuestions();
  const window = new BaseWindow();
  const own = questions.ask(window, { message: '', detail: 'own' });
  const answer = new PromptTurns(questions).askOn([window], 'devbox', prompt('ssh'));
  await turn();
  assert.deepEqual(shown(), [['own', window.id]]);
  await sayYes();
  assert.equal((await own)?.response, 0);
  // The prompt's box opened when the first question was answered. Only 100 ms have passed since,
  // so this "Yes" is dropped and the prompt is open again below.
  await sayYes(100);
  assert.deepEqual(shown(), [['ssh', window.id]]);
  await sayYes();
  assert.deepEqual(await answer, { kind: 'confirm', yes: true });
});

test("a real ssh logs in with the user's answers", ON_LINUX, async () => {
  await using host = await SshHost.start({ passphrase: 'open sesame' });
  // With no known hosts, ssh has to ask whether to trust this one before it gets to the key.
  writeFileSync(host.path('known_hosts'), '');
  const turns = new PromptTurns(new HostQuestions());
  const parent = new BaseWindow();
  const ask = (asked: Omit<MarkedSshPrompt, 'hostPromptsMarked'>) =>
    turns.askOn([parent], 'box', { ...asked, hostPromptsMarked: true });
  await using client = new SshClient(host, { askpass: { nodeBinary: process.execPath, ask } });
  // Not awaited yet, since the connection can't finish before the questions below are answered.
  const connected = client.connection.connect();

  await until('a question', () => openBoxes.length);
  assert.equal(openBoxes[0]?.options.message, 'Trust box?');
  await sayYes();
  const promptWindow = () => BaseWindow.getAllWindows().find((window) => window !== parent);
  await until('the prompt', () => promptWindow()?.isVisible());
  const { webContents } = promptWindow() as BrowserWindow;
  const title = 'document.querySelector("h1").textContent';
  assert.equal(await webContents.executeJavaScript(title), 'Passphrase for key');
  // The page unlocks its field with a timer of its own, which skippedMs doesn't move, so this wait
  // takes real time.
  const isArmed = '!document.querySelector("input").readOnly';
  await until('an armed prompt', () => webContents.executeJavaScript(isArmed));
  await painted(webContents);
  await typeText('open sesame');
  await pressKeys('Enter');
  assert.match((await connected).url, /^https:/);
});
