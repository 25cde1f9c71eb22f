/*
 * Drives a registered actuator through a test desktop, whose surface and language server can be
 * held up at a chosen call. A typical test holds a call open, waits until it has really begun,
 * changes something meanwhile, and then checks the answers, the journal of what reached the
 * server, or the surface's calls. Request ids name the agent before the space, so `a 1` and `a 2`
 * come from one agent and `b 1` from another.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { DesktopSurface } from '../../standins/desktop/surface.ts';
import { holdNewTimers } from '../../test/actuator.ts';
import { action, cleanUpDesktops, desktop, seen } from '../../test/computer.ts';
import { until } from '../../test/until.ts';
import { registerComputerActuator } from './registration.ts';

afterEach(cleanUpDesktops);

const click = { ...seen, actions: [action('CLICK')] };
const typing = { ...seen, actions: [action('TYPE', { text: 'x' })] };
const look = { ...seen, actions: [action('SCREENSHOT')] };
const bind = { ...seen, actions: [action('BIND_APP', { app: 'Notes' })] };
/**
 * A call that waits for this can't finish by itself, so its request ends only by being stopped or
 * given up.
 */
const never = new Promise<never>(() => {});

/**
 * Prepares a surface that can't tell agents apart. All requests then share one order, and a newer
 * one also replaces those of other agents.
 */
const singleAgent: Parameters<typeof desktop>[1] = (surface) => {
  surface.agentsSideBySide = false;
};

test('agents work side by side, but only one has the pointer', async () => {
  const { surface, request, answer, run, journal } = await desktop();
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  surface.onCall = ({ name }) => (name === 'click' ? held : undefined);
  request('a 1', click);
  // Without this wait the second agent might ask before the first one has the pointer.
  await until('the click', () => surface.names.includes('click'));
  assert.match((await run('b 1', typing)).error, /^POINTER_BUSY: /);
  // A screenshot needs no pointer, so it is answered while the click is still held.
  request('b 2', look);
  assert.equal((await answer('b 2')).blobs.length, 1);
  letGo();
  await answer('a 1');
  assert.equal((await run('b 3', typing)).ok, true);
  // The answers appear in the order they were given: `a 1` comes after both of the other agent's
  // first two, because its click was held until then.
  assert.deepEqual(journal().slice(1), ['b 1: POINTER_BUSY', 'b 2: ok', 'a 1: ok', 'b 3: ok']);
});

test('agents that bind apps at the same moment are each listed with their own app', async () => {
  const { surface, registration, request, answer } = await desktop();
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  surface.onCall = () => held;
  request('a 1', bind);
  request('b 1', { ...seen, actions: [action('BIND_APP', { app: 'Browser' })] });
  // Both bindings are under way before either may finish, so a name kept for all agents together
  // would show up as a wrong pair.
  await until('a second action', () => surface.names.length === 2);
  letGo();
  await Promise.all([answer('a 1'), answer('b 1')]);
  const apps = registration.state().agents.map(({ actor, appName }) => `${actor.id} ${appName}`);
  // Sorted, since the order of the list isn't what is tested.
  assert.deepEqual(apps.sort(), ['a Notes', 'b Browser']);
});

test('a fence over the whole surface is lifted once the surface serves several agents', async () => {
  const { surface, registration, request, answer, run } = await desktop({}, singleAgent);
  surface.onCall = ({ name }) => (name === 'click' ? never : undefined);
  request('a 1', click);
  await until('the click', () => surface.names.includes('click'));
  // This surface has one fence for all agents, so stopping one of them fences everything.
  registration.stopAgent('a');
  assert.equal((await answer('a 1')).result.errorCode, 'AGENT_STOPPED');
  // From here on fences are per agent. The refresh makes the actuator notice the change, and the
  // old fence over everything must be gone for the other agent to type.
  surface.agentsSideBySide = true;
  await registration.refreshHello();
  // Comparing the error rather than `ok` shows the reason when the test fails.
  assert.equal((await run('b 1', typing)).error, '');
});

