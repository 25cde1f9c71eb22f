/*
 * Drives the viewer handler with real keys and signatures, a real sender and a pairing file on
 * disk, while the transport, the helper's prompt and the delivery of answers are fakes. An offer
 * passes through the checks of its session, SDP and device proof, then through the user's prompt
 * unless the device is paired, and ends in an SDP answer or an error code with its text. Tests
 * hold a prompt or an opening back to see what happens when a close, an expiry or a revocation
 * comes in between.
 */
import assert from 'node:assert/strict';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { create, type MessageInitShape } from '@bufbuild/protobuf';
import { cleanUp, connect } from '../../../test/actuator.ts';
import { until } from '../../../test/until.ts';
import { ViewerDevice } from '../../../test/viewerDevice.ts';
import type { FulfillResult, IncomingRequest, RequestContext } from '../../actuator/contract.ts';
import {
  ComputerViewerDeviceSchema,
  type ComputerViewerOfferSchema,
  ComputerViewerRequestSchema,
  type ComputerViewerResult,
  type ComputerViewerResultSchema,
} from '../../actuator/proto/gen/computer_viewer_pb.js';
import type { HelperReply } from '../helper/helperChild.ts';
import { ComputerViewerHandler } from './computerViewer.ts';
import { verifyDeviceProof } from './deviceProof.ts';
import { PairingStore } from './pairingStore.ts';
import { RtcSender } from './rtcSender.ts';
import type { RtcTransport } from './rtcTransport.ts';
import type { ViewedAgent } from './viewerProtocol.ts';

type Operation = MessageInitShape<typeof ComputerViewerRequestSchema>['op'];
/**
 * Leaves the ready-made message out of the union, so that the fields can be spread and overridden
 * as a plain object.
 */
type Offer = Exclude<MessageInitShape<typeof ComputerViewerOfferSchema>, { $typeName: string }>;
type Proof = ReturnType<ViewerDevice['proof']>;

/**
 * The empty last element makes the text end with a line break, so a case can append a further line
 * to it.
 */
const sdpWith = (...fingerprints: string[]) =>
  ['v=0', ...fingerprints.map((value) => `a=fingerprint:${value}`), ''].join('\r\n');
/**
 * Mixes a lower-case a with the given digit, so that upper-casing the whole changes the value as
 * well as the hash name.
 */
const fingerprint = (digit: string) => `sha-256 ${Array(32).fill(`a${digit}`).join(':')}`;
/**
 * The same fingerprint twice, as when several media sections repeat it, still counts as one.
 */
const SDP = sdpWith(fingerprint('B'), fingerprint('B'));
const ANSWER = 'a=candidate:1 1 udp 1 x.local 9 typ host';

const folder = mkdtempSync(join(tmpdir(), 'hub-viewer-'));
// Without the folder, pairings saved by one test aren't found by the next, which must ask the user
// again.
afterEach(async () => {
  await cleanUp();
  rmSync(folder, { recursive: true, force: true });
});

