/*
 * Runs `DesktopHelper` against real child processes that hang, end, write odd output or can't be
 * started. `start` builds a helper, collects its log lines and reported exits, and gives a `run`
 * that sends the program code by which it misbehaves. Helpers are stopped after the test that made
 * them. A test that mocks timers must do so before the call whose timer it controls.
 */
import assert from 'node:assert/strict';
import { after, afterEach, test } from 'node:test';
import { DesktopPrograms } from '../../../standins/desktop/program.ts';
import { isRunning } from '../../../test/processes.ts';
import { until } from '../../../test/until.ts';
import { DesktopHelper, type DesktopHelperOptions } from './desktopHelper.ts';

const programs = new DesktopPrograms();
after(() => programs[Symbol.dispose]());
const helpers: DesktopHelper[] = [];
afterEach(() => {
  for (const helper of helpers.splice(0)) helper.stop();
});

function start(options: Partial<DesktopHelperOptions> = {}) {
  const log: string[] = [];
  const exits: string[] = [];
  const helper = new DesktopHelper({
    binaryPath: programs.helper,
    log: (line) => log.push(line),
    ...options,
  });
  helpers.push(helper);
  helper.onExit((how) => exits.push(how));
  /** Has the program run code by which it misbehaves. */
  const run = (code: string, timeoutMs?: number) => helper.call('run', { code }, timeoutMs);
  return { helper, log, exits, run };
}

const HANG = 'return new Promise(() => {})';
/** Code that ends once another call runs `globalThis.NAME()`. */
const endsBy = (name: string) =>
  `return new Promise((resolve) => { globalThis.${name} = () => resolve(); })`;

test('each call gets its own reply, whatever else the helper writes', async () => {
  const { helper, log, run } = start();
  const heard: unknown[] = [];
  // An emitter uses `newListener` itself, and `onExit` listens for `exit`. Without the prefix that
  // `onEvent` adds, the program's events would mix with those.
  for (const name of ['exit', 'odd', 'newListener']) {
    helper.onEvent(name, (event) => heard.push(event));
  }
  // This call has id 1 and stays open while the second is answered. JSON leaves U+2028 unescaped,
  // so lines must be split at newlines alone.
  const slow = run(
    `return new Promise((resolve) => setTimeout(resolve, 30, { text: 'a\u2028b' }))`,
  );
  // The string id and the unknown id 99 match no open call and are dropped without a log line. The
  // last line bears the slow call's id, but its `event` field makes it an event.
  const lines = ['[]', 'nonsense', '{"id":"1"}', '{"id":99,"ok":true}', '{"event":"error","id":1}'];
  const said = await run(
    `for (const line of ${JSON.stringify(lines)}) globalThis.process.stdout.write(line + '\\n');
     for (const event of ['exit', 'odd', 'newListener']) say({ event, id: 1 });`,
  );
  assert.deepEqual(said, { id: 2, ok: true });
  assert.deepEqual(await slow, { id: 1, ok: true, text: 'a\u2028b' });
  assert.deepEqual(
    heard,
    ['exit', 'odd', 'newListener'].map((event) => ({ event, id: 1 })),
  );
  assert.deepEqual(log.slice(1), [
    '[DesktopHelper] non-object line: []',
    '[DesktopHelper] bad line: nonsense',
    '[DesktopHelper] helper error event: {"event":"error","id":1}',
  ]);
});

test('a helper that hangs is replaced, and all its calls fail', async () => {
  const { helper, exits, run } = start();
  const late = run(HANG, 300);
  // This call waits for its turn, so its timeout doesn't mean that the helper hangs.
  const other = run(HANG, 100);
  assert.equal((await late).error, "ACTION_FAILED: helper op 'run' timed out after 300ms");
  assert.equal(helper.running, false);
  // The killed process may not have ended yet. This call gives it up at once, which fails `other`,
  // and starts a new one. Ids count on, hence 3.
  assert.deepEqual(await run('return { text: "new" }'), { id: 3, ok: true, text: 'new' });
  assert.equal((await other).error, 'ACTION_FAILED: helper exited (code=null, signal=SIGKILL)');
  assert.deepEqual(exits, ['code=null, signal=SIGKILL']);
});

