/*
 * Runs `ToolCalls` against a fake debugger connection that holds back the reply to
 * `WebMCP.invokeTool`. Each test so decides whether an answer or a cancellation comes before or
 * after the invocation id. Outcomes are read from the promise of `run`, and effects on the page
 * from the recorded command names. The last test checks `parseToolCall` alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Debugger } from 'electron';
import { failure } from './failures.ts';
import { parseToolCall, ToolCalls } from './toolCalls.ts';

/** Starts a call. Chromium's reply, which gives the call's invocation its id, comes when the test calls `name`. */
function startCall() {
  const sent: string[] = [];
  let name = (_invocationId?: string) => {};
  const connection = {
    sendCommand(method: string) {
      sent.push(method.split('.')[1]!);
      if (method !== 'WebMCP.invokeTool') return Promise.resolve({});
      return new Promise((resolve) => {
        // Until `run` has sent the command, `name` does nothing.
        name = (invocationId) => resolve({ invocationId });
      });
    },
  };
  const calls = new ToolCalls(connection as unknown as Debugger);
  const call = parseToolCall({ callId: '1', name: 'add', argsJson: '{}' })!;
  return { calls, sent, result: calls.run('frame', call, 7), name: (id?: string) => name(id) };
}

test('a tool may answer before its invocation id is known', async () => {
  const { calls, result, name } = startCall();
  // While a reply is awaited, both answers are stored by id, and only the one for `a` may settle
  // the call.
  calls.onResponded({ invocationId: 'other', status: 'Error' });
  calls.onResponded({ invocationId: 'a', status: 'Completed', output: 0 });
  name('a');
  assert.deepEqual(await result, { ok: true, resultJson: '0' });
});

test('a call that is cancelled before its invocation id is known is cancelled in the page later', async () => {
  const { calls, sent, result, name } = startCall();
  // Owner 8 didn't make the call. Owner 7 succeeds just once, as settling removes the call from
  // the pending ones.
  assert.deepEqual(
    [calls.cancel('1', 8), calls.cancel('1', 7), calls.cancel('1', 7)],
    [false, true, false],
  );
  assert.deepEqual(await result, failure('CANCELLED', 'Tool call cancelled'));
  assert.deepEqual(sent, ['invokeTool']);
  name('a');
  // The reply is handled in a promise callback, which has run before an immediate does.
  await new Promise(setImmediate);
  assert.deepEqual(sent, ['invokeTool', 'cancelInvocation']);

  const second = startCall();
  const reason = failure('NAVIGATED', 'gone');
  // Unlike `cancel`, this doesn't mark the call as cancelled, so the late id sends no
  // `cancelInvocation`.
  second.calls.failAll(reason);
  second.name('b');
  assert.deepEqual(await second.result, reason);
  assert.deepEqual(second.sent, ['invokeTool']);
});

test('each answer of a tool becomes a result or a failure', async () => {
  // The long output gains two quotes as JSON: 65,537 bytes, one over the limit.
  const cases: [response: object, result: object][] = [
    [{ status: 'Completed' }, { ok: true, resultJson: 'null' }],
    [
      { status: 'Completed', output: 'x'.repeat(65_535) },
      failure('INVALID_RESULT', 'Tool result exceeds 64 KiB'),
    ],
    [{ status: 'Canceled' }, failure('CANCELLED', 'Tool invocation was cancelled')],
    [{ status: 'Error' }, failure('TOOL_EXECUTION_ERROR', 'Tool execution failed')],
    [
      { status: 'Error', errorText: 'x'.repeat(3_000) },
      failure('TOOL_EXECUTION_ERROR', 'x'.repeat(2_048)),
    ],
  ];
  for (const [response, expected] of cases) {
    const { calls, result, name } = startCall();
    name('a');
    // Lets the id arrive first, so that the answer finds the pending call instead of being stored.
    await new Promise(setImmediate);
    calls.onResponded({ invocationId: 'a', status: 'Error', ...response });
    assert.deepEqual(await result, expected);
  }
  const { result, name } = startCall();
  name();
  assert.deepEqual(await result, failure('TOOL_EXECUTION_ERROR', 'Invocation failed'));
});

test('a tool call needs an id, a name and an object of arguments', () => {
  const call = { callId: '1', name: 'add', argsJson: '{"a":1}' };
  // Fractions are dropped before the clamp to 1 to 120,000. A numeric string counts as no number
  // and gets the default.
  const timeouts: [given: unknown, used: number][] = [
    [0, 1],
    [2.9, 2],
    [1e6, 120_000],
    ['5', 30_000],
    [Number.NaN, 30_000],
  ];
  for (const [timeoutMs, used] of timeouts) {
    assert.equal(parseToolCall({ ...call, timeoutMs })?.timeoutMs, used);
  }
  // The long object has 8 characters around its 65,529, which makes it one byte too big.
  const args = ['[]', 'null', '{', `{"a":"${'x'.repeat(65_529)}"}`, 5];
  const wrong = [...args.map((argsJson) => ({ argsJson })), { callId: '' }, { name: 1 }];
  for (const part of wrong) assert.equal(parseToolCall({ ...call, ...part }), undefined);
  assert.equal(parseToolCall(null), undefined);
});
