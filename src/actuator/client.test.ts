import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { anyPack } from '@bufbuild/protobuf/wkt';
import { Code } from '@connectrpc/connect';
import { refusal } from '../../standins/languageServer/actuatorService.ts';
import { cleanUp, connect, hello, payload, result, serve, viewer } from '../../test/actuator.ts';
import { until } from '../../test/until.ts';
import type { FulfillResult, RequestContext } from './contract.ts';
import { ActuatorErrorCode, ActuatorStatus } from './proto/gen/actuator_pb.js';
import {
  ComputerViewerHelloSchema,
  ComputerViewerRequestSchema,
  ComputerViewerResultSchema,
} from './proto/gen/computer_viewer_pb.js';

afterEach(cleanUp);

test('a request reaches its handler once, and one answer goes back', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const settled = Promise.withResolvers<FulfillResult>();
  const { handler, events } = viewer({
    onRequest(_request, context) {
      settled.resolve(context.fulfill(result('sdp')));
      assert.throws(() => context.fail(ActuatorErrorCode.BUSY, ''), {
        message: 'request r1 was already fulfilled',
      });
    },
  });
  client.register(handler);
  client.start();

  const { message: subscribe, session } = await ls.next('subscribe');
  assert.equal(subscribe.protocolVersion, 1);
  assert.equal(subscribe.clientName, 'test');
  session.request({ requestId: 'r1', payload });
  const { message, header } = await ls.next('fulfill');
  assert.equal(message.sessionToken, session.token);
  assert.deepEqual(message.outcome, {
    case: 'payload',
    value: anyPack(ComputerViewerResultSchema, result('sdp')),
  });
  assert.equal(header.get('x-parlune-csrf-token'), 'admin-token');
  assert.equal(header.get('content-type'), 'application/proto');
  assert.deepEqual(await settled.promise, { status: 'delivered' });
  assert.equal(ls.journal.filter(({ call }) => call === 'fulfill').length, 1);
  assert.deepEqual(events, []);
});

test('a request survives the server: sent again, it is answered on the new session', async () => {
  const first = await serve();
  let { port } = first;
  const { client } = connect(() => port);
  const { handler, contexts, events } = viewer();
  client.register(handler);
  client.start();
  const { session } = await first.ls.next('subscribe');
  session.request({ requestId: 'r1', payload });
  await until('a request', () => contexts.length === 1);

  // While the first server runs, the second can't get its port.
  const second = await serve();
  await first.close();
  port = second.port;
  client.onPortChanged();
  const { session: next } = await second.ls.next('subscribe');
  next.request({ requestId: 'r1', payload, attempt: 2 });
  next.request({ requestId: 'r2', payload });
  await until('a second request', () => contexts.length === 2);
  assert.deepEqual(await contexts[0]?.fulfill(result('late')), { status: 'delivered' });
  const { message } = await second.ls.next('fulfill');
  assert.equal(message.requestId, 'r1');
  assert.equal(message.sessionToken, next.token);
  assert.deepEqual(
    events.filter((event) => event.startsWith('request')),
    ['request r1 viewer', 'request r2 viewer'],
  );
});

test('reports and updates made while the server is down go out with the next Subscribe', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const { handler } = viewer();
  const registration = client.register(handler);
  const { HEALTHY, USER_STOP } = ActuatorStatus;
  assert.equal(await registration.reportStatus({ status: HEALTHY, detail: 'fine' }), false);
  await registration.reportStatus({ status: USER_STOP, rootConversationId: 'c1' });
  const updated = registration.update({ hello: hello('newer'), conversationIds: ['c1', '', 'c1'] });
  client.start();

  const { message, session } = await ls.next('subscribe');
  assert.equal(message.initialStatus?.detail, 'fine');
  assert.deepEqual(
    message.initialPauses.map(({ status, rootConversationId }) => [status, rootConversationId]),
    [[USER_STOP, 'c1']],
  );
  assert.deepEqual(message.hello, anyPack(ComputerViewerHelloSchema, hello('newer')));
  assert.deepEqual(message.conversationIds, ['c1']);
  await updated;
  // The fence is reported again, the initial status isn't.
  const replayed = await ls.next('reportStatus');
  assert.deepEqual(replayed.message.status, message.initialPauses[0]);
  assert.equal(replayed.message.sessionToken, session.token);
  assert.equal(await registration.reportStatus({ status: HEALTHY }), true);
  assert.equal((await ls.next('reportStatus')).message.status?.status, HEALTHY);
});

