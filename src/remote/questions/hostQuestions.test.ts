/*
 * Checks how questions queue on a window, when their answers count and what ends them, using
 * simulated message boxes. The clock stands still unless a test moves it, so the limit of 500 ms
 * can be tested to the millisecond. Each test gets a new window and has to leave no box open.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { app, BaseWindow } from 'electron';
import { openBoxes } from '../../../shell/testing/index.ts';
import { queueBox, showBox } from '../../windows/showBox.ts';
import { HostQuestions } from './hostQuestions.ts';

const box = (message: string) => ({ message, buttons: ['Yes', 'No'], cancelId: 1 });
const shown = () => openBoxes.map(({ options }) => options.message);

// Without a listener, the process would quit with the last window.
app.on('window-all-closed', () => {});

let window: BaseWindow;
let questions: HostQuestions;
let now: number;

beforeEach(() => {
  now = 1000;
  mock.method(performance, 'now', () => now);
  window = new BaseWindow();
  questions = new HostQuestions();
});
afterEach(() => {
  if (!window.isDestroyed()) window.destroy();
  mock.restoreAll();
  assert.deepEqual(shown(), []);
});

/** Presses "Yes" in the open box, the given time after it has opened. */
async function pressAfter(ms: number): Promise<void> {
  now += ms;
  openBoxes[0]?.answer(0);
  await turn();
}

test('the boxes of a window open one after another, and each ignores answers at first', async () => {
  const answers = [questions.ask(window, box('first')), questions.ask(window, box('second'))];
  assert.deepEqual([shown(), questions.isBusy(window)], [['first'], true]);
  await pressAfter(500);
  assert.deepEqual(shown(), ['second']);
  // The second box opened at 1500, when the first was answered. This press comes at 1999, one
  // millisecond too early, so its answer is undefined.
  await pressAfter(499);
  const [first, second] = await Promise.all(answers);
  assert.deepEqual([first?.response, second], [0, undefined]);
  assert.equal(questions.isBusy(window), false);
});

test("the application's own boxes take turns with a host's questions", async () => {
  const answers = [showBox(window, box('own')), questions.ask(window, box("the host's"))];
  const last = showBox(window, box('last'));
  assert.deepEqual(shown(), ['own']);
  // The application's own box has no waiting time, so an answer after 0 ms counts.
  await pressAfter(0);
  assert.deepEqual(shown(), ["the host's"]);
  await pressAfter(500);
  assert.deepEqual(shown(), ['last']);
  window.destroy();
  // Destroying the window ends its last box with the cancelId, 1.
  assert.deepEqual([await answers[0], await last], [0, 1]);
});

test('a question that appears late, or again with its window, ignores answers from then on', async () => {
  for (const event of ['sheet-begin', 'restore', 'show']) {
    const answer = questions.ask(window, box(event));
    // Far past the limit, so the answer would count if time ran from the question. The event
    // restarts it, and 499 ms later is too early again.
    now += 10_000;
    window.emit(event);
    await pressAfter(499);
    assert.equal(await answer, undefined, event);
  }
});

test('questions end without an answer when their window closes', async () => {
  const waiting = [questions.ask(window, box('shows')), questions.ask(window, box('waits'))];
  // The window survives, so the questions must end at the attempt to close, not at the
  // destruction.
  window.once('close', (event) => event.preventDefault());
  window.close();
  assert.deepEqual(await Promise.all(waiting), [undefined, undefined]);
  await turn();
  assert.deepEqual([shown(), questions.isBusy(window)], [[], false]);

  // This path emits only "closed", so it covers the other listener.
  const other = questions.ask(window, box('on a window that is destroyed'));
  window.destroy();
  assert.equal(await other, undefined);
  // A window that is already closing gets no box at all.
  const ofClosing = new HostQuestions(() => true).ask(new BaseWindow(), box('late'));
  assert.equal(await ofClosing, undefined);
});

test('an abort signal ends a question, also while that is queued', async () => {
  const first = questions.ask(window, box('first'));
  const signals = [new AbortController(), new AbortController()];
  const waiting = signals.map(({ signal }) => questions.ask(window, { ...box('x'), signal }));
  signals[0]?.abort();
  // Resolves while the first box is still open: an aborted question doesn't wait for its turn.
  assert.equal(await waiting[0], undefined);
  await pressAfter(500);
  assert.equal((await first)?.response, 0);
  // The aborted question still holds its place in the queue and is skipped when its turn comes, so
  // the next needs another turn to open.
  await turn();
  assert.deepEqual(shown(), ['x']);
  signals[1]?.abort();
  assert.equal(await waiting[1], undefined);
  assert.equal(questions.isBusy(window), false);
  assert.equal(
    await questions.ask(window, { ...box('x'), signal: AbortSignal.abort() }),
    undefined,
  );
});

test('a box or listener that fails delays no other question', async (t) => {
  const log = t.mock.method(console, 'warn', () => {});
  const heard: BaseWindow[] = [];
  // Added first, so that the listener below is only heard if the loop goes on after this failure.
  questions.onBeforeAsk(() => {
    throw new Error('closing a menu failed');
  });
  const stop = questions.onBeforeAsk((each) => heard.push(each));
  const failing = queueBox(window, () => {
    throw new Error('no box');
  });
  const answer = questions.ask(window, box('next'));
  // The failure reaches the caller of that box alone, and the queue moves on to the question.
  await assert.rejects(failing, { message: 'no box' });
  await turn();
  stop();
  await pressAfter(500);
  assert.equal((await answer)?.response, 0);
  // One call and one warning, as listeners run for the question but not for the box that was
  // queued directly.
  assert.deepEqual([heard, log.mock.callCount()], [[window], 1]);
});
