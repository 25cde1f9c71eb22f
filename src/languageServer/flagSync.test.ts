/*
 * Checks how the server's flags are copied to the main store, mostly without a server: `start`
 * gives the sync a fetch function whose promises stay open until the test answers them, and a
 * plain object as its store. The sync sends its first request at once, so `calls` can be read
 * right after `start`. One test fetches from a scripted server instead, and the last one checks
 * how override, environment and stored flag rank.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ScriptedServer } from '../../standins/languageServer/scriptedServer.ts';
import { evaluateRemoteControlBrowserStreamEnabled } from '../store/flags.ts';
import type { Changes, Items } from '../store/storageManager.ts';
import { fetchKestrowFlags, parseKestrowBoolFlag, startKestrowFlagSync } from './flagSync.ts';

const STACK = 'enable-wcv-three-layer-stack';
const STREAM = 'enable-remote-control-hub-browser-stream';
const CUA = 'enable-vmr-hub-cua-macos';

/**
 * Holds an unrelated entry even without arguments. An empty list would count as no answer, while
 * this one says that the flags are off.
 */
const snapshot = (...flags: string[]) => ({
  experimentConfig: {
    experiments: [{ keyString: 'other' }, ...flags.map((keyString) => ({ keyString }))],
  },
});
/**
 * Pending promise callbacks run before `setImmediate` fires, so an answer has reached the store by
 * then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/** A flag sync whose requests the test answers, and its store. */
function start(items: Items = {}, port = 1) {
  const calls: { port: number; signal: AbortSignal; answer: (body?: unknown) => void }[] = [];
  const sync = startKestrowFlagSync({
    port,
    csrfToken: 'admin',
    storageManager: {
      getItems: async () => ({ ...items }),
      updateItems: async (changes: Changes) => void Object.assign(items, changes),
    },
    fetchFlags: (calledPort, _token, signal) =>
      new Promise((answer) => calls.push({ port: calledPort, signal, answer })),
  });
  const answer = async (body?: unknown) => {
    calls.at(-1)?.answer(body);
    await settled();
  };
  return { items, calls, sync, answer };
}

test('a flag that is off is stored only if it was stored before, or always has to be', async () => {
  // Name, stored flags, answer, expected store. STREAM is off in the first and third case, but
  // turns to 'false' only in the third, where it was stored.
  const cases: [string, Items, unknown, Items][] = [
    ['only one flag is created while off', {}, snapshot(), { [STACK]: 'false' }],
    ['a flag that is on', {}, snapshot(STACK, CUA), { [STACK]: 'true', [CUA]: 'true' }],
    [
      'flags turned off',
      { [STACK]: 'true', [STREAM]: 'true' },
      snapshot(),
      { [STACK]: 'false', [STREAM]: 'false' },
    ],
    ['an empty snapshot tells nothing', { [STREAM]: 'true' }, {}, { [STREAM]: 'true' }],
    ['neither does a failure', { [STREAM]: 'true' }, undefined, { [STREAM]: 'true' }],
  ];
  for (const [name, stored, body, expected] of cases) {
    const { items, answer, sync } = start(stored);
    await answer(body);
    assert.deepEqual(items, expected, name);
    sync.dispose();
  }
});

test('only an absent or false "disabled" leaves a flag on', () => {
  const read = (entry: object) =>
    parseKestrowBoolFlag({ experimentConfig: { experiments: [null, entry] } }, 'f');
  assert.equal(read({ keyString: 'f' }), true);
  assert.equal(read({ keyString: 'f', disabled: false }), true);
  assert.equal(read({ keyString: 'f', disabled: null }), false);
  assert.equal(read({ keyString: 'f', disabled: true }), false);
  assert.equal(parseKestrowBoolFlag({ experimentConfig: { experiments: [] } }, 'f'), undefined);
});