test('updates in a row make one call with the last values', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const registration = client.register(viewer().handler);
  client.start();
  await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');
  await Promise.all([
    registration.update({ hello: hello('one'), conversationIds: ['c1'] }),
    registration.update({ hello: hello('two') }),
    registration.update({ conversationIds: [] }),
  ]);
  const updates = ls.journal.filter((entry) => entry.call === 'update');
  assert.equal(updates.length, 1);
  const { message } = await ls.next('update');
  assert.deepEqual(message.hello, anyPack(ComputerViewerHelloSchema, hello('two')));
  assert.equal(message.replaceConversationIds, true);
  assert.deepEqual(message.conversationIds, []);
  await assert.rejects(registration.update({ hello: hello('x'.repeat(70_000)) }), {
    name: 'ActuatorLimitError',
  });
});

test('an update without a session waits for the next Subscribe, unless a newer one took its place', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const registration = client.register(viewer().handler);
  client.start();
  const { session } = await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');
  const updates = () => ls.journal.flatMap((entry) => (entry.call === 'update' ? entry : []));
  const longerThanDebounce = () => new Promise((resolve) => setTimeout(resolve, 30));

  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  ls.onCall = async ({ call }) => {
    if (call !== 'update') return;
    if (updates().length === 1) throw refusal(Code.NotFound, 'ACTUATOR_SESSION_MISMATCH');
    await held;
    throw refusal(Code.Unavailable, '');
  };
  const lost = registration.update({ hello: hello('lost') });
  await until('an update', () => updates().length === 1);
  // Answers come in order: by this one the update has been refused.
  await registration.reportStatus({ status: ActuatorStatus.HEALTHY });
  await longerThanDebounce();
  assert.equal(updates().length, 1);
  session.end();
  const { message, session: next } = await ls.next('subscribe');
  assert.deepEqual(message.hello, anyPack(ComputerViewerHelloSchema, hello('lost')));
  await lost;

  const older = registration.update({ hello: hello('older'), conversationIds: ['older'] });
  await until('a second update', () => updates().length === 2);
  const newer = registration.update({ hello: hello('newer'), conversationIds: ['newer'] });
  await longerThanDebounce();
  assert.equal(updates().length, 2);
  next.end();
  assert.deepEqual((await ls.next('subscribe')).message.conversationIds, ['newer']);
  await newer;
  letGo();
  await older;
  ls.onCall = undefined;
  await registration.update({});
  assert.equal(updates().length, 3);
  assert.equal(updates()[2]?.message.hello, undefined);
  assert.equal(updates()[2]?.message.replaceConversationIds, false);
});

