/*
 * Runs a real `PreviewManager` against a fake helper and a fake sink, and checks which requests
 * the helper gets, in which order, and what viewers see meanwhile. `preview()` builds this setup:
 * each request becomes a short line in `asked`, and the listeners that the manager registers are
 * kept so that a test can send frames, state events or an exit itself. A test changes the demand
 * or the situation, then awaits `calls()`, which lets the manager's queue run dry and empties the
 * list. What is checked before that await must have happened synchronously. Stream ids count up
 * from `s1` within a test, so an expected id also tells how many starts were answered before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { HelperEvent } from '../helper/helperChild.ts';
import type { FrameRecord } from './frameRecords.ts';
import type { PreviewAgent } from './previewChoice.ts';
import { PREVIEW_RETRY_MS, PreviewManager } from './previewManager.ts';
import type { PreviewStream } from './previewStream.ts';
import type { PreviewTarget } from './previewTargets.ts';

type Fields = Record<string, unknown>;

/**
 * The root is derived from the actor, so a demand for `root a` covers the agent `a` and no other.
 */
const agent = (actorId: string, fields: Partial<PreviewAgent> = {}): PreviewAgent => ({
  actorId,
  stopped: false,
  mode: 'background',
  root: `root ${actorId}`,
  userControl: false,
  ...fields,
});
/**
 * Makes a new `policyArgs` object at each call. Streams still go on across calls, because rules
 * are compared by their content and not by identity.
 */
const target = (actorId: string, appId: string, fields: Partial<PreviewTarget> = {}) => ({
  actorId,
  mode: 'window' as const,
  appId,
  policyArgs: { allowed_bundle_ids: [appId] },
  atMs: 0,
  ...fields,
});

/** A manager, its requests to the helper, and what its viewers get. */
function preview() {
  const asked: string[] = [];
  const log: string[] = [];
  const frames: string[] = [];
  // The sink replaces `streams` at every change. `canConfigure` is what the next probe reports,
  // and `lastId` is the number of the latest stream id.
  const state = { streams: [] as PreviewStream[], canConfigure: true, lastId: 0 };
  // Placeholders until the manager's constructor registers its own listeners.
  const listeners = {
    frame: (_record: FrameRecord) => {},
    state: (_event: HelperEvent) => {},
    exit: (_how: string) => {},
  };
  /** Replaces the helper's ordinary answers. */
  const answers: Record<string, (fields: Fields) => Fields | Promise<Fields> | undefined> = {};
  const manager = new PreviewManager({
    helper: {
      onFrame: (listener) => (listeners.frame = listener),
      onEvent: (_name, listener) => (listeners.state = listener),
      onExit: (listener) => (listeners.exit = listener),
      probe: async () => ({ ok: true, preview_configure: state.canConfigure }),
      async call(op, fields = {}) {
        const { stream_id, app, window_id, max_long_edge_px, on } = fields as Fields;
        // Gives lines such as `start notes 5 1280`. Only undefined fields are left out, so `on:
        // false` still appears, as in `user_control s1 false`. The frame rate isn't recorded.
        const words = [op.replace('preview_', ''), stream_id, app, window_id, max_long_edge_px, on];
        asked.push(words.filter((word) => word !== undefined).join(' '));
        // A test can hold a request open by returning a promise here. The answer is spread last,
        // so it can override `ok`. A refused start uses up an id all the same.
        const answer = await answers[op]?.(fields as Fields);
        return {
          ok: true,
          ...(op === 'preview_start' && { stream_id: `s${++state.lastId}` }),
          ...answer,
        };
      },
    },
    sink: {
      onStreams: (streams) => (state.streams = streams),
      onFrame: ({ streamId }, { tsMs }) => frames.push(`${streamId} ${tsMs}`),
    },
    log: (line) => log.push(line),
  });
  return {
    manager,
    asked,
    log,
    frames,
    state,
    listeners,
    answers,
    show: (targets: PreviewTarget[], agents: PreviewAgent[], flags = {}) =>
      manager.update({ targets, agents, paused: false, userStopped: false, ...flags }),
    shown: () => state.streams.map(({ streamId, appId }) => `${streamId} ${appId}`),
    /** The helper's requests since the last call of this, once no more come. */
    async calls() {
      // The manager works through chained promises, one request after another, so a single turn
      // wouldn't be enough. `setImmediate` is left out of the mocked timers in the tests, or this
      // would hang.
      for (let i = 0; i < 50; i++) await turn();
      return asked.splice(0);
    },
    frame: (streamId: string, fields: Partial<FrameRecord> = {}) =>
      listeners.frame({
        streamId,
        tsMs: 1,
        widthPx: 1,
        heightPx: 1,
        redacted: false,
        minimized: false,
        codec: '',
        key: false,
        payload: Buffer.from('x'),
        ...fields,
      }),
  };
}

