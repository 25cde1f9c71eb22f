import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { anyUnpack } from '@bufbuild/protobuf/wkt';
import { DesktopPrograms } from '../../standins/desktop/program.ts';
import { cleanUp, connect, serve } from '../../test/actuator.ts';
import { action, agents, seen } from '../../test/computer.ts';
import { until } from '../../test/until.ts';
import { ActuatorStatus } from '../actuator/proto/gen/actuator_pb.js';
import { ComputerHelloSchema } from '../actuator/proto/gen/computer_payload_pb.js';
import {
  type DesktopHostHandle,
  type DesktopHostOptions,
  startDesktopHost,
} from './desktopHost.ts';

const hosts: { host: DesktopHostHandle; programs: DesktopPrograms }[] = [];
afterEach(async () => {
  // `splice(0)` empties the list, so a later test doesn't stop the same host again. Each host
  // stops before its programs are disposed of.
  for (const { host, programs } of hosts.splice(0)) {
    await host.stop();
    programs[Symbol.dispose]();
  }
  await cleanUp();
});

async function start(options: Partial<DesktopHostOptions> = {}, programs = new DesktopPrograms()) {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const log: string[] = [];
  const host = startDesktopHost({
    client,
    helperPath: programs.helper,
    actuatorId: 'desk',
    // Replaces the host's default, `killSwitchEngaged`. The options spread in below can override
    // it.
    killSwitch: () => false,
    log: (line) => log.push(line),
    ...options,
  });
  // Listed before the wait for the subscription, so that a host that never gets one is still
  // stopped.
  hosts.push({ host, programs });
  client.start();
  const { session, message } = await ls.next('subscribe');
  return { ls, session, host, programs, log, message, ...agents(ls, () => session) };
}

const click = { ...seen, actions: [action('CLICK', { xPoints: 5, yPoints: 6 })] };

test('a new helper gets the fences of the one that died, and work goes on', async () => {
  const { host, programs, run, request, answer } = await start();
  assert.equal((await run('a 1', click)).ok, true);
  // Agent b has asked for nothing yet, but its stop still reaches the helper as an abort, which
  // the next helper must get too.
  host.stopAgent('b');
  await until('an abort', () => programs.requests('abort').length === 1);
  // From here on this helper process leaves its surface calls unanswered, so the second click
  // stays open until the kill. The override dies with the process, which is why 'a 3' succeeds.
  await host.helper.call('run', { code: 'surface.onCall = () => new Promise(() => {})' });
  request('a 2', click);
  await until('a second click', () => programs.requests('click').length === 2);
  process.kill(programs.starts(programs.helper)[0]!.pid, 'SIGKILL');
  const { result } = await answer('a 2');
  assert.equal(result.error, 'ACTION_FAILED: helper exited (code=null, signal=SIGKILL)');
  await until('a second abort', () => programs.requests('abort').length === 2);
  assert.deepEqual(programs.requests('abort')[1]?.actor, { id: 'b' });
  assert.equal((await run('a 3', click)).ok, true);
  assert.equal((await run('b 1', click)).errorCode, 'AGENT_STOPPED');
  // These are the clicks of 'a 1', 'a 2' and 'a 3'. The request of the stopped agent was refused
  // without a click.
  assert.equal(programs.requests('click').length, 3);
});

test('scripts are offered only once their executable has passed its self-test', async () => {
  const programs = new DesktopPrograms();
  programs.installScript();
  const { ls, log, run, message } = await start({ scriptPath: programs.script }, programs);
  // The self-test runs while the client subscribes. If it ends first, the hello already offers
  // scripts; otherwise an update has to follow.
  if (!anyUnpack(message.hello!, ComputerHelloSchema)?.supportsScript) {
    const { message: update } = await ls.next('update');
    assert.equal(anyUnpack(update.hello!, ComputerHelloSchema)?.supportsScript, true);
  }
  const result = await run('a 1', { ...seen, script: 'return 6 * 7' });
  assert.deepEqual([result.error, result.scriptValueJson], ['', '42']);
  const [selftest, begun] = log.filter((line) => /^\[ComputerUse\] script/.test(line));
  assert.match(selftest ?? '', / sandbox selftest passed sha=\w{12} exit=0$/);
  assert.match(begun ?? '', /_run_start sourceBytes=12 sourceSha256Prefix=\w{12} timeoutMs=\d+$/);
});

test('the kill switch takes the desktop away from agents, and gives it back', async (t) => {
  // Must come before `start`, because the host creates its polling interval in its constructor.
  t.mock.timers.enable({ apis: ['setInterval'] });
  let isEngaged = false;
  const { ls } = await start({ killSwitch: () => isEngaged });
  isEngaged = true;
  t.mock.timers.tick(2000);
  const { message } = await ls.next('reportStatus');
  assert.equal(message.status?.status, ActuatorStatus.GOING_AWAY);
  isEngaged = false;
  t.mock.timers.tick(2000);
  await ls.next('subscribe');
});

test('an event about the focus takes one line of the log, whatever it holds', async () => {
  const { host, log } = await start();
  const app_id = 'x'.repeat(300);
  // The id is cut from 300 characters to 256, the absent `restored_bundle_id` leaves an empty
  // word, and 1 is not `true`, so the flag is logged as false.
  const code = `say({ event: 'focus_restored', reason: 'r', app_id: '${app_id}', restore_requested: 1 })`;
  await host.helper.call('run', { code });
  const app = 'x'.repeat(256);
  assert.ok(
    log.includes(
      `[DesktopHost] focus_restored reason=r app=${app} restored= restore_requested=false`,
    ),
  );
});

test("an agent's window is streamed until its lease has ended and the user is done with it", async () => {
  const programs = new DesktopPrograms();
  const { host, session, run } = await start({ preview: { rtcPath: programs.sidecar } }, programs);
  const manager = host.preview!.manager;
  const shown = () => manager.current().map(({ appId, userControl }) => [appId, userControl]);
  const leave = (ownerConversationId: string) =>
    session.notice({ case: 'leaseStatus', value: { ownerConversationId, agentActive: false } });
  const look = (app: string) => ({ ...seen, actions: [action('AX_SNAPSHOT', { app })] });
  manager.setDemand(1, []);
  await run('a 1', look('example.notes'));
  await run('b 1', look('example.browser'));
  await until('two streams', () => shown().length === 2);

  host.takeOver('a');
  assert.deepEqual(shown(), [
    ['example.notes', true],
    ['example.browser', false],
  ]);
  // Both agents leave the lease, but only b's preview targets are forgotten at once. The takeover
  // holds a's stream until `handBack` releases it.
  for (const agent of ['a', 'b']) leave(agent);
  await until('one stream', () => shown().length === 1);
  assert.deepEqual(shown(), [['example.notes', true]]);
  await host.handBack('a');
  await until('the end of the stream', () => shown().length === 0);

  await run('a 2', look('example.notes'));
  await until('one stream', () => shown().length === 1);
  // Not awaited yet, because the streams must be gone as soon as `stopAll` returns its promise,
  // before the registration has finished stopping.
  const stopped = host.stopAll('test');
  assert.deepEqual(shown(), []);
  await stopped;
  // The fence is lifted again, but no agent has new work.
  assert.deepEqual(shown(), []);
  // New work clears the user's stop, so the window is streamed again.
  await run('a 3', look('example.notes'));
  await until('one stream', () => shown().length === 1);
});
