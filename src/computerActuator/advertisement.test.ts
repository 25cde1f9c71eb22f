/*
 * Checks what the language server is told about a desktop: the hello when a stream opens, updates
 * when the description changes, and status reports when the health does. Each test starts its own
 * simulated desktop, changes its surface or health, and then reads the calls that the server
 * received. Their order matters, so tests wait for one call to arrive before they cause the next.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { Any } from '@bufbuild/protobuf/wkt';
import { anyUnpack } from '@bufbuild/protobuf/wkt';
import { Code } from '@connectrpc/connect';
import { refusal } from '../../standins/languageServer/actuatorService.ts';
import { action, cleanUpDesktops, desktop, seen } from '../../test/computer.ts';
import { until } from '../../test/until.ts';
import { ActuatorStatus, DegradedReason } from '../actuator/proto/gen/actuator_pb.js';
import {
  type ComputerHello,
  ComputerHelloSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import type { ComputerHealth } from './health.ts';

afterEach(cleanUpDesktops);

const helloOf = (message: { hello?: Any }) => anyUnpack(message.hello!, ComputerHelloSchema)!;

test('the language server is told of the desktop, and of each change to it', async () => {
  const { ls, surface, registration, subscribe } = await desktop({ refreshIntervalMs: 50 });
  const hello = helloOf(subscribe);
  assert.equal(hello.appConfinementVersion, 3);
  assert.equal(hello.concurrentAgents, true);
  assert.equal(hello.supportsScript, false);
  assert.equal(hello.mainDisplay?.widthPoints, 1512);
  assert.equal(subscribe.initialStatus?.status, ActuatorStatus.HEALTHY);

  // A refresh that begins before the former one's update has gone through repeats that update.
  const told = async (isNew: (hello: ComputerHello) => boolean) => {
    // Takes updates one by one and drops those that don't show the change yet. If it never shows,
    // the wait doesn't end here.
    while (!isNew(helloOf((await ls.next('update')).message)));
  };
  surface.description.mainDisplay.widthPoints = 1920;
  await told(({ mainDisplay }) => mainDisplay?.widthPoints === 1920);
  surface.description.permissions.screenCapture = false;
  await told(({ grants }) => grants?.screenRecording === false);
  const { status } = (await ls.next('reportStatus')).message;
  assert.equal(status?.degradedReason, DegradedReason.PERMISSION_MISSING);
  assert.equal(status?.detail, 'missing macOS grant: Screen Recording');
  // A missing grant degrades the status but doesn't end the connection.
  assert.equal(registration.state().connected, true);
});

test('an update that the server refused is sent again', async () => {
  const { ls, surface, registration, log } = await desktop();
  // Without a change there would be no update for the server to refuse.
  surface.description.osVersion = '16';
  ls.onCall = () => {
    throw refusal(Code.Internal, '');
  };
  await registration.refreshHello();
  assert.match(log.at(-1) ?? '', /refresh failed: ConnectError/);
  ls.onCall = undefined;
  await registration.refreshHello();
  await registration.refreshHello();
  // The refused update and its repeat. The third refresh finds nothing new and sends none.
  assert.equal(ls.journal.filter(({ call }) => call === 'update').length, 2);
});

test('the advertised level of app confinement is the lowest that surface and host allow', async () => {
  // In order: a surface without `axSelect` reaches level 2 only; a host's cap of 1 lowers the
  // level; a cap of 1.5 is ignored, as it isn't a whole number; a cap of 9 can't raise the level
  // above the surface's 3.
  for (const [prepare, cap, expected] of [
    ['axSelect', undefined, 2],
    [undefined, 1, 1],
    [undefined, 1.5, 3],
    [undefined, 9, 3],
  ] as const) {
    const { subscribe } = await desktop({ maxConfinementVersion: () => cap }, (surface) => {
      if (prepare) Object.assign(surface, { [prepare]: undefined });
    });
    assert.equal(helloOf(subscribe).appConfinementVersion, expected);
  }
});

test('the fences are put up again after a crash of the executor', async () => {
  const { surface, registration, run, journal } = await desktop();
  const click = { ...seen, actions: [action('CLICK')] };
  registration.stopAgent('a');
  registration.pauseAgent('b');
  // The fences of the two other agents don't hold up this one.
  assert.equal((await run('c 1', click)).ok, true);
  const fenced: unknown[] = [];
  // Replaced only now, so that the fences put up by the stop and the pause above aren't counted,
  // just those after the crash.
  surface.abort = (scope) => fenced.push(scope?.actorId);
  surface.executor({ state: 'exited', reason: 'signal 9' });
  await until('three entries in the journal', () => journal().length === 3);
  surface.executor({ state: 'ready' });
  await until('four entries in the journal', () => journal().length === 4);
  // Each fence is put up for its own agent. A fence around the whole surface would appear as
  // undefined, and agent c gets none.
  assert.deepEqual(fenced, ['a', 'b']);
  assert.deepEqual(journal().slice(2), [
    'DEGRADED computer executor exited (signal 9); restarting',
    'HEALTHY',
  ]);
});

test('a recovery whose report got lost is reported again', async () => {
  const { ls, surface, journal } = await desktop();
  surface.executor({ state: 'exited', reason: 'x' });
  await until('two entries in the journal', () => journal().length === 2);
  ls.onCall = () => {
    // Refuses one call only: the handler removes itself before it throws, so the next try gets
    // through.
    ls.onCall = undefined;
    throw refusal(Code.Unavailable, '');
  };
  surface.executor({ state: 'ready' });
  await until('four entries in the journal', () => journal().length === 4);
  // The journal also holds the refused report, hence the same entry twice.
  assert.deepEqual(journal().slice(2), ['HEALTHY', 'HEALTHY']);
});

test('a description from before a crash does not report the surface as healthy', async () => {
  const { surface, registration, journal } = await desktop();
  surface.description.permissions.accessibility = false;
  // The executor exits in the middle of the refresh, while the surface is being described. The
  // handler removes itself first, so a later description causes no second crash.
  surface.onDescribe = () => {
    surface.onDescribe = undefined;
    surface.executor({ state: 'exited', reason: 'x' });
  };
  await registration.refreshHello();
  // The missing grant makes the description differ, so the update shows that the refresh ran to
  // its end. Even so, no status follows the DEGRADED one.
  assert.deepEqual(journal(), [
    'subscribe',
    'DEGRADED computer executor exited (x); restarting',
    'update',
  ]);
});

test('a new stream opens with the current health', async () => {
  let own: ComputerHealth | undefined = { healthy: false, reason: 'executor_not_installed' };
  // The health is passed as a function, so the second stream sees the value assigned in between.
  const { ls, subscribe, reconnect } = await desktop({ initialHealth: () => own });
  assert.equal(subscribe.initialStatus?.degradedReason, DegradedReason.EXECUTOR_NOT_INSTALLED);
  own = undefined;
  await reconnect();
  const { message } = ls.journal.findLast(({ call }) => call === 'subscribe')!;
  assert.ok('initialStatus' in message);
  assert.equal(message.initialStatus?.status, ActuatorStatus.HEALTHY);
});

test('a new stream opens with the current health, also while an older report is being sent', async () => {
  let own: ComputerHealth | undefined;
  const { ls, client, registration } = await desktop({ initialHealth: () => own });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  // Holds back the answer to status reports alone, so that the new stream can still subscribe
  // meanwhile.
  ls.onCall = ({ call }) => (call === 'reportStatus' ? held : undefined);
  own = { healthy: false };
  // Not awaited yet: the refresh can't finish before its report is let go below.
  const refreshed = registration.refreshHello();
  await ls.next('reportStatus');
  own = undefined;
  client.onPortChanged();
  assert.equal((await ls.next('subscribe')).message.initialStatus?.status, ActuatorStatus.HEALTHY);
  letGo();
  await refreshed;
});
