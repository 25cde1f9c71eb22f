import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { create } from '@bufbuild/protobuf';
import { Code } from '@connectrpc/connect';
import { refusal } from '../../standins/languageServer/actuatorService.ts';
import { cleanUp, connect, payload, result, serve, viewer } from '../../test/actuator.ts';
import { until } from '../../test/until.ts';
import type { ActuatorClientOptions } from './contract.ts';
import type { ClientHost } from './link.ts';
import { ActuatorRequestSchema } from './proto/gen/actuator_pb.js';
import { Requests } from './requests.ts';

afterEach(cleanUp);

const DAY_MS = 86_400_000;

/**
 * `serverAheadMs` shifts the server's clock. The ack reports that time, from which the
 * registration derives its clock skew, and the deadlines below are given on the same clock.
 */
async function start(options?: Partial<ActuatorClientOptions>, serverAheadMs = 0) {
  const { ls, port } = await serve();
  const serverTimeUnixMs = BigInt(Date.now() + serverAheadMs);
  ls.ack = { actuatorTypeCompatible: true, serverTimeUnixMs };
  const { client, log } = connect(() => port, options);
  const { handler, contexts } = viewer();
  client.register(handler);
  client.start();
  const { session } = await ls.next('subscribe');
  // Request ids must differ from the one before: `until` looks at the latest context, so a
  // repeated id would return the old context at once. Without `dueInMs` the deadline is 0, which
  // stands for none.
  const request = async (requestId: string, dueInMs?: number) => {
    const deadlineUnixMs = BigInt(dueInMs ? Date.now() + serverAheadMs + dueInMs : 0);
    session.request({ requestId, deadlineUnixMs, payload });
    await until('the request', () => contexts.at(-1)?.requestId === requestId);
    return contexts.at(-1)!;
  };
  return { ls, client, log, request };
}

test("a request is given up at its deadline by the server's clock, and may still be answered", async () => {
  const { ls, request } = await start({}, 5 * DAY_MS);
  const later = await request('later', DAY_MS);
  // The deadline is 5 days and 30 ms ahead of the local clock. Only with the skew subtracted does
  // it pass after 30 ms.
  const context = await request('soon', 30);
  await until('the end of the request', () => context.abandoned);
  assert.equal(later.abandoned, false);
  assert.equal(context.signal.reason.message, 'request deadline exceeded');
  assert.deepEqual(await context.fulfill(result('late')), { status: 'delivered' });
  assert.equal((await ls.next('fulfill')).message.outcome.case, 'payload');
});

test('a deadline that is longer than any timer does not pass at once', async () => {
  const { request } = await start();
  // 100 days are 8,640,000,000 ms, more than the 2,147,483,647 ms that a Node timer can hold. Node
  // would fire such a timer after 1 ms, so a wait of 20 ms is enough to notice it.
  const context = await request('far', 100 * DAY_MS);
  await new Promise((resolve) => setTimeout(resolve, 20));
  assert.equal(context.abandoned, false);
  assert.deepEqual(await context.fulfill(result('')), { status: 'delivered' });
});

test('without a deadline a request has two minutes, and is forgotten half a minute later', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const { handler, contexts } = viewer();
  const log: string[] = [];
  const logger = { warn: (line: string) => log.push(line), debug() {} };
  const requests = new Requests({
    host: { logger } as unknown as ClientHost,
    handler,
    label: 'desk',
    active: true,
    unsubscribed: false,
    sessionToken: 'session',
    limits: undefined,
    clockSkewMs: 0,
  });
  const request = create(ActuatorRequestSchema, { requestId: 'r1', payload });
  requests.dispatch(request);
  t.mock.timers.tick(119_999);
  assert.equal(contexts[0]?.abandoned, false);
  t.mock.timers.tick(1);
  assert.equal(contexts[0]?.abandoned, true);
  t.mock.timers.tick(29_999);
  // At 149,999 ms the request is past its deadline but still remembered, so the same id counts as
  // a duplicate and doesn't reach the handler.
  requests.dispatch(request);
  assert.equal(contexts.length, 1);
  t.mock.timers.tick(1);
  assert.deepEqual(log, ['desk request r1 was never fulfilled']);
  // At 150,000 ms the id is forgotten, and the same request is handed out as a new one.
  requests.dispatch(request);
  assert.equal(contexts.length, 2);
});

test('delivery is retried until the deadline or the stop, whichever comes first', async () => {
  // Two retries without a wait, one beyond the deadline, and one whose wait the stop must end.
  const draws = [0, 0, 1, 0.01];
  const { ls, client, log, request } = await start({
    backoff: { initialMs: 10 * DAY_MS, maxMs: 10 * DAY_MS, jitter: 1 },
    // With a jitter of 1 the delay is 10 days times twice the draw, capped at 10 days. A draw of 0
    // gives no wait, 1 gives 10 days, and 0.01 gives 0.2 days, which is within the one-day
    // deadline.
    random: () => draws.shift() ?? 0,
  });
  // Unavailable isn't among the terminal codes, so the client keeps trying to deliver.
  ls.onCall = ({ call }) => {
    if (call === 'fulfill') throw refusal(Code.Unavailable, '');
  };
  const attempts = () => ls.journal.filter(({ call }) => call === 'fulfill').length;
  const first = await request('first', DAY_MS);
  assert.deepEqual(await first.fulfill(result('')), { status: 'expired' });
  // The first try and two immediate retries. The third delay would end after the deadline, so the
  // answer expires without that wait.
  assert.equal(attempts(), 3);
  assert.ok(log.includes('computer_viewer/desk Fulfill first not delivered before its deadline'));

  const second = await request('second', DAY_MS);
  const answered = second.fulfill(result(''));
  // Three attempts belong to the first request. The fourth is the second request's only one, which
  // then waits 0.2 days until `stop` ends it.
  await until('four attempts', () => attempts() === 4);
  await client.stop();
  assert.deepEqual(await answered, { status: 'stopped' });
});