test("streams follow the viewers' demand, and end for them before the helper is told", async () => {
  const { manager, show, shown, calls, frame, frames } = preview();
  const agents = [agent('a'), agent('b')];
  show([target('a', 'notes', { windowId: 5 }), target('b', 'mail')], agents);
  assert.deepEqual(await calls(), []);
  manager.setDemand(1, []);
  // The first situation came without viewers and started nothing, but the manager kept it, so the
  // demand alone is enough now. Each start is followed by a keyframe request, as the first
  // keyframe may have come before the stream was known.
  assert.deepEqual(await calls(), [
    'start notes 5 1280',
    'keyframe s1',
    'start mail 1280',
    'keyframe s2',
  ]);
  assert.deepEqual(shown(), ['s1 notes', 's2 mail']);
  // The same rules in a higher version, and another window.
  show([target('a', 'notes', { windowId: 6 }), target('b', 'mail')], agents);
  // A new window alone keeps the stream and its id. Changed rules, an other agent or an other root
  // would replace it.
  assert.deepEqual(await calls(), ['retarget s1 6', 'keyframe s1']);

  // Other rules for the same app make it a different source. The old stream must vanish before any
  // request is answered, or viewers would get frames under rules that no longer hold.
  const policyArgs = { allowed_bundle_ids: [] };
  show([target('a', 'notes', { policyArgs }), target('b', 'mail')], agents);
  assert.deepEqual(shown(), ['s2 mail']);
  // The helper hasn't been told to stop `s1` yet and may still send frames of it. They are
  // discarded, while those of `s2` pass.
  frame('s1');
  frame('s2');
  assert.deepEqual(frames, ['s2 1']);
  assert.deepEqual(await calls(), ['stop s1', 'start notes 1280', 'keyframe s3']);
  // If two agents work in one app, the latest gets the stream.
  show([target('b', 'notes'), target('a', 'notes')], agents);
  // `s3` showed the same app but belonged to `a`. The stream now belongs to `b`, so it is replaced
  // and not taken over.
  assert.deepEqual(await calls(), ['stop s2', 'stop s3', 'start notes 1280', 'keyframe s4']);

  // The remote device watches only the conversation of `a`. The target of `b` is skipped, so the
  // older target of `a` gets the app's stream.
  manager.setDemand(0, ['root a']);
  assert.deepEqual(shown(), []);
  assert.deepEqual(await calls(), ['stop s4', 'start notes 1280', 'keyframe s5']);
  await manager.stop();
  assert.deepEqual([shown(), await calls()], [[], ['stop s5']]);
});

test('the whole display is streamed only to Hub pages, while an agent works there', async () => {
  const { manager, show, calls } = preview();
  const display = target('a', '', { mode: 'display' });
  manager.setDemand(0, ['root a']);
  show([display], [agent('a', { mode: 'foreground' })]);
  assert.deepEqual(await calls(), []);
  manager.setDemand(1, []);
  // A display stream has no app, so the line holds only the size.
  assert.deepEqual(await calls(), ['start 1280', 'keyframe s1']);
  // The target is still there, but the agent is back in the background mode, which is enough to
  // end the display stream.
  show([display], [agent('a')]);
  assert.deepEqual(await calls(), ['stop s1']);
});

