import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { Code } from '@connectrpc/connect';
import {
  type ActuatorServiceStandin,
  refusal,
} from '../../standins/languageServer/actuatorService.ts';
import { cleanUp, connect, serve, viewer } from '../../test/actuator.ts';
import { until } from '../../test/until.ts';
import { ActuatorStatus, type ActuatorStatusReport } from './proto/gen/actuator_pb.js';

const { HEALTHY, DEGRADED, USER_TAKEOVER, USER_STOP, USER_RESUME } = ActuatorStatus;

afterEach(cleanUp);

/**
 * The trim removes the trailing space of a report without a conversation, which leaves just the
 * status name.
 */
const brief = ({ status, rootConversationId }: ActuatorStatusReport) =>
  `${ActuatorStatus[status]} ${rootConversationId}`.trim();

const reported = (ls: ActuatorServiceStandin) =>
  ls.journal.flatMap((entry) =>
    entry.call === 'reportStatus' && entry.message.status ? [entry.message.status] : [],
  );

/**
 * The client isn't started here, so that a test can report before there is a session.
 */
async function start() {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const registration = client.register(viewer().handler);
  return { ls, client, registration };
}

// 256 pauses are still listed one by one. The 257th folds them all into one, which is a stop if
// any of them was a stop. In the last case c100 makes it USER_STOP, and the 258th report, a
// takeover, must not weaken that.
test('too many fences become one, which only a resume for all lifts', async () => {
  for (const [count, odd, expected] of [
    [256, USER_STOP, undefined],
    [257, USER_TAKEOVER, 'USER_TAKEOVER'],
    [258, USER_STOP, 'USER_STOP'],
  ] as const) {
    const { ls, client, registration } = await start();
    const report = (status: ActuatorStatus, rootConversationId = '') =>
      registration.reportStatus({ status, rootConversationId });
    for (let i = 0; i < count; i++) await report(i === 100 ? odd : USER_TAKEOVER, `c${i}`);
    client.start();
    const { initialPauses } = (await ls.next('subscribe')).message;
    if (!expected) {
      assert.equal(initialPauses.length, count);
      continue;
    }
    assert.deepEqual(initialPauses.map(brief), [expected]);
    await until('a report', () => reported(ls).length === 1);
    // Refused without a call: lifting the fence for one conversation would free all the others
    // with it.
    assert.equal(await report(USER_RESUME, 'c1'), false);
    assert.equal(await report(USER_RESUME), true);
    assert.deepEqual(reported(ls).map(brief), [expected, 'USER_RESUME']);
    registration.resubscribe();
    assert.deepEqual((await ls.next('subscribe')).message.initialPauses, []);
  }
});

// Calls go out one at a time, so holding one back fixes what is waiting behind it. The stop of c
// is replaced before its turn in the replay comes, so it is skipped.
test('live reports overtake the replay, and what they replace is not told again', async () => {
  const { ls, client, registration } = await start();
  for (const rootConversationId of ['a', 'b', 'c', 'd']) {
    await registration.reportStatus({ status: USER_STOP, rootConversationId });
  }
  let letGo = () => {};
  ls.onCall = ({ call }) => {
    if (call !== 'reportStatus') return;
    return new Promise((resolve) => {
      // Each held call stores its own release: the first `letGo()` frees the stop of a, the second
      // frees DEGRADED.
      letGo = resolve;
    });
  };
  client.start();
  await ls.next('reportStatus');
  const live = [registration.reportStatus({ status: DEGRADED })];
  letGo();
  await ls.next('reportStatus');
  live.push(registration.reportStatus({ status: USER_RESUME, rootConversationId: 'c' }));
  // Cleared before the release, so that the calls that follow aren't held as well.
  ls.onCall = undefined;
  letGo();
  assert.deepEqual(await Promise.all(live), [true, true]);
  await until('five reports', () => reported(ls).length === 5);
  assert.deepEqual(reported(ls).map(brief), [
    'USER_STOP a',
    'DEGRADED',
    'USER_RESUME c',
    'USER_STOP b',
    'USER_STOP d',
  ]);
});

test('a report that got lost counts as undelivered and is sent again; a delivered resume is not', async () => {
  const { ls, client, registration } = await start();
  client.start();
  await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');
  const resume = (rootConversationId: string) =>
    registration.reportStatus({ status: USER_RESUME, rootConversationId });
  assert.equal(await resume('delivered'), true);
  ls.onCall = ({ call }) => {
    if (call === 'reportStatus') throw refusal(Code.Unavailable, '');
  };
  assert.equal(await resume('lost'), false);
  ls.onCall = undefined;
  registration.resubscribe();
  await until('three reports', () => reported(ls).length === 3);
  assert.equal(await registration.reportStatus({ status: HEALTHY }), true);
  // A delivered resume is forgotten. If it were still remembered, it would be replayed ahead of
  // the second "lost", as the older of the two.
  assert.deepEqual(reported(ls).map(brief), [
    'USER_RESUME delivered',
    'USER_RESUME lost',
    'USER_RESUME lost',
    'HEALTHY',
  ]);
});

test('observation times strictly increase', async () => {
  const { ls, client, registration } = await start();
  client.start();
  await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');
  // Made in one go, so that several fall into the same millisecond. Each must then be one more
  // than the last, such as 1000, 1001, 1002.
  await Promise.all(
    Array.from({ length: 5 }, () => registration.reportStatus({ status: HEALTHY })),
  );
  const times = reported(ls).map(({ observedAtUnixMs }) => Number(observedAtUnixMs));
  assert.equal(times.length, 5);
  // The set removes duplicates and the sort restores order, so equal times fail here as well as
  // times that step back.
  assert.deepEqual(
    times,
    [...new Set(times)].sort((a, b) => a - b),
  );
  assert.ok(Math.abs((times[0] ?? 0) - Date.now()) < 60_000);
});

test('reports made while the actuator is unsubscribed go out once it returns', async () => {
  const { ls, client, registration } = await start();
  const report = (status: ActuatorStatus, rootConversationId = '') =>
    registration.reportStatus({ status, rootConversationId });
  await report(HEALTHY);
  await report(USER_TAKEOVER, 'a');
  client.start();
  await ls.next('subscribe');
  await until('a subscription', () => registration.state === 'subscribed');
  // Not awaited yet, so that the next two reports are made while the actuator is leaving. They
  // resolve to false but are remembered.
  const leaving = registration.unsubscribe();
  assert.deepEqual(await Promise.all([report(DEGRADED), report(USER_RESUME, 'a')]), [false, false]);
  await leaving;
  registration.resubscribe();
  const { initialStatus, initialPauses } = (await ls.next('subscribe')).message;
  assert.equal(initialStatus?.status, DEGRADED);
  // The resume took the place of the takeover of the same conversation, so no pause is left to
  // open with. The resume itself was never delivered and still follows as a replay.
  assert.deepEqual(initialPauses, []);
  await until('the resume', () => reported(ls).some(({ status }) => status === USER_RESUME));
});
