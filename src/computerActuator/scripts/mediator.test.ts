/*
 * Drives a script mediator through its public calls with a fake executor, a frozen clock and a
 * recorded sleep, so no desktop, timer or script runs. A shared helper builds the mediator and
 * turns each answer into a short string or a plain result that the tests compare. The difference
 * they guard throughout is between an error, which a script may catch, and a kill, which ends it.
 * Beside the answers they check the actions that reached the executor and the ledger of completed
 * calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create } from '@bufbuild/protobuf';
import {
  type ComputerAction,
  ComputerActionType,
  ComputerResultSchema,
} from '../../actuator/proto/gen/computer_payload_pb.js';
import type { BatchOutput } from '../batch.ts';
import { failure } from '../errors.ts';
import type { ScriptRpcAnswer } from './contract.ts';
import { type ScriptMediatorOptions, ScriptRpcMediator, scriptCode } from './mediator.ts';

const blob = {
  name: 'screenshot',
  mimeType: 'image/png',
  data: new Uint8Array(),
  widthPx: 8,
  heightPx: 6,
};

/** A mediator whose calls all succeed, unless the test says otherwise. */
function mediate(options: Partial<ScriptMediatorOptions> = {}) {
  // Filled only by the default executor: a test that passes its own `exec` leaves this list empty.
  const actions: ComputerAction[] = [];
  const slept: number[] = [];
  const mediator = new ScriptRpcMediator({
    allowedAppIds: ['Example.Notes'],
    foreground: true,
    // The resolved id differs from the allowed one in case only, so calls pass only if ids are
    // compared without regard to case.
    resolveApp: async (app) => (app === 'Notes' ? 'example.notes' : undefined),
    exec: async (action) => {
      actions.push(action);
      return succeed();
    },
    // Time stands still, so a pause that depends on elapsed time comes out at its full,
    // predictable length.
    now: () => 1000,
    sleep: async (ms) => void slept.push(ms),
    ...options,
  });
  const call = async (method: string, params = {}) => brief(await mediator.onRpc(method, params));
  // Calls without an app would begin with a space; trimming gives `scroll ok`.
  const ledger = () =>
    mediator.completedOps().map(({ app, target, status }) => `${app} ${target} ${status}`.trim());
  return { mediator, call, actions, slept, ledger };
}

const succeed = (): BatchOutput => ({
  result: create(ComputerResultSchema, { ok: true, results: [{ ok: true }] }),
  blob,
});
const fail = (text: string): BatchOutput => ({
  result: create(ComputerResultSchema, { ...failure(text), results: [failure(text)] }),
});

/**
 * Keeps the kind of answer visible in the string, since the same message may arrive as an error or
 * as a kill.
 */
function brief(answer: ScriptRpcAnswer): unknown {
  if ('kill' in answer) return `kill ${answer.kill.message}`;
  return 'error' in answer ? `error ${answer.error.message}` : answer.result;
}

test('calls become actions, and the ledger never holds what was typed', async () => {
  const { call, actions, ledger } = mediate();
  await call('typeText', { text: 'pässword' });
  await call('drag', { x: 1.4, y: 2, toX: 3, toY: 4.5, modifiers: ['cmd', 'cmd'] });
  await call('scroll', { dy: 3 });
  await call('axSetValue', { ref: 's1:e1', text: '' });
  // Typed text is recorded by its length in characters: `pässword` gives 8, though it takes 9
  // bytes in UTF-8. Points are rounded, so 1.4 becomes 1 and 4.5 becomes 5. An empty text is valid
  // for `axSetValue`, unlike for `typeText`.
  assert.deepEqual(ledger(), ['8 chars ok', '1,2->3,5 ok', 'scroll ok', 's1:e1 ok']);
  assert.deepEqual(
    actions.map(({ type }) => ComputerActionType[type]),
    ['TYPE', 'DRAG', 'SCROLL', 'AX_SET_VALUE'],
  );
  assert.equal(actions[2]?.hasPoint, false);
});

test('a script learns which argument of its call is wrong', async () => {
  const cases: [string, object, string][] = [
    ['click', { x: '1', y: 2 }, 'x must be a number in -100000..100000'],
    ['scroll', { x: 1 }, 'y must be a number in -100000..100000'],
    ['axScroll', { ref: 'a', dx: 0.5 }, 'dx must be an integer'],
    ['sleep', { ms: 10001 }, 'ms must be a number in 0..10000'],
    ['typeText', { text: '' }, 'text must have 1..2000 characters'],
    ['axPress', { ref: 's1:e1 ' }, 'ref must be a valid string'],
    [
      'click',
      { x: 1, y: 1, modifiers: ['Cmd'] },
      'modifiers must be a list of cmd, shift, option, ctrl, fn',
    ],
  ];
  const { call, actions } = mediate();
  for (const [method, params, reason] of cases) {
    assert.equal(await call(method, params), `error INVALID_ARGUMENT: ${method}: ${reason}`);
  }
  assert.deepEqual(actions, []);
  const background = mediate({ foreground: false });
  const needs = 'click needs foreground: true on the desktop call';
  // The call has no coordinates either, yet the answer names the foreground: that check comes
  // before the arguments are validated.
  assert.equal(await background.call('click'), `kill FOREGROUND_NOT_DECLARED: ${needs}`);
});

