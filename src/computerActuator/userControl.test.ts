import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { Code } from '@connectrpc/connect';
import { refusal } from '../../standins/languageServer/actuatorService.ts';
import { action, cleanUpDesktops, desktop, seen } from '../../test/computer.ts';
import { until } from '../../test/until.ts';

afterEach(cleanUpDesktops);

const click = { ...seen, actions: [action('CLICK')] };
const bind = { ...seen, actions: [action('BIND_APP', { app: 'Notes' })] };

test('an agent taken over waits for the user, while another works on', async () => {
  const { surface, registration, request, answer, run, journal, activities } = await desktop();
  await run('a 1', bind);
  surface.onCall = ({ name }) => (name === 'click' ? new Promise(() => {}) : undefined);
  request('a 2', click);
  await until('the click', () => surface.names.includes('click'));
  registration.pauseAgent('a');
  assert.equal((await answer('a 2')).result.errorCode, 'AGENT_PAUSED');
  assert.equal((await run('b 1', bind)).ok, true);
  assert.equal((await run('a 3', bind)).errorCode, 'AGENT_PAUSED');
  assert.deepEqual(
    registration.state().agents.map(({ actor, paused, appName }) => [actor.id, paused, appName]),
    [
      ['a', true, 'Notes'],
      ['b', false, 'Notes'],
    ],
  );
  await registration.resumeAgent('a');
  assert.equal((await run('a 4', bind)).ok, true);
  assert.deepEqual(journal(), [
    'subscribe',
    'a 1: ok',
    'USER_TAKEOVER a Notes',
    'a 2: AGENT_PAUSED',
    'b 1: ok',
    'a 3: AGENT_PAUSED',
    'USER_RESUME a user hand back',
    'a 4: ok',
  ]);
  assert.ok(activities.every(({ kind }) => kind !== 'click'));
});

test('a stopped agent stays stopped, also under a new lease and after the stop of all', async () => {
  const { registration, run, lease, journal } = await desktop();
  await run('a 1', bind);
  registration.pauseAgent('a');
  registration.stopAgent('a');
  registration.pauseAgent('a');
  await registration.resumeAgent('a');
  lease('a', false);
  lease('a', true);
  await registration.stop();
  assert.equal((await run('a 2', click)).errorCode, 'AGENT_STOPPED');
  assert.equal((await run('b 1', bind)).ok, true);
  assert.deepEqual(journal().slice(2, 4), [
    'USER_TAKEOVER a Notes',
    'USER_STOP a user Stop after takeover',
  ]);
});

test('an agent is reported as taken over once the server can know it', async () => {
  const { registration, request, answer, lease, journal } = await desktop();
  registration.pauseAgent('root');
  registration.pauseAgent('b');
  request('r', bind, '');
  assert.equal((await answer('r')).result.errorCode, 'AGENT_PAUSED');
  assert.equal(journal().length, 2);
  lease('b', true);
  await until('three entries in the journal', () => journal().length === 3);
  request('r 2', bind, 'root');
  await answer('r 2');
  assert.deepEqual(journal().slice(2), [
    'USER_TAKEOVER b',
    'USER_TAKEOVER root',
    'r 2: AGENT_PAUSED',
  ]);
});

test('a hand-back that is cancelled and repeated lifts the fence twice and is reported once', async () => {
  const { surface, registration, run, journal } = await desktop();
  await run('a 1', bind);
  registration.pauseAgent('a');
  const lifts: (() => void)[] = [];
  surface.onClearAbort = () => new Promise<void>((resolve) => lifts.push(resolve));
  const first = registration.resumeAgent('a');
  await until('a lift of the fence', () => lifts.length === 1);
  registration.pauseAgent('a');
  const second = registration.resumeAgent('a');
  lifts[0]?.();
  await until('a second lift of the fence', () => lifts.length === 2);
  lifts[1]?.();
  await Promise.all([first, second]);
  assert.deepEqual(journal().slice(2), ['USER_TAKEOVER a Notes', 'USER_RESUME a user hand back']);

  registration.pauseAgent('a');
  const cancelled = registration.resumeAgent('a');
  await until('a third lift of the fence', () => lifts.length === 3);
  registration.pauseAgent('a');
  lifts[2]?.();
  await cancelled;
  assert.equal(registration.state().agents[0]?.paused, true);
  assert.equal((await run('a 2', bind)).errorCode, 'AGENT_PAUSED');
  assert.deepEqual(journal().slice(4), ['USER_TAKEOVER a Notes', 'a 2: AGENT_PAUSED']);
});

test('a hand-back whose report fails is reported again', async () => {
  const { ls, registration, run, journal } = await desktop();
  await run('a 1', bind);
  registration.pauseAgent('a');
  await until('three entries in the journal', () => journal().length === 3);
  ls.onCall = () => {
    ls.onCall = undefined;
    throw refusal(Code.Unavailable, '');
  };
  await registration.resumeAgent('a');
  const resumed = 'USER_RESUME a user hand back';
  assert.deepEqual(journal().slice(3), [resumed, resumed]);
});

test('a Stop ends every takeover with the turn', async () => {
  const { registration, run, journal } = await desktop();
  for (const id of ['a', 'b', 'c']) {
    await run(`${id} 1`, bind);
    registration.pauseAgent(id);
  }
  registration.stopAgent('c');
  await until('eight entries in the journal', () => journal().length === 8);
  const stopped = registration.stop();
  registration.pauseAgent('b');
  await stopped;
  assert.deepEqual(journal().slice(8), [
    'USER_STOP user Stop @time',
    'USER_TAKEOVER b',
    'USER_RESUME stop handled; the LS ends the turn',
    'USER_RESUME a turn ended',
    'USER_TAKEOVER b',
  ]);
  assert.equal((await run('a 2', bind)).ok, true);
  assert.equal((await run('b 2', bind)).errorCode, 'AGENT_PAUSED');
  assert.equal((await run('c 2', bind)).errorCode, 'AGENT_STOPPED');
});

test('with too many takeovers the first becomes a stop, with too many stops the first is forgotten', async () => {
  const { registration, run, journal } = await desktop();
  await run('a0 1', bind);
  for (let i = 0; i <= 64; i++) registration.pauseAgent(`a${i}`);
  assert.equal((await run('a0 2', bind)).errorCode, 'AGENT_STOPPED');
  await until('the stop of the first agent', () =>
    journal().includes('USER_STOP a0 user Stop after takeover'),
  );
  assert.equal((await run('a1 1', bind)).errorCode, 'AGENT_PAUSED');
  for (let i = 1; i <= 64; i++) registration.stopAgent(`s${i}`);
  assert.equal((await run('a0 3', bind)).ok, true);
});

test('on a surface for one agent, only the agent at work is cut off', async () => {
  const { surface, registration, request, answer } = await desktop({}, (surface) => {
    surface.agentsSideBySide = false;
  });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  surface.onCall = () => held;
  request('a 1', bind);
  await until('an action', () => surface.names.length === 1);
  registration.stopAgent('b');
  letGo();
  assert.equal((await answer('a 1')).result.ok, true);
});
