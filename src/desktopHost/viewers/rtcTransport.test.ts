/*
 * Drives `SidecarRtcTransport` against a real child process, since its job is to distrust what
 * such a process says. The scripted program sends back whatever JSON arrives as the offer, so a
 * test picks the reply by picking the offer, while special `sdp` values trigger events or an exit.
 * The long test is one sequence on one transport: each step relies on the process and session
 * state left by the step before.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { writeProgram } from '../../../standins/desktop/program.ts';
import { until } from '../../../test/until.ts';
import { SidecarRtcTransport } from './rtcTransport.ts';

/** A sidecar that replies with the JSON in `offer_sdp`, and sends malformed events on request. */
const SIDECAR = `
  import { createInterface } from 'node:readline';
  const say = (message) => console.log(JSON.stringify(message));
  const opened = new Set();
  export const run = () => createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, op, session_id, sdp, offer_sdp } = JSON.parse(line);
    if (sdp === 'events') {
      say({ event: 'state', session_id, state: 'new' });
      say({ event: 'state', session_id, state: 'failed' });
      say({ event: 'keyframe', session_id, slot: 1.5 });
      say({ event: 'keyframe', session_id, slot: 1 });
      say({ event: 'dc_message', session_id, data: {} });
      say({ event: 'dc_message', session_id, data: 'hello' });
    }
    if (sdp === 'end') process.exit(1);
    if (op === 'open') opened.add(session_id);
    if (op === 'close') opened.delete(session_id);
    const sessions = [7, ...[...opened].map((session_id) => ({ session_id, pair: '10.0.0.1' }))];
    if (op === 'stats') return say({ id, ok: true, sessions });
    say({ id, ...JSON.parse(offer_sdp ?? '{"ok":true,"type":"answer"}') });
  }).on('close', () => process.exit());
`;

test('a sidecar that cannot be started fails with a code of its own', async () => {
  const transport = new SidecarRtcTransport({ binaryPath: '/missing', log: () => {} });
  await assert.rejects(transport.openLocal('s', 6), { code: 'SPAWN_FAILED' });
});

test('malformed messages of the sidecar are ignored', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'rtc-'));
  const binaryPath = join(dir, 'sidecar');
  writeProgram(binaryPath, `data:text/javascript,${encodeURIComponent(SIDECAR)}`, 'run()');
  const transport = new SidecarRtcTransport({ binaryPath, log: () => {} });
  const events: string[] = [];
  // Flattens a callback into one string, so `onState('s', 'failed')` is recorded as `state s
  // failed` and the argumentless reset as `reset`.
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void events.push([name, ...values].join(' '));
  transport.setEvents({
    onState: note('state'),
    onDcOpen: note('open'),
    onDcMessage: note('message'),
    onKeyframe: note('keyframe'),
    onReset: note('reset'),
  });
  try {
    assert.deepEqual(await transport.stats(), []);
    const sample = { slot: 0, tsMs: 0, key: true, payload: new Uint8Array() };
    assert.equal(transport.sendSample('s', sample), false);
    // A local open sends no `offer_sdp`, so the program falls back to a reply of type `answer`;
    // `openLocal` accepts only `offer`.
    await assert.rejects(transport.openLocal('s', 6), /^Error: desktop rtc open failed: no offer$/);
    assert.equal(transport.sendSample('s', sample), true);
    // The failed open has sent a `close`, which leaves just the bare 7 in the program's list, and
    // that is dropped as no record.
    assert.deepEqual(await transport.stats(), []);

    const remote = (reply: object) => transport.openRemote('s', JSON.stringify(reply), [], 6);
    const answer = { ok: true, type: 'answer', sdp: 'v=0', mids: ['0'] };
    assert.deepEqual(await remote(answer), { sdp: 'v=0', mids: ['0'] });
    // The program reports only an id and a `pair` outside the known kinds, so the rest takes
    // defaults and the address shows as `none`.
    const odd = { sessionId: 's', state: '', pair: 'none', bytesSent: 0 };
    assert.deepEqual(await transport.stats(), [odd]);
    // One mid that isn't text spoils the whole answer, and the session opened just before is
    // closed with it.
    await assert.rejects(remote({ ...answer, mids: ['0', 1] }), /open failed: no answer/);
    await assert.rejects(remote({ ok: false, error: 'INVALID_SDP: x' }), /^Error: INVALID_SDP: x$/);
    assert.deepEqual(await transport.stats(), []);

    // Six events go out before the reply. State `new`, slot 1.5 and the object as data are
    // dropped, which leaves three.
    await transport.answer('s', 'events');
    await assert.rejects(
      transport.answer('s', 'end'),
      /desktop rtc answer failed: .* helper exited/,
    );
    // The reset may come after the rejected call, so the fourth entry is awaited.
    await until('the last event', () => events.length > 3);
    assert.deepEqual(events, ['state s failed', 'keyframe s 1', 'message s hello', 'reset']);
  } finally {
    transport.stop();
    rmSync(dir, { recursive: true });
  }
});