test("a script's call reaches the very app that was checked, not another one of that name", async () => {
  const { call, actions, ledger } = mediate();
  await call('bindApp', { app: 'Notes' });
  await call('bindApp', { app: 'EXAMPLE.notes' });
  assert.match(
    String(await call('bindApp', { app: 'Mail' })),
    /^kill APP_NEEDS_PERMISSION: Mail is/,
  );
  assert.deepEqual(
    actions.map(({ app }) => app),
    ['example.notes', 'EXAMPLE.notes'],
  );
  const entries = ['example.notes Notes ok', 'EXAMPLE.notes EXAMPLE.notes ok'];
  // The refused app is in the ledger although no action was run for it.
  assert.deepEqual(ledger(), [...entries, 'Mail Mail APP_NEEDS_PERMISSION']);
  // A lookup that fails is an error the script may catch, whereas an app that isn't allowed kills
  // it.
  const busy = mediate({ resolveApp: () => Promise.reject(new Error('busy')) });
  assert.match(String(await busy.call('bindApp', { app: 'Notes' })), /^error APP_LOOKUP_FAILED: /);
});

test('a script may make a limited number of calls and screenshots', async () => {
  const { mediator, call, ledger } = mediate();
  // A name that every plain object inherits must not pass as a known method.
  assert.equal(await call('constructor'), 'kill PROTOCOL_VIOLATION: unknown script call');
  for (let i = 1; i <= 16; i++) {
    const name = `script_screenshot_${i}`;
    const seen = { name, index: i, widthPx: 8, heightPx: 6, appId: '' };
    assert.deepEqual(await call('screenshot'), seen);
  }
  assert.match(String(await call('screenshot')), /^kill SCREENSHOT_BUDGET_EXCEEDED: .* 16 /);
  // The refused 17th screenshot used up a call too, so 16 + 1 + 47 sleeps make 64. The unknown
  // call before them isn't counted.
  for (let i = 18; i <= 64; i++) assert.deepEqual(await call('sleep', { ms: i }), {});
  assert.match(String(await call('sleep')), /^kill OP_BUDGET_EXCEEDED: .* 64 calls$/);
  assert.equal(mediator.totalOps(), 64);
  assert.equal(ledger().length, 24);
  // Only the last 24 entries are kept while the total goes on counting: 64 - 24 + 1 = 41 is the
  // oldest one left.
  assert.deepEqual(mediator.completedOps()[0]?.seq, 41);
});

test('a script may catch failures until there are too many in a row', async () => {
  let text = 'STALE_REF: gone';
  const { call, ledger } = mediate({
    exec: async ({ type }) => (type === ComputerActionType.AX_PRESS ? fail(text) : succeed()),
  });
  const press = () => call('axPress', { ref: 's1:e1' });
  for (let i = 0; i < 8; i++) assert.equal(await press(), `error ${text}`);
  // A successful snapshot starts the count of failures again, so eight more are tolerated.
  await call('axSnapshot', { app: 'Notes' });
  for (let i = 0; i < 8; i++) await press();
  // A sleep succeeds without resetting the count; otherwise a script could retry forever by
  // pausing between failures. The next failure is the ninth and kills.
  await call('sleep', { ms: 0 });
  assert.match(String(await press()), /^kill TOO_MANY_CONSECUTIVE_ERRORS: more than 8 /);
  // The ledger keeps the call's own code, not that of the kill.
  assert.equal(ledger().at(-1), 's1:e1 STALE_REF');
  text = 'GEOMETRY_CHANGED: look again';
  assert.equal(await press(), `kill ${text}`);
});

// The method matters as well as the text: `Nothing changed` is translated for `axPress` but not
// for `clickRef`. A code without a translation comes back as it is, even one that is also an
// inherited property name.
test('failures get the codes that scripts know', () => {
  for (const [method, code, text, expected] of [
    ['click', 'APP_NOT_ALLOWED', '', 'APP_NEEDS_PERMISSION'],
    ['axPress', 'ACTION_FAILED', 'a Password field', 'SECURE_FIELD_REFUSED'],
    ['axPress', 'ACTION_FAILED', 'Nothing changed', 'SELECTION_UNCHANGED'],
    ['clickRef', 'ACTION_FAILED', 'Nothing changed', 'ACTION_FAILED'],
    ['axSelect', 'ACTION_FAILED', 'it broke', 'AX_ACTION_FAILED'],
    ['axSelect', 'ACTION_FAILED', 'has No Window', 'NO_WINDOW'],
    ['click', 'constructor', '', 'constructor'],
  ] as const) {
    assert.equal(scriptCode(method, code, text), expected);
  }
});

test('input calls keep a minimum time between them', async () => {
  const { call, slept } = mediate();
  await call('click', { x: 1, y: 1 });
  await call('axPress', { ref: 's1:e1' });
  await call('click', { x: 1, y: 1 });
  // Only the second click waits, for the full 30 ms as the clock hasn't moved; the `axPress`
  // between them causes no pause.
  assert.deepEqual(slept, [30]);
});

test('a call that outlives its script is listed once, and gets no result', async () => {
  const { promise, resolve } = Promise.withResolvers<BatchOutput>();
  const { mediator, call, ledger } = mediate({ exec: () => promise });
  // Not awaited, because the call can't finish before `resolve` below.
  const late = call('screenshot');
  const idle = mediator.idle();
  mediator.close();
  // Lists the call as interrupted while it is still pending. Its late success must then add
  // neither a second entry nor a screenshot.
  mediator.abandonInflight();
  resolve(succeed());
  assert.equal(await late, 'kill INTERRUPTED: the script ended');
  await idle;
  assert.equal(mediator.busy(), false);
  assert.equal(mediator.screenshots.length, 0);
  assert.deepEqual(ledger(), ['display INTERRUPTED']);
  assert.equal(await call('sleep'), 'kill INTERRUPTED: the script ended');
});
