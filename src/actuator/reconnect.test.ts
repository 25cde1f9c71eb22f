/*
 * Pins how the client waits after a lost stream: how long the delays are, which reason is read
 * from the error, and whether to retry at all. Random draws are passed in, so that each delay can
 * be given exactly. Errors are built with encoded details as a server would send them, including
 * empty and damaged ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BinaryWriter, WireType } from '@bufbuild/protobuf/wire';
import { Code, ConnectError } from '@connectrpc/connect';
import {
  Backoff,
  backoffDelayMs,
  connectErrorReason,
  DEFAULT_BACKOFF,
  decideReconnect,
} from './reconnect.ts';

function failure(code: Code, text: string, ...details: Uint8Array[]): ConnectError {
  const error = new ConnectError(text, code);
  for (const value of details) error.details.push({ type: 'google.rpc.ErrorInfo', value });
  return error;
}

/** An ErrorInfo with another field ahead of the reason. */
const errorInfo = (reason: string) =>
  new BinaryWriter()
    .tag(2, WireType.LengthDelimited)
    .string('domain')
    .tag(1, WireType.LengthDelimited)
    .string(reason)
    .finish();

// A draw of 0.5 leaves the delay as it is, while 0 takes a fifth off. The limit of 10,000 applies
// before the jitter, so a draw of 0 settles at 8000, and again after it, so a draw near 1 never
// gives 12,000.
test('delays grow up to the limit, jitter included, and start over after a reset', () => {
  for (const [draw, expected] of [
    [0, [800, 1600, 3200, 6400, 8000, 8000]],
    [0.5, [1000, 2000, 4000, 8000, 10_000, 10_000]],
    [0.999, [1200, 2399, 4798, 9597, 10_000, 10_000]],
  ] as const) {
    const backoff = new Backoff(DEFAULT_BACKOFF, () => draw);
    // `next` runs once for each expected number, in order, and each call advances the backoff.
    assert.deepEqual(
      expected.map(() => backoff.next()),
      expected,
    );
    backoff.reset();
    assert.equal(backoff.next(), expected[0]);
  }
  // 2 to the power of 5000 overflows to Infinity, yet the delay must stay finite.
  assert.equal(
    backoffDelayMs(5000, DEFAULT_BACKOFF, () => 0),
    8000,
  );
});

test("the server's reason is read from the error's details, else from its text", () => {
  // An empty reason is passed over for the next detail. Cutting two bytes off 'LONG' leaves a
  // field shorter than its stated length, so the text is used instead. There the reason must stand
  // as a whole word in capitals.
  for (const [error, expected] of [
    [failure(Code.Internal, 'ACTUATOR_REPLACED', errorInfo(''), errorInfo('WHY')), 'WHY'],
    [
      failure(Code.Internal, 'is ACTUATOR_REPLACED now', errorInfo('LONG').slice(0, -2)),
      'ACTUATOR_REPLACED',
    ],
    [failure(Code.Internal, 'xACTUATOR_REPLACED'), ''],
    [failure(Code.Internal, 'ACTUATOR_REPLACEd'), ''],
  ] as const) {
    assert.equal(connectErrorReason(error), expected);
  }
});

test('the wait after an ended stream depends on why it ended, and fixed waits do not advance the backoff', () => {
  // All rows share this backoff, so their order matters. Without jitter its delays are 1000, 2000
  // and 4000; the fixed waits and the stop between the first two use none of them up.
  const backoff = new Backoff({ ...DEFAULT_BACKOFF, jitter: 0 });
  const timing = { backoff, unimplementedRetryMs: 30_000, typeUnavailableRetryMs: 40_000 };
  const retry = (delayMs: number, reason: string, state = 'backoff') => ({
    action: 'retry',
    state,
    delayMs,
    reason,
  });
  // ACTUATOR_REPLACED stops the client when the call was aborted, but not when the service is
  // unimplemented: there the code outweighs the reason. An unknown reason is an ordinary retry.
  for (const [error, expected] of [
    [undefined, retry(1000, 'stream closed by server')],
    [
      failure(Code.Unimplemented, '', errorInfo('ACTUATOR_REPLACED')),
      retry(30_000, 'ActuatorService unimplemented', 'unimplemented'),
    ],
    [
      failure(Code.FailedPrecondition, '', errorInfo('ACTUATOR_PROTOCOL_MISMATCH')),
      retry(40_000, 'ACTUATOR_PROTOCOL_MISMATCH'),
    ],
    [
      failure(Code.Aborted, '', errorInfo('ACTUATOR_REPLACED')),
      { action: 'stop', reason: 'ACTUATOR_REPLACED' },
    ],
    [failure(Code.Aborted, '', errorInfo('ACTUATOR_NEW')), retry(2000, 'ACTUATOR_NEW')],
    [new Error('reset'), retry(4000, 'reset')],
  ] as const) {
    assert.deepEqual(decideReconnect(error, timing), expected);
  }
});
