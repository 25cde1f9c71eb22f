import assert from 'node:assert/strict';
import { once } from 'node:events';
import { constants, type ServerHttp2Session } from 'node:http2';
import { afterEach, test } from 'node:test';
import { Code } from '@connectrpc/connect';
import { refusal } from '../../standins/languageServer/actuatorService.ts';
import {
  cleanUp,
  connect,
  hello,
  holdNewTimers,
  payload,
  result,
  serve,
  viewer,
} from '../../test/actuator.ts';
import { until } from '../../test/until.ts';
import { ActuatorStatus } from './proto/gen/actuator_pb.js';

afterEach(cleanUp);

test('the client subscribes again however a stream ends', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port, { unimplementedRetryMs: 7, typeUnavailableRetryMs: 8 });
  const { handler, events } = viewer();
  const registration = client.register(handler);
  let refused: Error | undefined;
  // Reads `refused` at the time of the call, so the test switches the server between refusing and
  // accepting by setting the variable.
  ls.onCall = ({ call }) => {
    if (call === 'subscribe' && refused) throw refused;
  };
  client.start();
  (await ls.next('subscribe')).session.end();
  // `decideReconnect` has no case for this reason, so it takes the ordinary backoff. The handler
  // sees the error text in onStreamLost and the reason from the error details in
  // onSubscribeFailed.
  (await ls.next('subscribe')).session.fail(refusal(Code.Internal, 'ACTUATOR_BUSY'));
  const { session } = await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');

  // Set before the stream fails, so that the retry about 8 ms later already meets the refusal. A
  // reason of ACTUATOR_REPLACED would stop the loop, but the Unimplemented code is checked first
  // and keeps it retrying.
  refused = refusal(Code.Unimplemented, 'ACTUATOR_REPLACED');
  session.fail(refusal(Code.FailedPrecondition, 'ACTUATOR_TYPE_UNAVAILABLE'));
  await ls.next('subscribe');
  // `#waitToRetry` leaves pending updates alone in a plain backoff, but rejects them when the
  // service is unimplemented. If this update comes just after one such rejection, the next refusal
  // about 7 ms later settles it.
  const waiting = registration.update({ conversationIds: [] });
  await assert.rejects(waiting, {
    message: 'computer_viewer/desk is not subscribed: ActuatorService unimplemented',
  });
  refused = undefined;
  await until('a subscription', () => registration.state === 'subscribed');
  // Only the first seven events are certain. The refusal repeats about every 7 ms until `refused`
  // is cleared, so the number of further unimplemented failures depends on timing. That failure
  // has no 'lost' event before it because its stream had no ack.
  assert.deepEqual(events.slice(0, 7), [
    'lost stream closed by server',
    'failed stream closed by server, backoff, true',
    'lost [internal] refused',
    'failed ACTUATOR_BUSY, backoff, true',
    'lost [failed_precondition] refused',
    'failed ACTUATOR_TYPE_UNAVAILABLE, backoff, true',
    'failed ActuatorService unimplemented, unimplemented, false',
  ]);
});

test('resubscribe from within onStreamLost reconnects without a wait', async () => {
  const { ls, port } = await serve();
  // A single backoff would last 1e6 ms, over 16 minutes, so the second Subscribe can only arrive
  // if the wait is skipped.
  const { client } = connect(() => port, { backoff: { initialMs: 1e6, maxMs: 1e6, jitter: 0 } });
  const states: string[] = [];
  // The callback runs after the attempt has been cleared but before the state changes, hence
  // 'subscribed' below. There `resubscribe` has nothing to abort and just sets `#forceReconnect`,
  // which makes `#runStream` return before it decides on a retry. So onSubscribeFailed isn't
  // called and `events` stays empty.
  const { handler, events } = viewer({
    onStreamLost() {
      states.push(registration.state);
      registration.resubscribe();
    },
  });
  const registration = client.register(handler);
  client.start();
  (await ls.next('subscribe')).session.end();
  await ls.next('subscribe');
  assert.deepEqual(states, ['subscribed']);
  assert.deepEqual(events, []);
});

test('a stream that the client gives up is cancelled, and an ack counts without a session token too', async () => {
  const { ls, port, sessions } = await serve();
  ls.ack = { actuatorTypeCompatible: true, sessionToken: '' };
  const { client } = connect(() => port);
  const { handler, contexts, events } = viewer();
  const registration = client.register(handler);
  client.start();
  await ls.next('subscribe');
  const [connection] = sessions;
  // Listening must begin before `resubscribe`, as `once` misses events emitted earlier. The first
  // Subscribe is already open, so the next stream on this connection is the second one.
  const stream = once(connection as ServerHttp2Session, 'stream');
  registration.resubscribe();
  const [subscribe] = await stream;
  const { session } = await ls.next('subscribe');
  // `#receive` ignores requests on a stream without an ack, so a context for this one shows that
  // `#isAcked` was set independently of the token.
  session.request({ requestId: 'r1', payload });
  await until('a request', () => contexts.length === 1);
  registration.resubscribe();
  await once(subscribe, 'close');
  assert.equal(subscribe.rstCode, constants.NGHTTP2_CANCEL);
  // onStreamLost is called only for an acknowledged stream, and its text is the reason given to
  // the abort.
  await until('the loss of the stream', () => events.at(-1) === 'lost resubscribe');
});