/** A desktop on which an agent of the conversation R works, and what devices can ask of it. */
function desktop() {
  const log: string[] = [];
  const closed: string[] = [];
  const prompts: { device_label: string; answer: (reply: Partial<HelperReply>) => void }[] = [];
  // openRemote waits for this promise. A test that puts a pending one here keeps a view in the
  // middle of its opening.
  const state = { opening: Promise.resolve() };
  const transport = {
    setEvents() {},
    async openRemote() {
      await state.opening;
      return { sdp: ANSWER, mids: ['0'] };
    },
    close: (id: string) => void closed.push(id),
    stats: async () => [],
  } as Partial<RtcTransport> as RtcTransport;
  const ignore = () => {};
  const hooks = { onControl: ignore, onDemand: ignore, onNeedKeyframe: ignore };
  const sender = new RtcSender({
    transport,
    hooks: { ...hooks, onStreamKeyframe: ignore, log: ignore },
  });
  // Replaces the whole list of agents, one for each conversation named; without arguments none is
  // left.
  const work = (...roots: string[]) =>
    sender.setAgents(
      roots.map((root) => ({ actor: { id: root }, rootConversationId: root }) as ViewedAgent),
      false,
    );
  work('R');
  const handler = new ComputerViewerHandler({
    client: connect(() => 0).client,
    actuatorId: 'desk',
    desktopLabel: 'Desk',
    sender,
    pairings: new PairingStore(join(folder, 'pairings.json')),
    helper: {
      // The promise stays pending until the test calls answer, so a prompt remains open for as
      // long as a test needs it.
      call: (_, fields) =>
        new Promise((resolve) => {
          const { device_label } = fields as { device_label: string };
          const answer = (reply: object) => resolve({ ok: true, ...reply });
          prompts.push({ device_label, answer });
        }),
    },
    log: (line) => log.push(line),
  });
  // Sends one request through the handler and returns either the error code with its text or the
  // answer's SDP alone. The status is what the handler hears about the delivery of its answer.
  const ask = async (
    sessionId: string,
    op: Operation,
    status: FulfillResult['status'] = 'delivered',
  ): Promise<string[]> => {
    const answers: ComputerViewerResult[] = [];
    const payload = create(ComputerViewerRequestSchema, { sessionId, op });
    const context = {
      async fulfill(result: ComputerViewerResult) {
        answers.push(result);
        return { status };
      },
    };
    await handler.onRequest(
      { payload } as IncomingRequest<typeof ComputerViewerRequestSchema>,
      context as RequestContext<typeof ComputerViewerResultSchema>,
    );
    const [answer] = answers;
    return answer!.errorCode ? [answer!.errorCode, answer!.error] : [answer!.answerSdp];
  };
  // Pads the short name to a session id of 16 characters, since 15 are too few. The proof covers
  // the standard SDP and conversation R, whatever the overriding fields say, so a changed
  // fingerprint or conversation no longer matches it.
  const offer = (
    name: string,
    device: ViewerDevice,
    fields: Offer = {},
    status?: FulfillResult['status'],
  ) => {
    const value = {
      sdp: SDP,
      rootConversationId: 'R',
      expiresUnixMs: BigInt(Date.now() + 60_000),
      device: device.proof(SDP, 'R'),
      ...fields,
    };
    return ask(name.padEnd(16, '_'), { case: 'offer', value }, status);
  };
  // The line break in the reason has to be gone from the log, where it could otherwise start a
  // line of its own.
  const close = (name: string) =>
    ask(name.padEnd(16, '_'), { case: 'close', value: { reason: 'x\ny' } });
  return { log, closed, prompts, state, sender, handler, work, ask, offer, close };
}

test('the user is not asked about a device without a valid proof', async () => {
  const { prompts, offer, ask, work } = desktop();
  const device = new ViewerDevice();
  const good = device.proof(SDP, 'R');
  const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 });
  // Signs with a fresh key and returns that key too, so the pair belongs together and only the
  // text or the encoding of the signature can be at fault.
  const signed = (text: string, options = {}): Partial<Proof> => {
    const key = generateKeyPairSync('ec', { namedCurve: 'P-256' });
    const spki = key.publicKey.export({ type: 'spki', format: 'der' });
    const signature = sign('sha256', Buffer.from(text), { key: key.privateKey, ...options });
    return { publicKeySpki: spki.toString('base64'), signature: signature.toString('base64') };
  };
  const message = `vmr-computer-view-v1\n${good.nonce}\nR\n${fingerprint('B')}`;
  // The text is right, but the signature is the bare pair of numbers instead of the DER form, and
  // that alone makes it fail.
  const raw = signed(message, { dsaEncoding: 'ieee-p1363' });
  const rsaKey = rsa.publicKey.export({ type: 'spki', format: 'der' }).toString('base64');

  const fingerprints = 'the offer must carry exactly one sha-256 a=fingerprint';
  const noProof = 'the device proof does not verify';
  // Each case holds the overriding fields, the error code and the text. Where an offer has two
  // faults, the expected error shows which check comes first: conversation S has no agent, yet the
  // proof is what gets refused.
  const cases: [Offer, string, string][] = [
    [{ expiresUnixMs: BigInt(Date.now()) }, 'INVALID_SDP', 'the view has already expired'],
    [{ sdp: '' }, 'INVALID_SDP', 'missing or oversized SDP'],
    [{ sdp: SDP.padEnd(65_537) }, 'INVALID_SDP', 'missing or oversized SDP'],
    [{ iceServers: Array(17).fill({}) }, 'INVALID_SDP', 'too many ICE servers'],
    [{ iceServers: [{ urls: Array(9).fill('') }] }, 'INVALID_SDP', 'too many ICE servers'],
    ...[
      sdpWith(),
      sdpWith(fingerprint('B'), fingerprint('C')),
      sdpWith(fingerprint('B').toUpperCase()),
      sdpWith(fingerprint('B').slice(0, -3)),
      // Another parser may find two fingerprints in these.
      `${SDP}a=x\ra=fingerprint:${fingerprint('C')}\r\n`,
      `${SDP} a=fingerprint:${fingerprint('C')}\r\n`,
    ].map((sdp): [Offer, string, string] => [{ sdp }, 'INVALID_SDP', fingerprints]),
    [{ rootConversationId: '', device: undefined }, 'NO_STREAMS', 'no root conversation'],
    [{ device: undefined }, 'INVALID_DEVICE', 'no device proof'],
    [
      { device: { ...good, publicKeySpki: 'A'.repeat(1025) } },
      'INVALID_DEVICE',
      'bad device key or signature size',
    ],
    [{ device: { ...good, nonce: 'a+'.repeat(8) } }, 'INVALID_DEVICE', 'bad nonce'],
    [{ device: { ...good, publicKeySpki: 'AAAA' } }, 'INVALID_DEVICE', 'bad device key'],
    [
      { device: { ...good, publicKeySpki: rsaKey } },
      'INVALID_DEVICE',
      'the device key must be ECDSA P-256',
    ],
    [{ device: { ...good, ...raw } }, 'INVALID_DEVICE', noProof],
    [{ device: { ...good, ...signed(message.slice(1)) } }, 'INVALID_DEVICE', noProof],
    [{ rootConversationId: 'S' }, 'INVALID_DEVICE', noProof],
    [{ sdp: sdpWith(fingerprint('b')) }, 'INVALID_DEVICE', noProof],
  ];
  // One proof serves all these cases. Those that fail don't use it up, or later ones would be
  // reported as replayed.
  for (const [fields, ...expected] of cases) {
    assert.deepEqual(await offer('a', device, { device: good, ...fields }), expected);
  }

  work();
  const noAgent = 'no computer agent of that conversation is running';
  assert.deepEqual(await offer('a', device, { device: good }), ['NO_STREAMS', noAgent]);
  work('R');
  const replayed = ['INVALID_DEVICE', 'replayed device proof'];
  // The proof counts as used although the earlier offer with it opened no view.
  assert.deepEqual(await offer('a', device, { device: good }), replayed);
  for (const id of ['a'.repeat(15), `${'a'.repeat(16)}.`]) {
    assert.deepEqual(await ask(id, { case: undefined }), ['UNKNOWN_SESSION', 'bad session id']);
  }
  assert.deepEqual(prompts, []);
});

