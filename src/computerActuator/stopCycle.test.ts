import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { Code } from '@connectrpc/connect';
import { refusal } from '../../standins/languageServer/actuatorService.ts';
import { holdNewTimers } from '../../test/actuator.ts';
import { action, cleanUpDesktops, desktop, seen } from '../../test/computer.ts';
import { until } from '../../test/until.ts';
import { ActuatorStatus } from '../actuator/proto/gen/actuator_pb.js';
import { ComputerDriverError } from './driver/contract.ts';

afterEach(cleanUpDesktops);

/**
 * Two clicks, so that a batch which went on after the pause would show up as a second `click` on
 * the surface.
 */
const clicks = { ...seen, actions: [action('CLICK'), action('CLICK')] };
const typing = { ...seen, actions: [action('TYPE', { text: 'x' })] };
const press = { ...seen, actions: [action('AX_PRESS', { ref: 's1:e1' })] };
const resumed = 'USER_RESUME stop handled; the LS ends the turn';

/** A desktop whose first click never ends by itself. */
async function clicking(...options: Parameters<typeof desktop>) {
  const all = await desktop(...options);
  const { surface, request } = all;
  surface.onCall = ({ name }) => (name === 'click' ? new Promise(() => {}) : undefined);
  request('a 1', clicks);
  // Pausing before the click has arrived would test a request that never got under way.
  await until('the click', () => surface.names.includes('click'));
  return all;
}

test('a Stop is reported, answered and lifted, in this order', async () => {
  const states: string[] = [];
  const { surface, registration, run, journal } = await clicking({
    onState: ({ paused, pauseCause, agentActive }) =>
      states.push(`${paused} ${pauseCause} ${agentActive}`),
  });
  await registration.stop();
  // The answer to `a 1` is held until the report of the Stop is through, and the resume is queued
  // only after the lift.
  assert.deepEqual(journal(), [
    'subscribe',
    'USER_STOP user Stop @time',
    'a 1: USER_STOP',
    resumed,
  ]);
  assert.deepEqual(surface.names, ['click']);
  assert.ok(states.includes('true user_stop false'));
  assert.equal(registration.state().paused, false);
  assert.equal((await run('a 2', typing)).ok, true);
});

test('the resume waits for answers to requests that still came while it waited', async (t) => {
  const { ls, surface, registration, request, journal } = await clicking();
  // On a busy machine the answers may take longer than the actuator's patience.
  holdNewTimers(t);
  // Reports are noted when they arrive but answers only when their handling ends, so a resume in
  // last place really came after the answers were complete.
  const taken: string[] = [];
  ls.onCall = async ({ call, message }) => {
    if (call === 'reportStatus') taken.push(`${ActuatorStatus[message.status?.status ?? 0]}`);
    if (call !== 'fulfill') return;
    await pause(20);
    // `c 1` arrives while the answer to `b 1` is still under way. A wait that collected the open
    // answers just once would miss it, so the cycle has to look again after each round.
    if (message.requestId === 'b 1') request('c 1', typing);
    await pause(20);
    taken.push(message.requestId);
  };
  // Runs in the middle of the lift, when the desktop still counts as paused, so `b 1` is cut off
  // as well.
  surface.onClearAbort = () => {
    request('b 1', typing);
    return until('the answer to the other agent', () => journal().includes('b 1: USER_STOP'));
  };
  await registration.stop();
  assert.deepEqual(taken, ['USER_STOP', 'a 1', 'b 1', 'c 1', 'USER_RESUME']);
});

test('while the user has the desktop, requests are refused with the text of the latest pause', async () => {
  const { surface, registration, request, journal } = await clicking();
  const { promise: lifting, resolve: lift } = Promise.withResolvers<void>();
  surface.onClearAbort = () => lifting;
  assert.ok(surface.armed);
  surface.userInput('mouse');
  // More input during a takeover says nothing new and adds no report, whereas the Stop below
  // replaces the takeover.
  surface.userInput('keyboard');
  assert.ok(!surface.armed);
  await until('three entries in the journal', () => journal().length === 3);
  // The cycle is stuck in the lift at this point, so the Stop waits in the queue and `b 1` has to
  // wait with it.
  const stopped = registration.stop('enough');
  request('b 1', typing);
  // Long enough for an answer that doesn't wait for the report.
  for (const osVersion of ['16', '17']) {
    // A changed description gives each refresh something to send. The resulting `update` entries
    // are filtered out below.
    surface.description.osVersion = osVersion;
    await registration.refreshHello();
  }
  lift();
  await stopped;
  assert.deepEqual(
    journal().filter((entry) => entry !== 'update'),
    [
      'subscribe',
      'USER_TAKEOVER real input: mouse @time',
      'a 1: USER_TAKEOVER',
      'USER_STOP enough @time',
      'b 1: USER_STOP',
      resumed,
    ],
  );
});