test('a request has all of its time once the earlier ones are served', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const { run } = start();
  const earlier = run(endsBy('first'));
  const later = run(endsBy('second'), 1200);
  // All 1200ms of `later` pass while `earlier` is still open, so its timer can't have started yet.
  // It starts once `earlier` is settled, at 1200 or later, and the next tick stops 1ms short of
  // its end.
  t.mock.timers.tick(1200);
  void run('globalThis.first()');
  assert.equal((await earlier).ok, true);
  t.mock.timers.tick(1199);
  void run('globalThis.second()');
  assert.equal((await later).ok, true);
});

test('a helper that does not answer an abort is killed, however long its work may take', async () => {
  const { helper, run } = start();
  // The endless loop keeps the program from reading the abort. An abort's timer doesn't wait for
  // its turn, so 300ms decide here and not the 20 seconds of `work`.
  const work = run('for (;;);');
  assert.match(String((await helper.call('abort', {}, 300)).error), /timed out after 300ms$/);
  assert.match(String((await work).error), /helper exited \(code=null, signal=SIGKILL\)/);
});

test('a helper is not killed because the computer has slept', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { run } = start();
  const work = run(endsBy('wake'), 700);
  const { now } = Date;
  // The clock jumps an hour past a timer due after 700ms, far more than the allowed lag of 1000ms.
  // So the timer starts anew instead of killing the program.
  t.mock.method(Date, 'now', () => now() + 3_600_000);
  t.mock.timers.tick(700);
  void run('globalThis.wake()');
  assert.equal((await work).ok, true);
});

test('a helper that writes an endless line is killed', async () => {
  const { run } = start();
  const endless = `const more = 'x'.repeat(2 ** 20);
    const write = () => globalThis.process.stdout.write(more, write);
    write(); ${HANG}`;
  assert.match(String((await run(endless)).error), /helper exited \(code=null, signal=SIGKILL\)/);
});

test('a helper that ends is started again, after longer and longer waits until it is ready', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const failing = start({ binaryPath: '/bin/false' });
  failing.helper.start();
  for (const delay of [500, 1000, 2000]) {
    await until('a restart', () => failing.log.at(-1)?.endsWith(`restarting in ${delay}ms`));
    t.mock.timers.tick(delay);
  }
  assert.equal(failing.exits[0], 'code=1, signal=null');

  const { log, run } = start();
  // The mocked restart timer isn't advanced here, so the second call starts the program itself.
  // The delay is 500ms again, not 1000ms, because a `ready` event has reset it.
  for (const _ of [1, 2]) {
    const { error } = await run('globalThis.process.exit(3)');
    assert.equal(error, 'ACTION_FAILED: helper exited (code=3, signal=null)');
    assert.match(log.at(-1) ?? '', /restarting in 500ms$/);
  }
});

test('a program that cannot be started fails its calls and is not tried again', async () => {
  // `spawn` throws for the second path.
  for (const binaryPath of ['/missing', '/\0']) {
    const { helper, log, exits } = start({ binaryPath });
    const replies = await Promise.all([helper.call('a'), helper.call('b')]);
    for (const { ok, error } of replies) {
      assert.equal(ok, false);
      assert.match(String(error), /^ACTION_FAILED: helper spawn error: /);
    }
    // Both calls share one attempt, which logs the spawning and the error. A failed start sets no
    // restart timer and isn't reported as an exit.
    assert.equal(log.length, 2);
    assert.deepEqual(exits, []);
    await assert.rejects(helper.probe(), /helper spawn error/);
  }
});

test('a helper that is stopped ends and is not started again', async () => {
  const { helper, exits, run } = start();
  const waiting = run(HANG);
  const { pid } = await run('return { pid: globalThis.process.pid }');
  helper.stop();
  helper.start();
  for (const { error } of [await waiting, await helper.call('probe')]) {
    assert.equal(error, 'ACTION_FAILED: desktop helper stopped');
  }
  await until('the end of the program', () => !isRunning(Number(pid)));
  assert.deepEqual([helper.running, helper.started, exits], [false, true, []]);
});

test('media that a helper does not read is dropped', async () => {
  const { helper, run } = start({ mediaOut: true });
  const part = new Uint8Array(2 ** 20);
  assert.equal(helper.writeMedia(part), false);
  await run('');
  // Nothing drains between these synchronous calls, so the backlog before them is 0, 1, 2 and then
  // 3 MiB. Only more than 2 MiB is too much, so three parts pass.
  const taken = Array.from({ length: 6 }, () => helper.writeMedia(part));
  assert.deepEqual(taken, [true, true, true, false, false, false]);
});