test('all streams shrink before a fifth begins, and grow when it has gone', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  // The manager measures a stream's age with `performance.now`, which the mocked timers don't
  // move. Tied to the mocked `Date`, it advances with `tick`.
  t.mock.method(performance, 'now', Date.now);
  const { manager, state, show, calls, listeners } = preview();
  const apps = ['a', 'b', 'c', 'd', 'e'];
  const targets = apps.map((app) => target('a', app));
  manager.setDemand(1, []);
  show(targets.slice(1), [agent('a')]);
  await calls();
  show(targets, [agent('a')]);
  const shrink = [1, 2, 3, 4].map((id) => `configure s${id} 960`);
  // Five wanted streams fall into the tier of up to eight, with 960 px. The four running ones are
  // configured first, so the total load never has five streams at a mix of the larger size.
  assert.deepEqual(await calls(), [...shrink, 'start a 960', 'keyframe s5']);
  // `a` is the first target but the last to start. Running streams keep slots 0 to 3, so it gets
  // the lowest free one.
  assert.equal(state.streams.find(({ appId }) => appId === 'a')?.slot, 4);
  show(targets.slice(1), [agent('a')]);
  assert.deepEqual(await calls(), [
    'stop s5',
    ...shrink.map((line) => line.replace('960', '1280')),
  ]);

  state.canConfigure = false;
  // Makes the streams old enough that the exit isn't blamed on them, so they start again at once
  // as `s6` to `s9`. The exit also discards the old probe result, so the new helper is asked and
  // says no.
  t.mock.timers.tick(PREVIEW_RETRY_MS);
  listeners.exit('');
  await calls();
  show(targets, [agent('a')]);
  // Without `preview_configure` the four running streams keep 1280 px, and only the new one starts
  // with 960.
  assert.deepEqual(await calls(), ['start a 960', 'keyframe s10']);
  // The streams had just begun, so they may have caused the crash.
  listeners.exit('');
  assert.deepEqual(await calls(), []);
});

test('a stream that fails is tried again after a while', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { manager, show, calls, log, answers, listeners } = preview();
  const error = 'ACTION_FAILED: window_app_mismatch';
  answers.preview_start = () => ({ ok: false, error_code: 'ACTION_FAILED', error });
  manager.setDemand(1, []);
  show([target('a', 'notes', { windowId: 5 })], [agent('a')]);
  // The window may have closed, so the second attempt leaves the window to the helper. Both are
  // refused, which uses up `s1` and `s2`.
  assert.deepEqual(await calls(), ['start notes 5 1280', 'start notes 1280']);
  assert.match(log[0] ?? '', /BUG preview_start window:notes window_id 5 is not a window of that/);
  // A change of demand runs the queue again, but the failed key is resting and must not be retried
  // early.
  manager.setDemand(2, []);
  assert.deepEqual(await calls(), []);
  answers.preview_start = () => undefined;
  t.mock.timers.tick(PREVIEW_RETRY_MS);
  assert.deepEqual(await calls(), ['start notes 5 1280', 'keyframe s3']);
  // An end reported by the helper rests the key just like a refused start, and no stop is sent for
  // it.
  listeners.state({ event: 'preview_state', stream_id: 's3', state: 'ended', reason: 'gone' });
  assert.deepEqual(await calls(), []);
  t.mock.timers.tick(PREVIEW_RETRY_MS);
  assert.deepEqual(await calls(), ['start notes 5 1280', 'keyframe s4']);
});

test('a stream that ends before the reply to its start is not shown, but tried again', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { manager, show, shown, calls, answers, listeners } = preview();
  answers.preview_start = () => {
    // Comes while the start is still unanswered, so the manager doesn't know `s1` yet. It has to
    // remember the id, or it would show a stream that has already ended. The retry gets `s2`,
    // which the repeated event for `s1` doesn't affect.
    listeners.state({ event: 'preview_state', stream_id: 's1', state: 'ended' });
    return undefined;
  };
  manager.setDemand(1, []);
  show([target('a', 'notes')], [agent('a')]);
  await calls();
  assert.deepEqual(shown(), []);
  t.mock.timers.tick(PREVIEW_RETRY_MS);
  await calls();
  assert.deepEqual(shown(), ['s2 notes']);
});

test('a stream that is not wanted any more once it has begun ends before viewers see it', async () => {
  const { manager, show, shown, calls, answers } = preview();
  manager.setDemand(1, []);
  const { promise, resolve } = Promise.withResolvers<Fields>();
  answers.preview_start = () => promise;
  show([target('a', 'notes')], [agent('a')]);
  assert.deepEqual(await calls(), ['start notes 1280']);
  // Only the root differs, but that makes it another source: other remote devices may watch it.
  // The reply for `s1` then belongs to nothing that is wanted.
  show([target('a', 'notes')], [agent('a', { root: 'another' })]);
  answers.preview_start = () => undefined;
  resolve({});
  assert.deepEqual(await calls(), ['stop s1', 'start notes 1280', 'keyframe s2']);
  assert.deepEqual(shown(), ['s2 notes']);
});

