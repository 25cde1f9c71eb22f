/*
 * Exercises RtcSender against a transport held in memory. Each test gets its own instance from
 * sender(), which records messages to viewers, samples, hook calls and log lines in arrays as
 * short strings. The mutable state object steers what the transport does next, and events() lets a
 * test play the transport's part. The arrays keep growing, so tests empty them between steps, and
 * the steps of one test build on each other.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentActivity } from '../../computerActuator/agents.ts';
import type { FrameRecord } from '../preview/frameRecords.ts';
import type { PreviewStream } from '../preview/previewStream.ts';
import { RtcSender } from './rtcSender.ts';
import type { RtcTransport, RtcTransportEvents } from './rtcTransport.ts';
import { MAX_DC_MESSAGE_BYTES, type ViewedAgent } from './viewerProtocol.ts';

const candidate = (address: string, type = 'host') =>
  `a=candidate:1 1 udp 1 ${address} 9 typ ${type}`;
/**
 * The empty last element ends the text with a line break, so a test can append a line of its own.
 * The two mids give a Hub page two tracks, even though the sender is set up with four slots.
 */
const description = (...candidates: string[]) =>
  ['v=0', 'm=video 9', 'a=mid:v0', 'm=video 9', 'a=mid:v1', ...candidates, ''].join('\r\n');
const LOOPBACK = description(candidate('127.0.0.1'));

const agent = (id: string, root: string, stopped = false) =>
  ({ actor: { id, colorIndex: 3 }, rootConversationId: root, stopped }) as ViewedAgent;
const stream = (slot: number, root = 'R', fields: Partial<PreviewStream> = {}) =>
  ({
    streamId: `s${slot}`,
    slot,
    root,
    mode: 'window',
    appId: 'app',
    bundleId: 'app',
    actorId: 'a',
    state: 'live',
    remoteGated: false,
    ...fields,
  }) as PreviewStream;
const frame = (key: boolean, fields: Partial<FrameRecord> = {}) =>
  ({
    tsMs: 5,
    key,
    payload: Buffer.from('x'),
    widthPx: 1,
    redacted: false,
    ...fields,
  }) as FrameRecord;

const id = (digit: string) => digit.repeat(32);

function sender() {
  const said: string[] = [];
  const samples: string[] = [];
  const calls: string[] = [];
  const log: string[] = [];
  // Read at the time of each call, so a test can change a field between two calls.
  const state = { offer: LOOPBACK, mids: ['0', '1'], takes: true, hold: Promise.resolve() };
  let events!: RtcTransportEvents;
  const transport: RtcTransport = {
    setEvents: (given) => {
      events = given;
    },
    async openLocal() {
      // The promise is picked up when the call starts. Replacing state.hold later lets new calls
      // through while earlier ones still wait.
      await state.hold;
      return state.offer;
    },
    async openRemote() {
      await state.hold;
      return { sdp: description(candidate('x.local'), candidate('10.0.0.1')), mids: state.mids };
    },
    async answer(_, sdp) {
      if (sdp.includes('refused')) throw new Error('refused');
      calls.push('answer');
    },
    close: (session) => void calls.push(`close ${session[0]}`),
    dcSend(_, text) {
      // Shortens a message to its type and what it is about: agent ids, mid=streamId pairs or one
      // stream id, as in "streams 0=s4 1=s3".
      const { t, agents, streams, streamId } = JSON.parse(text);
      const names = agents?.map(({ actor }: ViewedAgent) => actor.id);
      const tracks = streams?.map(
        (one: { mid: string; streamId: string }) => `${one.mid}=${one.streamId}`,
      );
      said.push([t, names ?? tracks ?? streamId].flat().join(' '));
    },
    // The number is the index of the session's track, not the stream's own slot.
    sendSample(_, { slot, key }) {
      samples.push(`${slot}${key ? ' key' : ''}`);
      // False means that the frame was lost, which makes the sender hold the track until a
      // keyframe.
      return state.takes;
    },
    stats: async () => [],
    stop() {},
  };
  const rtc = new RtcSender({
    transport,
    slots: 4,
    hooks: {
      // A Hub page has no root, so its commands are recorded by type alone.
      onControl: (message, _, root) => calls.push([message.t, root].filter(Boolean).join(' ')),
      onDemand: (local, roots) => calls.push(['demand', local, ...roots].join(' ')),
      onNeedKeyframe: () => calls.push('keyframes'),
      onStreamKeyframe: (streamId) => calls.push(`keyframe ${streamId}`),
      log: (line) => log.push(line),
    },
  });
  const remote = (sessionId: string, root = 'R', deadlineMs = Date.now() + 60_000) =>
    rtc.openRemote({ sessionId, root, deviceId: 'd', offerSdp: '', iceServers: [], deadlineMs });
  const send = (one: PreviewStream, record: FrameRecord) =>
    rtc.sendFrame(one, { ...record, streamId: one.streamId });
  return { rtc, send, said, samples, calls, log, state, events: () => events, remote };
}