test('a device has one id, however its key is encoded', () => {
  const proof = create(ComputerViewerDeviceSchema, new ViewerDevice().proof(SDP, 'R'));
  const spki = Buffer.from(proof.publicKeySpki, 'base64');
  // The compressed form of the same point.
  const head = Buffer.from('3039301306072a8648ce3d020106082a8648ce3d030107032200', 'hex');
  // A compressed point is X behind one byte that gives the parity of Y. X is bytes 27 to 58 of the
  // long key, and Y ends with its last byte: if that is 7, then 7 & 1 is 1 and the leading byte is
  // 3.
  const short = Buffer.concat([head, Buffer.of(2 + (spki.at(-1)! & 1)), spki.subarray(27, 59)]);
  const idOf = (key: Buffer) => {
    const publicKeySpki = key.toString('base64');
    const result = verifyDeviceProof({ ...proof, publicKeySpki }, 'R', fingerprint('B'));
    return result.ok && result.deviceId;
  };
  // Pins the id to the digest of the long form. Without this, the next comparison would also hold
  // if both keys were refused and gave false.
  assert.equal(idOf(spki), createHash('sha256').update(spki).digest('hex'));
  assert.equal(idOf(short), idOf(spki));
});

test('the user is asked about one device at a time, and their answer holds', async (t) => {
  const { prompts, offer, log, ask } = desktop();
  const [device, other] = [new ViewerDevice(), new ViewerDevice()];
  const label = `\u202e Phone\u2028\n${'😀'.repeat(70)}`;
  const named = { device: { ...device.proof(SDP, 'R'), label } };
  // Four views of one device wait for the same prompt.
  const offers = [offer('a', device, named), ...['b', 'd', 'e'].map((name) => offer(name, device))];
  assert.deepEqual(await offer('a', device), ['UNKNOWN_SESSION', 'duplicate session id']);
  // Another device is turned away while the prompt is open, and so is a fifth view of the device
  // that is being asked about.
  const busy = ['PAIRING_PENDING', 'busy: another pairing prompt is open'];
  assert.deepEqual([await offer('c', other), await offer('c', device)], [busy, busy]);
  assert.equal(prompts.length, 1);
  // The direction mark, the line breaks and the outer space are gone. The cut at 64 counts whole
  // characters, 5 letters and 59 emojis, so no emoji is split into halves.
  assert.equal(prompts[0]!.device_label, `Phone${'😀'.repeat(59)}`);
  prompts[0]!.answer({ allowed: false });
  const denied = ['PAIRING_DENIED', 'the user did not allow it'];
  assert.deepEqual(await Promise.all(offers), Array(4).fill(denied));
  // A refusal without a reason is logged as "no answer", next to eight byte pairs that identify
  // the device.
  assert.match(log.at(-1)!, /pairing denied for ([0-9A-F]{2}:){7}[0-9A-F]{2} \("no answer"\)$/);

  // A reason that merely begins with "busy" is still a denial, unlike the "busy:" above. The
  // refused device is asked about again each time, so a denial isn't remembered.
  const reasons = { 'rate_limited: wait': 'PAIRING_PENDING', busybody: 'PAIRING_DENIED' };
  for (const [reason, code] of Object.entries(reasons)) {
    const refused = offer('a', device);
    // The prompt has to be open as soon as the offer is made; otherwise this would answer an older
    // one and the offer would never settle.
    prompts.at(-1)!.answer({ allowed: false, reason });
    assert.deepEqual(await refused, [code, reason]);
  }
  const late = offer('a', other);
  const { now } = Date;
  // Moves the clock on by the 60 seconds that an offer lasts, so the user's consent comes too late
  // for this view.
  const { mock: clock } = t.mock.method(Date, 'now', () => now() + 60_000);
  prompts.at(-1)!.answer({ allowed: true });
  assert.deepEqual(await late, ['UNKNOWN_SESSION', 'the view expired during pairing']);
  clock.restore();
  // The consent itself was kept: this offer opens although nobody answers a prompt.
  assert.deepEqual(await offer('a', other), [ANSWER]);
  const past = { case: 'renew', value: { expiresUnixMs: 1n } } as const;
  assert.deepEqual(await ask('a'.padEnd(16, '_'), past), [
    'INVALID_SDP',
    'invalid or expired renew deadline',
  ]);
  assert.deepEqual(await ask('b'.repeat(16), past), ['UNKNOWN_SESSION', 'no such view']);
});