test('a newer request of an agent replaces the older ones, also those that still wait', async () => {
  for (const prepare of [undefined, singleAgent]) {
    const { surface, request, answer, log } = await desktop({}, prepare);
    surface.onCall = ({ name }) => (name === 'click' ? never : undefined);
    request('a 1', click);
    await until('the click', () => surface.names.includes('click'));
    // The request that survives. On a single-agent surface the other agent's request replaces `a
    // 3` too, so there all three of the first agent's requests are abandoned.
    const latest = prepare ? 'b 1' : 'a 3';
    // Lifting the fence takes until the latest request has replaced an older one, so `a 2` is
    // given up while it still waits and can't slip through.
    surface.onClearAbort = () =>
      until('the newer request', () => log.some((line) => line.endsWith(`by ${latest}`)));
    request('a 2', typing);
    request('a 3', bind);
    if (prepare) request('b 1', look);
    const outcomes = ['a 1', 'a 2', 'a 3'].map(async (id) => (await answer(id)).failed);
    const last = prepare ? 'ABANDONED' : undefined;
    assert.deepEqual(await Promise.all(outcomes), ['ABANDONED', 'ABANDONED', last]);
    assert.ok(log.includes('[ComputerActuator] abandoning a 1: superseded by a 2'));
    if (prepare) assert.equal((await answer('b 1')).result.ok, true);
    // `text` is the surface call for typing, which only `a 2` asked for.
    assert.equal(surface.names.includes('text'), false);
  }
});

test("the end of a lease abandons the agent's requests, unless the user caused it", async () => {
  const { surface, registration, request, answer, lease } = await desktop();
  lease('a', true);
  lease('b', true);
  surface.onCall = ({ name }) => (name === 'click' ? never : undefined);
  request('a 1', click);
  await until('the click', () => surface.names.includes('click'));
  // Ending one agent's lease must leave the other's request alone.
  lease('b', false);
  // The last argument says that the user paused the agent. The lease is over and the list empties,
  // but the running request isn't abandoned.
  lease('a', false, true);
  await until('an empty list of agents', () => registration.state().agents.length === 0);
  assert.equal(registration.state().agentActive, true);
  // Without an id the notice is for every agent, and this time no pause by the user protects the
  // request.
  lease('', false);
  assert.equal((await answer('a 1')).failed, 'ABANDONED');
  assert.equal(registration.state().agentActive, false);
});

test('an agent taken over stays listed after its lease, until it is handed back', async () => {
  const { registration, run, lease } = await desktop();
  const listed = () => registration.state().agents.map(({ actor }) => actor.id);
  for (const id of ['a', 'b', 'c']) await run(`${id} 1`, bind);
  registration.pauseAgent('a');
  registration.pauseAgent('b');
  // Ends all leases at once. The third agent leaves the list, while the two that were taken over
  // stay.
  lease('', false);
  await until('both agents', () => listed().length === 2);
  // Only this agent gets a lease again, so it alone is still listed after both are handed back.
  lease('b', true);
  await until('an active agent', () => registration.state().agentActive);
  await registration.resumeAgent('a');
  await registration.resumeAgent('b');
  assert.deepEqual(listed(), ['b']);
});

test('running requests outlive a lost stream', async () => {
  const lost: string[] = [];
  const { surface, registration, request, answer, reconnect } = await desktop({
    onStreamLost: (reason) => lost.push(reason),
  });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  surface.onCall = () => held;
  request('a 1', click);
  await until('an action', () => surface.names.length === 1);
  await reconnect();
  await until('a stream', () => registration.state().connected);
  // The same request comes again on the new stream. The surface must see a single click, and the
  // answer of the first run must serve.
  request('a 1', click);
  letGo();
  assert.equal((await answer('a 1')).result.ok, true);
  assert.deepEqual(surface.names, ['click']);
  assert.deepEqual(lost, ['stream closed by server']);
  // The next server may be another one, which would never tell of this agent's end.
  assert.deepEqual(registration.state().agents, []);
});

test("an agent's next request doesn't wait until the server has taken the last answer", async () => {
  const { ls, run } = await desktop();
  // The server gets each answer but never confirms it. A queue that waited for the confirmation
  // would hang at `a 2`.
  ls.onCall = ({ call }) => (call === 'fulfill' ? never : undefined);
  for (const id of ['a 1', 'a 2']) assert.equal((await run(id, click)).ok, true);
});

test('the user still takes the desktop from an agent whose stream was lost', async () => {
  const { surface, request, answer, reconnect } = await desktop();
  surface.onCall = () => never;
  request('a 1', click);
  await until('an action', () => surface.names.length === 1);
  await reconnect();
  // The lost stream ended the lease, but the agent's click still runs, so the surface must keep
  // watching for the user's input.
  assert.equal(surface.armed, true);
  surface.userInput('mouse');
  assert.equal((await answer('a 1')).result.errorCode, 'USER_TAKEOVER');
});