test('a replaced actuator stays away until `resubscribe` is called', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const { handler, contexts } = viewer();
  const registration = client.register(handler);
  client.start();
  const { session } = await ls.next('subscribe');
  session.request({ requestId: 'r1', payload });
  await until('a request', () => contexts.length === 1);
  session.fail(refusal(Code.Aborted, 'ACTUATOR_REPLACED'));
  // `#run` abandons the requests before it leaves its loop and sets 'stopped' last, so the checks
  // on the context need no wait of their own.
  await until('the end of the registration', () => registration.state === 'stopped');
  assert.equal(contexts[0]?.abandoned, true);
  assert.equal(contexts[0]?.signal.reason.message, 'ACTUATOR_REPLACED');
  // The stop left the link inactive but still registered, so this goes through `start` and begins
  // a new loop.
  registration.resubscribe();
  await ls.next('subscribe');
});

test('every message of the server keeps its stream alive', async (t) => {
  const { ls, port } = await serve();
  // Enabled before the client starts, so that its watchdog runs on the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { client } = connect(() => port, { heartbeatTimeoutMs: 100 });
  const { handler, events } = viewer({
    onNotice: (notice) => events.push(...Object.keys(notice)),
  });
  client.register(handler);
  client.start();
  const { session } = await ls.next('subscribe');
  // A heartbeat leaves no trace in `events`; the notice sent after it on the same stream tells the
  // test that both have arrived. Two rounds advance the clock by 198 ms, well past the limit of
  // 100 ms, yet the stream lives because the watchdog restarts with every message.
  for (const expected of [1, 2]) {
    session.send({ case: 'heartbeat', value: {} });
    session.notice({ case: 'leaseStatus', value: { agentActive: true } });
    await until('the next event', () => events.length === expected);
    t.mock.timers.tick(99);
  }
  // Completes 100 ms since the last notice: 99 from the second round and 1 here.
  t.mock.timers.tick(1);
  await until('four events', () => events.length === 4);
  t.mock.timers.reset();
  const reason = 'no message for 100 ms';
  assert.deepEqual(events.slice(2), [`lost ${reason}`, `failed ${reason}, backoff, true`]);
});

test('silence ends a stream, and a hello that never settles ends its attempt', async () => {
  const { ls, port } = await serve();
  // The Subscribe stays open without a message, so no ack comes and the failure is reported with
  // `acked` false and without a 'lost' event.
  ls.onCall = ({ call }) => (call === 'subscribe' ? new Promise(() => {}) : undefined);
  const { client, log } = connect(() => port, { heartbeatTimeoutMs: 30 });
  const silent = viewer();
  // This attempt doesn't get as far as a Subscribe. The same watchdog covers both phases, and
  // `#runStream` changes its text once the hello has settled.
  const stuck = viewer({ actuatorId: 'stuck', hello: () => new Promise(() => {}) });
  client.register(silent.handler);
  client.register(stuck.handler);
  client.start();
  await until('an event', () => silent.events.length > 0 && stuck.events.length > 0);
  assert.equal(silent.events[0], 'failed no message for 30 ms, backoff, false');
  const text = 'handler hello() did not settle within 30 ms';
  assert.equal(stuck.events[0], `failed ${text}, backoff, false`);
  assert.ok(log.includes(`computer_viewer/stuck stream lost (${text}); reconnecting in 5 ms`));
});

test('stop says goodbye, also on a session that is only just opening', async (t) => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const registration = client.register(viewer().handler);
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  // Holds back the ack, so that `stop` finds a session without a token.
  ls.onCall = ({ call }) => (call === 'subscribe' ? held : undefined);
  client.start();
  const { session } = await ls.next('subscribe');
  // On a busy machine the session may open later than the client would wait.
  holdNewTimers(t);
  // `#leave` now sleeps until `#awaitedAck` is aborted. `#onAck` stores the token before it does
  // that, so the goodbye can name the session that has just opened.
  const stopped = client.stop();
  letGo();
  const { message } = await ls.next('reportStatus');
  assert.equal(message.status?.status, ActuatorStatus.GOING_AWAY);
  assert.equal(message.sessionToken, session.token);
  await stopped;
  assert.equal(registration.state, 'stopped');
  await until('the end of the session', () => session.ended);
});