test('a Hub page is reached over loopback only, and there are at most four viewers', async () => {
  const { rtc, calls, state } = sender();
  const lan = candidate('192.168.0.2');
  state.offer = description(lan);
  await assert.rejects(rtc.open(), /no loopback ICE candidate gathered/);
  // With every kind of line end.
  state.offer = `${description(candidate('127.0.0.1'), lan, 'a=x')}\n${lan}\n`;
  const { sdp, sessionId } = await rtc.open();
  // The match starts after "a=", hence the slice. Since a dot stops at a line end, each candidate
  // that was kept would show up as its own match.
  assert.deepEqual(sdp.match(/candidate.*/g), [candidate('127.0.0.1').slice(2)]);
  assert.match(sessionId, /^[0-9a-f]{32}$/);

  const { promise, resolve } = Promise.withResolvers<void>();
  state.hold = promise;
  // One session is open and three are being opened. The reserved places count too, so the next
  // call fails before it reaches the transport.
  const opens = [rtc.open(), rtc.open(), rtc.open()];
  await assert.rejects(rtc.open(), /^Error: VIEWER_LIMIT: at most 4 preview sessions$/);
  resolve();
  const sessions = await Promise.all(opens);
  await assert.rejects(rtc.open(), /VIEWER_LIMIT/);
  calls.length = 0;

  const [first, second] = sessions.map((session) => session.sessionId) as [string, string];
  await assert.rejects(rtc.answer(id('0'), LOOPBACK), /unknown preview session/);
  // One byte over the limit of 65,536. A bad answer is refused before anything is closed, so the
  // same session can still be answered below.
  await assert.rejects(rtc.answer(first, 'x'.repeat(2 ** 16 + 1)), /bad answer/);
  await assert.rejects(rtc.answer(first, 7), /bad answer/);
  await rtc.answer(first, LOOPBACK);
  assert.deepEqual(calls.splice(0), ['answer']);
  const mdns = description(candidate('x.local'));
  await assert.rejects(rtc.answer(first, mdns), /the answer has no loopback ICE candidate/);
  await assert.rejects(rtc.answer(second, `${LOOPBACK}refused`), /refused/);
  // Both failures, the missing loopback candidate and the transport's refusal, closed their
  // session. That leaves two of four places taken, and another page can open.
  assert.equal(calls.filter((call) => call.startsWith('close')).length, 2);
  await rtc.open();
});

test('remote devices never keep a Hub page out', async () => {
  const { rtc, state, events, remote } = sender();
  rtc.setAgents([agent('a', 'R')], false);
  const { promise, resolve } = Promise.withResolvers<void>();
  state.hold = promise;
  const ids = ['1', '2', '3', '4'].map(id);
  // The deadline is far away, so no view ends here by expiring.
  const opening = ids.map((view) => remote(view, 'R', Number.MAX_SAFE_INTEGER));
  state.hold = Promise.resolve();
  // Counts only Hub pages, so the four reserved remote places don't stop it. Once the views go on,
  // the page and three of them fill the four places, and the last view fails its second check.
  await rtc.open();
  resolve();
  await assert.rejects(Promise.all(opening), /VIEWER_LIMIT/);
  const open = () => ids.filter((view) => rtc.hasSession(view)).map(([digit]) => digit);
  assert.deepEqual(open(), ['1', '2', '3']);
  // The view that never connected makes room, not the connected one.
  events().onDcOpen(id('1'));
  await rtc.open();
  // View 1 is older but connected, so view 2 goes, being the first that isn't. View 3 isn't
  // connected either, but one place was enough.
  assert.deepEqual(open(), ['1', '3']);
});