test('a report that got lost with its stream goes out on the next one, and only then the fence is lifted', async () => {
  const { ls, surface, registration, reconnect, journal } = await clicking();
  const { promise: held, resolve: letGo } = Promise.withResolvers<void>();
  // Holds the report in the middle of its call, so that the stream can end before the call
  // returns.
  ls.onCall = ({ call }) => (call === 'reportStatus' ? held : undefined);
  const stopped = registration.stop();
  await until('two entries in the journal', () => journal().length === 2);
  // `gate` is declared on the next line, which is fine because the handler cannot run before this
  // synchronous stretch is over.
  ls.onCall = ({ call }) => (call === 'subscribe' ? gate : undefined);
  const { promise: gate, resolve: open } = Promise.withResolvers<void>();
  const back = reconnect();
  await until('the end of the stream', () => !registration.state().connected);
  // The call now returns, but the stream it began on is gone. The report therefore stays at the
  // head of the queue, and `stop` resolves with the desktop still paused.
  letGo();
  await stopped;
  assert.ok(registration.state().paused);
  assert.deepEqual(surface.names, ['click']);
  open();
  await back;
  await until('the resume', () => journal().at(-1) === resumed);
  assert.equal(registration.state().paused, false);
  // The answer is left out because only the order of the reports matters here: the Stop goes out
  // once on each stream, and the resume once after that.
  const reports = journal().filter((entry) => entry !== 'a 1: USER_STOP');
  const report = 'USER_STOP user Stop @time';
  assert.deepEqual(reports, ['subscribe', report, 'subscribe', report, resumed]);
});

test('a resume whose report fails is sent again, three times at most', async () => {
  const stopWith = async (failures: number) => {
    const { ls, registration, journal } = await desktop();
    ls.onCall = (received) => {
      if (received.call !== 'reportStatus') return;
      const isResume = received.message.status?.status === ActuatorStatus.USER_RESUME;
      // Counts down once per resume. With 2 the third attempt gets through, with 9 all three fail,
      // and the journal looks the same in both cases.
      if (isResume && failures-- > 0) throw refusal(Code.Unavailable, '');
    };
    await registration.stop();
    // The local pause ends before the resume is queued, so a server that cannot be reached does
    // not keep the desktop paused.
    assert.equal(registration.state().paused, false);
    assert.deepEqual(journal().slice(2), [resumed, resumed, resumed]);
  };
  await Promise.all([stopWith(2), stopWith(9)]);
});

test('an agent that is taken over before the server gets the resume stays taken over there too', async () => {
  const { ls, registration, run, journal } = await desktop();
  await run('b 1', press);
  ls.onCall = (received) => {
    if (received.call !== 'reportStatus') return;
    if (received.message.status?.status !== ActuatorStatus.USER_RESUME) return;
    // Acts once: the first resume fails just as `b` is taken over, and the second gets through.
    ls.onCall = undefined;
    registration.pauseAgent('b');
    throw refusal(Code.Unavailable, '');
  };
  await registration.stop();
  const takeover = 'USER_TAKEOVER b';
  // A resume for all agents also clears the takeover of `b` on the server, so the takeover is
  // repeated after it.
  assert.deepEqual(journal().slice(3), [resumed, takeover, resumed, takeover]);
});

test('an answer waits until the server knows of the Stop, or cannot be told', async () => {
  const { ls, registration, answer, journal } = await clicking();
  ls.onCall = (received) => {
    // Only the Stop fails, three times. After that the answer is released anyway, as it would
    // otherwise wait for good.
    if (received.call !== 'reportStatus') return;
    if (received.message.status?.status !== ActuatorStatus.USER_STOP) return;
    throw refusal(Code.Unavailable, '');
  };
  await registration.stop();
  await answer('a 1');
  const report = 'USER_STOP user Stop @time';
  assert.deepEqual(journal().slice(1), [report, report, report, 'a 1: USER_STOP', resumed]);
});

test('a fence that the server still holds from before is lifted at subscribe', async () => {
  const { ls, registration, reconnect, journal } = await desktop();
  // `x` has sent no request, and its takeover leaves no entry in the journal. The resume at the
  // end is not followed by a repeat of it either.
  registration.pauseAgent('x');
  // This pause names one agent and so does not hold back the others. The one set below names none,
  // which means all agents, and must be lifted.
  ls.ack = {
    actuatorTypeCompatible: true,
    activePauses: [{ status: ActuatorStatus.USER_STOP, rootConversationId: 'a' }],
  };
  await reconnect();
  await until('a stream', () => registration.state().connected);
  ls.ack.activePauses = [{ status: ActuatorStatus.USER_TAKEOVER }];
  await reconnect();
  await until('a fourth entry in the journal', () => journal().length > 3);
  assert.deepEqual(journal().slice(3), ['USER_RESUME actuator-wide fence lifted at subscribe']);
});