test('the kill switch takes the actuator off the server, and can be turned on and off', async () => {
  const { ls, surface, registration, request, journal, log } = await desktop();
  surface.onCall = () => never;
  request('a 1', click);
  await until('an action', () => surface.names.length === 1);
  const off = registration.setEnabled(false);
  // Checked before anything is awaited: the state changes at once, not when the server has been
  // told.
  assert.equal(registration.state().connected, false);
  // Turned on and off again while the first switch is still under way. The last call wins, so the
  // enabling must notice that it is outdated and not resubscribe.
  void registration.setEnabled(true);
  await Promise.all([off, registration.setEnabled(false)]);
  assert.ok(journal().includes('GOING_AWAY'));
  assert.ok(log.includes('[ComputerActuator] abandoning a 1: disabled'));
  assert.equal(surface.armed, false);
  await registration.setEnabled(true);
  await ls.next('subscribe');
  // One subscription from the start and one from the last enabling; the overtaken enabling added
  // none.
  assert.equal(journal().filter((entry) => entry === 'subscribe').length, 2);
});

test('a request that arrives while the kill switch takes effect is not carried out', async () => {
  const { ls, surface, registration, request, answer } = await desktop();
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  // Holds up the report that the actuator is leaving, which keeps the stream open long enough for
  // a request to arrive.
  ls.onCall = ({ call }) => (call === 'reportStatus' ? held : undefined);
  const off = registration.setEnabled(false);
  request('a 1', click);
  assert.equal((await answer('a 1')).failed, 'ABANDONED');
  letGo();
  await off;
  // The request was given up before its turn, so not even a harmless call reached the surface.
  assert.deepEqual(surface.names, []);
});

test('an actuator that is turned off while it connects stays off', async (t) => {
  const { ls, registration, reconnect, journal } = await desktop();
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  ls.onCall = ({ call }) => (call === 'subscribe' ? held : undefined);
  await reconnect();
  // On a busy machine the stream may open later than the client would wait.
  holdNewTimers(t);
  // Turned off before the held subscription may go through, so the client has to finish connecting
  // and then say goodbye.
  const off = registration.setEnabled(false);
  letGo();
  await off;
  // Being the last entry, the goodbye wasn't followed by another subscription.
  assert.equal(journal().at(-1), 'GOING_AWAY');
  assert.equal(registration.state().connected, false);
});

test('after dispose every request has its answer, and neither surface nor host is called', async () => {
  let states = 0;
  const { surface, registration, request, journal } = await desktop({ onState: () => states++ });
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  surface.onCall = () => held;
  // Aborting does nothing here, so the held call outlasts the disposal's attempt to end it and
  // `dispose` has to wait for it.
  surface.abort = () => {};
  request('a 1', click);
  await until('an action', () => surface.names.length === 1);
  let disposed = false;
  const disposing = registration.dispose().then(() => {
    disposed = true;
  });
  await until('the goodbye', () => journal().includes('GOING_AWAY'));
  // The goodbye has gone out, yet the disposal isn't over while a request still runs.
  assert.equal(disposed, false);
  letGo();
  await disposing;
  const after = states;
  // Everything that could wake the actuator again: input, a new executor, the switch, a refresh
  // and a second disposal. None may report a state.
  surface.userInput('mouse');
  surface.executor({ state: 'ready' });
  await registration.setEnabled(true);
  await registration.refreshHello();
  await registration.dispose();
  assert.equal(states, after);
});

test('an actuator that cannot be registered leaves no listeners behind', async () => {
  const { client, surface } = await desktop();
  const second = new DesktopSurface();
  let listeners = 0;
  // Counts instead of listening, to show whether registration got as far as the surface.
  second.onUserInput = () => {
    listeners++;
    return () => {};
  };
  // The clash rests on both surfaces having the same id.
  assert.equal(second.surfaceId, surface.surfaceId);
  assert.throws(() => registerComputerActuator({ client, driver: second }), /already registered/);
  // The client refuses the id before the handler subscribes to the surface. In the other order the
  // failed actuator would go on hearing input.
  assert.equal(listeners, 0);
});