test('refreshes during a poll share one further poll', async () => {
  const { calls, sync, answer } = start();
  // The first poll is still open. One refresh queues a poll behind it and the other two get the
  // same promise, hence two requests in all.
  const refreshes = [sync.refresh(), sync.refresh(), sync.refresh()];
  assert.equal(calls.length, 1);
  await answer(snapshot());
  assert.equal(calls.length, 2);
  await answer(snapshot());
  await Promise.all(refreshes);
  assert.equal(calls.length, 2);
  sync.dispose();
});

test('a refresh that finds no flags is repeated once, unless flags come in between', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const { calls, sync, answer } = start();
  await answer(snapshot());
  void sync.refresh();
  await answer();
  t.mock.timers.tick(3500);
  assert.equal(calls.length, 3);
  await answer();
  t.mock.timers.tick(10_000);
  assert.equal(calls.length, 3);

  void sync.refresh();
  await answer();
  // Cancels the timer that the failed refresh before it has set. Its own answer brings flags, so
  // it sets none.
  void sync.refresh();
  await answer(snapshot());
  t.mock.timers.tick(10_000);
  assert.equal(calls.length, 5);
  // The mocked clock goes from 23.5 s to 83.5 s, past the regular poll at 60 s and short of the
  // next at 120 s.
  t.mock.timers.tick(60_000);
  assert.equal(calls.length, 6);
  sync.dispose();
});

test('a new port aborts the request to the old one, and late flags of the old server are dropped', async () => {
  const { calls, items, sync, answer } = start();
  // Queues a poll behind the open one. The port change ends both: once the old request is
  // answered, the queued poll sends nothing, so port 1 appears only once.
  void sync.refresh();
  sync.onPortChanged(2);
  assert.equal(calls[0]?.signal.aborted, true);
  calls[0]?.answer(snapshot(CUA));
  await settled();
  assert.deepEqual(items, {});
  assert.deepEqual(
    calls.map(({ port }) => port),
    [1, 2],
  );

  // Port 0 ends the polls of port 2, whose late answer then changes nothing. After `dispose` even
  // a new port and a refresh send no request.
  sync.onPortChanged(0);
  await answer(snapshot(CUA));
  sync.dispose();
  sync.onPortChanged(3);
  await sync.refresh();
  assert.deepEqual([calls.length, items], [2, {}]);
});

test('the server gives its flags for the admin token', async () => {
  using server = new ScriptedServer({ flags: [STREAM] });
  Object.assign(process.env, server.env);
  const child = server.start({ VELMORA_SERVER_CSRF_TOKEN: 'admin' });
  const { port } = await server.next('port');
  const { signal } = new AbortController();
  const body = await fetchKestrowFlags(port, 'admin', signal);
  assert.equal(parseKestrowBoolFlag(body, STREAM), true);
  assert.equal(await fetchKestrowFlags(port, 'wrong', signal), undefined);
  child.kill();
});

test("the browser stream follows the developer's override, else the environment variable, else the flag", () => {
  const overrides = (value: unknown) => ({
    'tarrow.developer.customFlagOverrides': JSON.stringify({ [STREAM]: value }),
  });
  const env = { VMR_ENABLE_RC_BROWSER_STREAM: '1' };
  // Stored items, environment, packaged, expected. An override counts only as a boolean: the text
  // 'false' and unparsable JSON fall through to the stored flag. The variable works only in an
  // unpackaged application. A stored flag is on as true or 'true', but not as 'TRUE'.
  const cases: [Record<string, unknown>, NodeJS.ProcessEnv, boolean, boolean][] = [
    [{ [STREAM]: 'true', ...overrides(false) }, env, false, false],
    [overrides(true), {}, true, true],
    [{ [STREAM]: 'true', ...overrides('false') }, {}, true, true],
    [{ [STREAM]: 'true', 'tarrow.developer.customFlagOverrides': '{' }, {}, true, true],
    [{}, env, false, true],
    [{}, env, true, false],
    [{ [STREAM]: true }, {}, true, true],
    [{ [STREAM]: 'TRUE' }, {}, true, false],
  ];
  for (const [items, environment, packaged, expected] of cases) {
    const isOn = evaluateRemoteControlBrowserStreamEnabled(items, environment, packaged);
    assert.equal(isOn, expected, JSON.stringify(items));
  }
});