test('a remote device that never connects keeps its place for a minute at most', async (t) => {
  // Must come before the first session, as adding that starts the sender's interval.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { rtc, events, remote } = sender();
  rtc.setAgents([agent('a', 'R')], false);
  for (const digit of ['1', '2']) await remote(id(digit), 'R', Number.MAX_SAFE_INTEGER);
  events().onDcOpen(id('1'));
  const start = performance.now();
  // Only this clock jumps. With the deadlines far off, a single tick must then end the view that
  // never connected and spare the other.
  t.mock.method(performance, 'now', () => start + 61_000);
  t.mock.timers.tick(1000);
  assert.deepEqual([rtc.hasSession(id('1')), rtc.hasSession(id('2'))], [true, false]);
});

test('a video track waits for a keyframe whenever it has missed a frame', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { rtc, send, samples, calls, state, events } = sender();
  await rtc.open();
  const { sessionId } = await rtc.open();
  calls.length = 0;
  // The page has two tracks.
  rtc.setStreams([stream(1), stream(2)]);
  // One request for each of the two sessions, as both were given a new stream.
  assert.deepEqual(calls.splice(0), ['keyframes', 'keyframes']);
  for (const key of [false, true, false]) send(stream(1), frame(key));
  send(stream(2), frame(true));
  send(stream(1), frame(true, { payload: Buffer.alloc(0) }));
  // The first frame is skipped because new tracks wait for a keyframe. The next two reach both
  // sessions. Stream 2 yields no sample on these two-track pages, and neither does the empty
  // payload.
  assert.deepEqual(samples.splice(0), ['1 key', '1 key', '1', '1']);
  state.takes = false;
  t.mock.method(performance, 'now', () => 5_000);
  for (const key of [false, true]) send(stream(1), frame(key));
  // Both frames are refused, but only the first loss asks at once. The second is remembered for
  // the next tick.
  assert.deepEqual(calls.splice(0), ['keyframes']);
  t.mock.method(performance, 'now', () => 5_999);
  t.mock.timers.tick(1000);
  t.mock.timers.tick(1000);
  // The first tick makes the postponed request. The second finds no new loss and asks for nothing.
  assert.deepEqual(calls.splice(0), ['keyframes']);
  state.takes = true;
  for (const key of [false, true]) send(stream(1), frame(key));
  // The two refused frames went to both sessions, giving two plain and two key samples. After that
  // the plain frame is held back and the keyframe adds two more.
  assert.deepEqual(samples.splice(0), ['1', '1', ...Array(4).fill('1 key')]);
  events().onState(sessionId, 'disconnected');
  events().onState(sessionId, 'failed');
  // Only "failed" closed the session: "disconnected" left it alone.
  assert.deepEqual(calls.splice(0), [`close ${sessionId[0]}`, 'demand 1']);
  events().onReset();
  // After a reset the sender drops its sessions without calling close on the transport.
  assert.deepEqual(calls, ['demand 0']);
});

test('a remote device sees one conversation, and only as long as an agent of it runs', async () => {
  const { rtc, send, said, samples, calls, state, events, remote } = sender();
  await assert.rejects(remote('odd'), /INVALID_SESSION/);
  await assert.rejects(remote(id('1')), /NO_STREAMS: no computer agent of that conversation/);
  rtc.setAgents([agent('a', 'R'), agent('x', 'R', true), agent('b', 'other')], false);
  rtc.setStreams([stream(3), stream(0, 'other'), stream(1), stream(2, 'R', { mode: 'display' })]);
  const opened = await remote(id('1'));
  assert.deepEqual(opened.sdp.match(/udp.*host/g), ['udp 1 x.local 9 typ host']);
  // Stream 0 belongs to another conversation and stream 2 shows a display, so neither is carried.
  // The others fill the tracks by slot, not in the order given.
  assert.deepEqual(
    opened.streams.map(({ streamId, mid }) => `${mid}=${streamId}`),
    ['0=s1', '1=s3'],
  );
  const duplicate = remote(id('2'));
  // The first request is still opening, so it is the list of reserved ids that catches the second.
  await assert.rejects(remote(id('2')), /duplicate session id/);
  await duplicate;
  await assert.rejects(
    remote(id('3'), 'R', 0),
    /UNKNOWN_SESSION: the view expired while it opened/,
  );
  state.mids = [];
  // The id can be used again, because the expired attempt never became a session.
  await assert.rejects(remote(id('3')), /INVALID_SDP/);
  rtc.close(id('2'));
  calls.length = 0;

  events().onDcOpen(id('1'));
  // The stopped agent is listed too, as it belongs to the conversation. Nothing was sent before
  // the channel opened.
  assert.deepEqual(said.splice(0), ['agents a x', 'streams 0=s1 1=s3']);
  rtc.sendActivity({ rootConversationId: 'other' } as AgentActivity);
  assert.deepEqual(said, []);
  rtc.setStreams([stream(3), stream(4)]);
  // Stream 3 keeps its track, and stream 4 takes the one that stream 1 left.
  assert.deepEqual(said.splice(0), ['streams 0=s4 1=s3']);

  // The user works in that window now.
  send(stream(3), frame(true));
  send(stream(3, 'R', { remoteGated: true }), frame(true, { widthPx: 2 }));
  // The withheld frame makes the track wait again, so the first of these is skipped and the
  // keyframe passes.
  for (const key of [false, true]) send(stream(3), frame(key, { widthPx: 2 }));
  assert.deepEqual([samples, said.splice(0)], [['1 key', '1 key'], ['frame_meta s3']]);

  // A remote view is extended through renewRemote only.
  assert.equal(rtc.renew(id('1')), false);
  rtc.setAgents([agent('a', 'R', true), agent('b', 'other')], false);
  assert.deepEqual(calls.slice(-2), ['close 1', 'demand 0']);
});