test('a result that cannot be sent reaches the agent as an error', async () => {
  const { ls, port } = await serve();
  ls.ack = { actuatorTypeCompatible: true, limits: { maxFulfillBytes: 1000, maxErrorBytes: 40 } };
  const { client } = connect(() => port);
  const blob = { name: 'shot', mimeType: 'image/png', data: new Uint8Array(10), heightPx: 1 };
  const outcomes: Record<string, (context: RequestContext) => unknown> = {
    large: (context) =>
      context.fulfill(result(''), [{ ...blob, widthPx: 1, data: new Uint8Array(2000) }]),
    fraction: (context) => context.fulfill(result(''), [{ ...blob, widthPx: 0.5 }]),
    throws: () => {
      throw new Error('no screen');
    },
    rejects: () => Promise.reject(new Error('no screen '.repeat(10))),
  };
  const results: unknown[] = [];
  const { handler } = viewer({
    onRequest: async ({ requestId }, context) => {
      results.push(await outcomes[requestId]?.(context));
    },
  });
  client.register(handler);
  client.start();
  const { session } = await ls.next('subscribe');
  const { INTERNAL, INVALID_REQUEST } = ActuatorErrorCode;
  const { typeName } = ComputerViewerRequestSchema;
  const { typeUrl } = payload;
  for (const [requestId, sent, code, text] of [
    ['large', payload, INTERNAL, 'result exceeds limits'],
    ['fraction', payload, INTERNAL, 'cannot encode result: '],
    ['throws', payload, INTERNAL, 'no screen'],
    ['rejects', payload, INTERNAL, 'no screen no screen no screen no screen '],
    ['missing', undefined, INVALID_REQUEST, `payload is not ${typeName}`.slice(0, 40)],
    ['broken', { typeUrl, value: Uint8Array.of(10) }, INVALID_REQUEST, 'undecodable ryx.'],
  ] as const) {
    session.request({ requestId, payload: sent });
    const { message } = await ls.next('fulfill');
    assert.equal(message.requestId, requestId);
    assert.equal(message.outcome.case, 'error');
    if (message.outcome.case !== 'error') return;
    assert.equal(message.outcome.value.code, code, requestId);
    assert.ok(message.outcome.value.message.startsWith(text), message.outcome.value.message);
    assert.deepEqual(message.blobs, []);
  }
  assert.deepEqual(results[0], { status: 'delivered', limitExceeded: true });
});

test('an answer that the server refused is sent again when it asks again soon', async (t) => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const { handler, contexts } = viewer();
  client.register(handler);
  client.start();
  const { session } = await ls.next('subscribe');
  session.request({ requestId: 'r1', payload });
  await until('a request', () => contexts.length === 1);

  let refused = refusal(Code.Unavailable, '');
  ls.onCall = ({ call }) => {
    if (call === 'fulfill') throw refused;
  };
  const answered = contexts[0]?.fulfill(result('sdp'));
  await ls.next('fulfill');
  refused = refusal(Code.NotFound, 'ACTUATOR_NO_PENDING');
  assert.deepEqual(await answered, {
    status: 'rejected',
    code: Code.NotFound,
    reason: 'ACTUATOR_NO_PENDING',
  });
  ls.onCall = undefined;
  const before = ls.journal.length;
  session.request({ requestId: 'r1', payload, attempt: 2 });
  await until('an answer', () => ls.journal.length > before);
  const again = ls.journal.at(-1);
  assert.equal(again?.call === 'fulfill' && again.message.outcome.case, 'payload');
  assert.equal(contexts.length, 1);

  session.request({ requestId: 'r2', payload });
  await until('a second request', () => contexts.length === 2);
  ls.onCall = () => {
    throw refused;
  };
  await contexts[1]?.fulfill(result('sdp'));
  // The computer sleeps: its clock goes on, its timers don't.
  const { now } = Date;
  t.mock.method(Date, 'now', () => now() + 31_000);
  session.request({ requestId: 'r2', payload, attempt: 2 });
  await until('a third request', () => contexts.length === 3);
});

test('an answer that is being sent moves to the session that asks for it again', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const { handler, contexts } = viewer();
  client.register(handler);
  client.start();
  const { session } = await ls.next('subscribe');
  session.request({ requestId: 'r1', payload });
  await until('a request', () => contexts.length === 1);
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  ls.onCall = ({ call }) => (call === 'fulfill' ? held : undefined);
  const answered = contexts[0]?.fulfill(result('sdp'));
  await ls.next('fulfill');
  session.end();
  const { session: next } = await ls.next('subscribe');
  next.request({ requestId: 'r1', payload });
  next.request({ requestId: 'r2', payload });
  await until('a second request', () => contexts.length === 2);
  letGo();
  assert.deepEqual(await answered, { status: 'delivered' });
  assert.equal((await ls.next('fulfill')).message.sessionToken, next.token);
});