test('real input beside background work only lifts the fence of the surface', async () => {
  const { surface, run, journal } = await desktop();
  const snapshot = action('AX_SNAPSHOT', { app: 'Notes' });
  assert.equal((await run('a 1', { ...seen, actions: [snapshot] })).ok, true);
  // Neither a pause nor a report may come of this: the next request has to succeed, and the
  // journal holds nothing but the answers.
  surface.userInput('mouse');
  assert.equal((await run('a 2', press)).ok, true);
  assert.deepEqual(journal(), ['subscribe', 'a 1: ok', 'a 2: ok']);
});

test('a takeover that only the surface has noticed ends the turn too', async () => {
  const { surface, run, journal } = await desktop();
  // The surface fails the click without having announced any user input, so the error code is the
  // sole sign of the takeover.
  surface.onCall = () => {
    throw new ComputerDriverError('USER_TAKEOVER', 'USER_TAKEOVER: seen first');
  };
  assert.equal((await run('a 1', clicks)).error, 'USER_TAKEOVER: seen first');
  await until('the resume', () => journal().at(-1) === resumed);
  assert.deepEqual(journal().slice(1, 3), [
    'USER_TAKEOVER the surface reported a takeover during the batch @time',
    'a 1: USER_TAKEOVER',
  ]);
});

test('a fence that the surface cannot lift keeps the desktop paused until the next attempt', async () => {
  const { surface, registration, log, journal, run } = await desktop();
  surface.onClearAbort = () => {
    throw new Error('executor is busy');
  };
  await registration.stop();
  // The failed lift ends the cycle with a log entry but leaves the pause in place, and `stop`
  // still resolves. `resume` then starts the cycle anew.
  assert.ok(registration.state().paused);
  assert.match(log.join('\n'), /the user's stop is not finished: Error: executor is busy/);
  surface.onClearAbort = undefined;
  await registration.resume();
  assert.equal(journal().at(-1), resumed);

  // Outside a pause a request runs into the same refusal, and there it comes back as that
  // request's error.
  surface.onClearAbort = () => {
    throw new Error('executor is busy');
  };
  const { error } = await run('a 1', typing);
  assert.equal(error, 'ACTION_FAILED: Error: executor is busy');
});

test('a Stop during the lift fences the surface again', async () => {
  const { surface, registration, journal } = await clicking();
  const fences: string[] = [];
  const abort = surface.abort.bind(surface);
  surface.abort = (scope) => {
    fences.push('up');
    abort(scope);
  };
  surface.onClearAbort = () => {
    // Stops during the first lift only. Waiting for `stop` here would block for good, since it
    // resolves when the cycle ends and the cycle is waiting for this lift.
    if (!fences.includes('down')) void registration.stop();
    fences.push('down');
  };
  surface.userInput('mouse');
  await until('the resume', () => journal().at(-1) === resumed);
  // The third fence is needed as the lift may have come after the second.
  assert.deepEqual(fences, ['up', 'up', 'down', 'up', 'down']);
  assert.deepEqual(journal().slice(1), [
    'USER_TAKEOVER real input: mouse @time',
    'a 1: USER_TAKEOVER',
    'USER_STOP user Stop @time',
    resumed,
  ]);
});

test('the server hears at once of a Stop during the lift, whatever the agents ask meanwhile', async (t) => {
  const { surface, registration, request, journal } = await clicking();
  // The report must not need the end of any time limit.
  holdNewTimers(t);
  // `b 1` is answered after the Stop has been reported, so a cycle that waited for that answer
  // before reporting would wait for itself.
  surface.onClearAbort = () => {
    surface.onClearAbort = undefined;
    void registration.stop();
    request('b 1', typing);
    // Until the request has come.
    return pause(100);
  };
  surface.userInput('mouse');
  await until('the report', () => journal().includes('USER_STOP user Stop @time'));
  await until('the resume', () => journal().at(-1) === resumed);
});

test('an executor that restarts during the lift does not stay fenced', async () => {
  const { surface, registration, run } = await desktop();
  // Gives `b` a fence of its own, which the cycle lifts by a second call that names the agent.
  registration.pauseAgent('b');
  surface.onClearAbort = (scope) => {
    // The general lift comes first and has no scope, so it passes untouched and the restart falls
    // into the lift for `b`.
    if (!scope?.actorId) return;
    surface.onClearAbort = undefined;
    surface.executor({ state: 'exited', reason: 'signal 9' });
    surface.executor({ state: 'ready' });
  };
  await registration.stop();
  assert.equal((await run('a 1', typing)).error, '');
});