test('devices cannot push the lines about pairings out of the log', async () => {
  const { close, log } = desktop();
  for (let i = 0; i < 100; i++) await close('a');
  // A hundred closes of an unknown view leave 20 lines, so older lines about pairings stay within
  // reach.
  assert.equal(log.length, 20);
});

test('a view is closed once its device may not watch any more, also while it opens', async () => {
  const { prompts, offer, close, closed, state, sender, handler, log } = desktop();
  const device = new ViewerDevice();
  const gone = ['UNKNOWN_SESSION', 'closed while opening'];
  const first = offer('a', device);
  // The close arrives while the user is still being asked. Their later consent must not open the
  // view.
  await close('a');
  assert.match(log.at(-1)!, /closed by the LS \(xy\)$/);
  prompts[0]!.answer({ allowed: true });
  assert.deepEqual([await first, closed.length], [gone, 1]);

  // A new store reads the file, which shows that the consent was saved although its view was
  // closed.
  const { deviceId } = new PairingStore(join(folder, 'pairings.json')).list()[0]!;
  assert.deepEqual(await offer('b', device), [ANSWER]);
  // The id belongs to an open view, so this second offer is refused, and its undelivered answer
  // must not close the view that is there.
  await offer('b', device, {}, 'expired');
  assert.equal(closed.length, 1);
  // Here the view is new. Its answer didn't reach the device, so the view is closed again.
  await offer('c', device, {}, 'expired');
  assert.equal(closed.length, 2);
  const { promise, resolve } = Promise.withResolvers<void>();
  state.opening = promise;
  const opening = offer('d', device);
  // At this moment b is open and d is still opening. Revoking the pairing has to end both.
  assert.equal(handler.revokeDevice(deviceId), true);
  assert.equal(closed.length, 3);
  // The transport now delivers its answer, but the device has lost its permission, so the view
  // must not come to life.
  resolve();
  assert.deepEqual(await opening, gone);
  assert.equal(sender.closeDevice(deviceId), 0);
  assert.equal(handler.revokeDevice(deviceId), false);
  // The id b is free again because its view was closed, and the user is asked once more because
  // the pairing is gone.
  const again = offer('b', device);
  await until('a second question', () => prompts.length === 2);
  prompts[1]!.answer({ allowed: true });
  assert.deepEqual(await again, [ANSWER]);
});