test('a new helper starts the streams anew, and is not told of those of the former one', async () => {
  const { manager, show, shown, calls, answers, listeners } = preview();
  manager.setDemand(1, []);
  show([target('a', 'notes'), target('a', 'mail')], [agent('a')]);
  await calls();
  const { promise, resolve } = Promise.withResolvers<Fields>();
  // Holds the first stop open, so that `s2` is still waiting to be stopped when the helper exits.
  answers.preview_stop = () => promise;
  show([], [agent('a')]);
  show([target('a', 'files')], [agent('a')]);
  assert.deepEqual(await calls(), ['stop s1']);
  listeners.exit('code=1, signal=null');
  assert.deepEqual(shown(), []);
  resolve({ ok: false });
  // No `stop s2`: the exit cleared the ids still to be stopped, as a new helper may use them for
  // its own streams. The failed reply to the first stop doesn't keep the queue from going on.
  assert.deepEqual(await calls(), ['start files 1280', 'keyframe s3']);
});

test('black frames have a reason, which is `starting` for the first ones', async () => {
  const { manager, show, state, calls, frame, listeners } = preview();
  manager.setDemand(1, []);
  show([target('a', 'notes')], [agent('a')]);
  await calls();
  // The sink holds the manager's own stream objects, so this reads their present state. `trim`
  // removes the space that is left when there is no reason.
  const seen = () => [state.streams[0]?.state, state.streams[0]?.redactReason].join(' ').trim();
  const after = (fields: Partial<FrameRecord>) => {
    frame('s1', fields);
    return seen();
  };
  const redacted = true;
  assert.equal(seen(), 'redacted starting');
  assert.equal(after({ redacted, payload: Buffer.alloc(0) }), 'redacted starting');
  const four = Array.from({ length: 4 }, () => after({ redacted }));
  // Three redacted frames with a payload still count as starting up. The fourth is taken as the
  // effect of the rules.
  assert.deepEqual(four, [...Array(3).fill('redacted starting'), 'redacted policy']);
  assert.equal(after({}), 'live');
  // The helper's reason `hold` is shown to viewers as `starting`, even after the stream was live.
  assert.equal(after({ redacted, redactReason: 'hold' }), 'redacted starting');
  assert.equal(after({ redacted, redactReason: 'secure_field' }), 'redacted secure_field');
  // Minimized wins over redacted if a frame has both flags.
  assert.equal(after({ minimized: true, redacted }), 'minimized');
  const event = { event: 'preview_state', stream_id: 's1', state: 'redacted' };
  listeners.state({ ...event, reason: 'screen_locked' });
  assert.equal(seen(), 'redacted screen_locked');
  // An unknown state leaves the last known one in place.
  listeners.state({ ...event, state: 'odd' });
  assert.equal(seen(), 'redacted screen_locked');
});

test('a stream goes on while the user has taken its agent over, and ends at a Stop', async () => {
  const { manager, show, state, calls } = preview();
  const targets = [target('a', 'notes')];
  manager.setDemand(1, ['root a']);
  show(targets, [agent('a')]);
  await calls();
  const gated = () => state.streams.map(({ remoteGated }) => remoteGated);
  show(targets, [agent('a', { userControl: true, stopped: true })]);
  // The array is evaluated in order, so the gate is read before the helper has handled anything:
  // remote devices are shut out at once. The stopped agent keeps its stream because the user
  // controls it.
  assert.deepEqual([gated(), await calls()], [[true], ['user_control s1 true']]);
  show(targets, [agent('a')]);
  // The keyframe is requested only after the helper has accepted the change, as remote devices
  // need one to go on.
  assert.deepEqual([gated(), await calls()], [[false], ['user_control s1 false', 'keyframe s1']]);
  // A pause counts as user control for every stream, whatever the agents' own flags say.
  show(targets, [agent('a')], { paused: true });
  assert.deepEqual(await calls(), ['user_control s1 true']);
  show(targets, [agent('a')], { paused: true, userStopped: true });
  // The stream is dropped before user control is worked out, so the helper gets just the stop and
  // no `user_control` line.
  assert.deepEqual([gated(), await calls()], [[], ['stop s1']]);
});