test('a start overtakes a stop: the old requests are given up, the new ones are not', async () => {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const { handler, contexts, events } = viewer();
  client.register(handler);
  client.start();
  const first = await ls.next('subscribe');
  first.session.request({ requestId: 'r1', payload });
  await until('a request', () => contexts.length === 1);

  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  // Keeps the goodbye of the first run unanswered, so that its shutdown is still under way when
  // the client starts again.
  ls.onCall = ({ call }) => (call === 'reportStatus' ? held : undefined);
  const stopped = client.stop();
  await ls.next('reportStatus');
  client.start();
  assert.equal(contexts[0]?.signal.reason.message, 'actuator client stopped');
  const { message, session } = await ls.next('subscribe');
  assert.notEqual(message.clientInstanceId, first.message.clientInstanceId);
  session.request({ requestId: 'r1', payload });
  await until('a second request', () => contexts.length === 2);
  // The old shutdown resumes here, finds that `#generation` has moved on and returns before it can
  // abort the new stream.
  letGo();
  await stopped;
  assert.equal(contexts[1]?.abandoned, false);

  // A late answer of the former run doesn't settle the new run's request with the same id.
  assert.equal((await contexts[0]?.fulfill(result('old')))?.status, 'rejected');
  // Sends r1 to the new run a second time. The handler isn't called again: `events` ends with two
  // entries although r1 was sent three times.
  session.request({ requestId: 'r1', payload });
  assert.deepEqual(await contexts[1]?.fulfill(result('new')), { status: 'delivered' });
  assert.deepEqual(events, ['request r1 viewer', 'request r1 viewer']);
  assert.equal(ls.journal.filter(({ call }) => call === 'fulfill').length, 2);
});

test('after `unsubscribe` another handler can register, and `resubscribe` works only as long as none has', async () => {
  const { ls, port } = await serve();
  const { client, log } = connect(() => port);
  const { handler, events } = viewer();
  const registration = client.register(handler);
  assert.throws(() => client.register(viewer().handler), {
    message: 'actuator type "computer_viewer" actuator "desk" is already registered',
  });
  client.start();
  await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');
  registration.resubscribe();
  await ls.next('subscribe');
  await registration.unsubscribe();
  // The unsubscribe adds no event, since `#runStream` returns early for an inactive link, before
  // onStreamLost.
  assert.deepEqual(events, ['lost resubscribe']);
  await assert.rejects(registration.update({}), {
    message: 'computer_viewer/desk is unsubscribed',
  });
  registration.resubscribe();
  await ls.next('subscribe');
  await registration.unsubscribe();
  client.register(viewer().handler);
  // The other handler now holds the label, so `join` returns false and this registration stays
  // out.
  registration.resubscribe();
  assert.equal(registration.state, 'stopped');
  assert.match(log.join('\n'), /was registered again; not reviving this registration/);
});

test('a Hello that is too large is retried until it shrinks', async () => {
  const { ls, port } = await serve();
  const { client, log } = connect(() => port);
  // Each attempt asks the handler for a fresh hello, so the second one takes the short label and
  // gets through.
  const labels = ['x'.repeat(70_000), 'short'];
  const { handler } = viewer({
    hello: () => ({ hello: hello(labels.shift() ?? ''), conversationIds: [] }),
  });
  client.register(handler);
  client.start();
  await ls.next('subscribe');
  // The 70,000 characters take 4 more bytes as a protobuf field: 1 for the tag and 3 for the
  // length. The limit error arises before anything is sent.
  assert.match(log[0] ?? '', /cannot subscribe: hello is 70004 B, max 65536 B$/);
});

test('the limits of one server do not apply to the next', async () => {
  // With false the registration is subscribed while the port changes; with true it has left the
  // client and comes back later through `start`, which clears the old limits as well.
  for (const isAway of [false, true]) {
    const [old, next] = [await serve(), await serve()];
    // Any real Hello exceeds 1 byte. The first one still passes because the limit only arrives
    // with its ack; if it were kept, the next server would get no Subscribe.
    old.ls.ack = { actuatorTypeCompatible: true, limits: { maxHelloBytes: 1 } };
    let { port } = old;
    const { client } = connect(() => port);
    const registration = client.register(viewer().handler);
    client.start();
    await until('a subscription', () => registration.state === 'subscribed');
    if (isAway) await registration.unsubscribe();
    port = next.port;
    client.onPortChanged();
    if (isAway) registration.resubscribe();
    await next.ls.next('subscribe');
  }
});

test('a server that stays away is logged once', async () => {
  const { client, log } = connect(() => 1);
  let failures = 0;
  client.register(viewer({ onSubscribeFailed: () => failures++ }).handler);
  client.start();
  await until('five failures', () => failures === 5);
  // The handler hears of all five failures, but `#isNew` keeps a repeated reason out of the log
  // for an hour.
  assert.equal(log.filter((line) => /reconnecting/.test(line)).length, 1);
});