test("viewers' requests are served, though only a few in a second", async (t) => {
  t.mock.timers.enable({ apis: ['Date', 'setInterval'] });
  // Ties both clocks to the mocked date, so one tick moves them together.
  t.mock.method(performance, 'now', () => Date.now());
  const { rtc, send, calls, log, events, said } = sender();
  const { sessionId } = await rtc.open();
  rtc.setStreams([stream(0)]);
  events().onDcOpen(sessionId);
  const ask = (message: object) =>
    events().onDcMessage(sessionId, JSON.stringify({ v: 1, ...message }));
  calls.length = 0;
  for (let i = 0; i < 6; i++) {
    ask({ t: 'keyframe', streamId: 's0' });
    ask({ t: 'takeOver', actorId: 'a' });
    ask({ t: 'stopAll' });
    events().onKeyframe(sessionId, 0);
  }
  const count = (call: string) => calls.filter((each) => each === call).length;
  const counts = ['keyframe s0', 'takeOver', 'stopAll', 'keyframes'].map(count);
  // Of six rounds, four keyframe wishes, four commands and four loss reports pass, each kind
  // counted by itself. Stops skip the command limit, so all six arrive.
  assert.deepEqual(counts, [4, 4, 6, 4]);
  t.mock.timers.tick(1000);
  ask({ t: 'keyframe', streamId: 's0' });
  // The session doesn't carry this stream, so the wish is ignored.
  ask({ t: 'keyframe', streamId: 's1' });
  for (let i = 0; i < 3; i++) ask({ t: 'anything' });
  assert.equal(count('keyframe s0'), 5);
  assert.equal(log.filter((line) => line.includes('dropped a viewer message')).length, 1);
  calls.length = 0;
  for (let i = 0; i < 100; i++) {
    ask({ t: 'stopAgent', actorId: 'a', more: 'x'.repeat(1000) });
    ask({ t: 'stopAll' });
  }
  // As stops skip the command limit, it is the check before parsing that holds back the long
  // messages: 10 of 100 pass, while every short one does.
  assert.deepEqual(['stopAgent', 'stopAll'].map(count), [10, 100]);

  said.length = 0;
  for (const widthPx of [1, 1, 2, 2]) send(stream(0), frame(true, { widthPx }));
  t.mock.timers.tick(200);
  send(stream(0), frame(true, { widthPx: 2 }));
  // Sent for the first frame, for the change of width, and again for an unchanged frame 200 ms
  // later. The two immediate repeats send nothing.
  assert.deepEqual(said.splice(0), Array(3).fill('frame_meta s0'));
  rtc.setAgents([agent('x'.repeat(MAX_DC_MESSAGE_BYTES), 'R')], false);
  assert.deepEqual(said, []);
  assert.equal(log.at(-1), '[DesktopHost] dropped an oversized agents message');

  t.mock.timers.tick(50_000);
  // Renewed 51,200 ms after opening, the session now ends at 111,200 instead of 60,000. It is
  // still there at 110,200 and gone 1000 ms later.
  assert.equal(rtc.renew(sessionId), true);
  t.mock.timers.tick(59_000);
  assert.equal(rtc.hasSession(sessionId), true);
  t.mock.timers.tick(1000);
  assert.equal(rtc.renew(sessionId), false);
});
