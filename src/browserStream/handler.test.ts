/*
 * Sends viewer requests straight to a `BrowserViewerHandler` that works on a real tab in a running
 * shell, and compares its answers and the state it leaves in the tab registry. Each test gets its
 * own tab and handler, so sessions don't carry over, but within a test the requests build on each
 * other. Leases are measured by a clock that moves when the test sets it, while the handler's own
 * reactions to it are awaited in real time.
 */
import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import { create, type MessageInitShape } from '@bufbuild/protobuf';
import { startShell } from '../../test/shell.ts';
import { openTabWindow } from '../../test/tabWindow.ts';
import { until } from '../../test/until.ts';
import type { ActuatorClient } from '../actuator/client.ts';
import {
  BrowserViewerControlAction as Action,
  BrowserViewerRequestSchema,
  type BrowserViewerResult,
  BrowserViewerInputEvent_Kind as Kind,
} from '../actuator/proto/gen/browser_viewer_pb.js';
import { BrowserViewerHandler } from './handler.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

type Operation = NonNullable<MessageInitShape<typeof BrowserViewerRequestSchema>['op']>;

/**
 * Its middle part is the conversation that `ask` names by default. A request for another
 * conversation doesn't find this tab.
 */
const tabId = 'builtin-browser:root:a';
/**
 * In milliseconds, like the clock.
 */
const second = 1000;

/** Opens a tab that an agent has had, and a handler for its viewers whose clock the test sets. */
async function openViewedTab(t: TestContext) {
  const opened = openTabWindow(t);
  const { registry, controller, acquire } = opened;
  const clock = { now: 1_000_000 };
  // Does nothing, since the requests are passed to `onRequest` directly.
  const registration = { unsubscribe: async () => {}, resubscribe() {} };
  const handler = new BrowserViewerHandler({
    registry,
    controller,
    client: { register: () => registration } as unknown as ActuatorClient,
    // Reads the clock at each call, so that the handler sees later changes.
    now: () => clock.now,
  });
  t.after(() => handler.dispose());
  await acquire(tabId);
  // Switched on and off again, which leaves the tab used by an agent but with no step running.
  registry.setAgentStepActive(tabId, true);
  registry.setAgentStepActive(tabId, false);
  // The answer comes through `fulfill` of the context, not as the result of `onRequest`. Requests
  // with the defaults all concern the same session.
  const ask = async (op: Operation, sessionId = 'one', rootConversationId = 'root') => {
    const payload = create(BrowserViewerRequestSchema, { sessionId, op });
    const answer = Promise.withResolvers<BrowserViewerResult>();
    const context = { abandoned: false, fulfill: answer.resolve };
    void handler.onRequest({ rootConversationId, payload } as never, context as never);
    return answer.promise;
  };
  // Joins code and text for an exact comparison. Success gives an empty string.
  const errorOf = async (...args: Parameters<typeof ask>) => {
    const { errorCode, error } = await ask(...args);
    return errorCode ? `${errorCode}: ${error}` : '';
  };
  // Counts from the clock as it is at the call, so it has to be called after the clock was moved.
  // With the clock 39 seconds on, `at(5 * second)` is 1,044,000.
  const at = (offset: number) => BigInt(clock.now + offset);
  return { ...opened, clock, handler, ask, errorOf, at };
}

/**
 * Fields in `value` replace the default `tabId`, so a test can pass a bad or an empty one.
 */
const offer = (value = {}): Operation => ({ case: 'offer', value: { tabId, ...value } });
const renew = (expiresUnixMs: bigint): Operation => ({ case: 'renew', value: { expiresUnixMs } });
const take = (value = {}): Operation => ({ case: 'takeControl', value: { tabId, ...value } });
const control = (value = {}): Operation => ({
  case: 'control',
  value: { tabId, action: Action.RELOAD, ...value },
});

test('an invalid request is answered with the error of the first failing check', async (t) => {
  const { errorOf, at } = await openViewedTab(t);
  const invalid = 'ACTUATOR_ERROR_CODE_INVALID_REQUEST: ';
  const unknown = 'UNKNOWN_SESSION: Unknown viewer session';
  const bad = { tabId: 'bad' };
  const inputEvent = { kind: Kind.PASTE };
  // The order matters. Up to the first plain `offer()` no session exists, so even well-formed
  // requests are refused as unknown; after it, 'one' is taken. Many requests have two faults, and
  // the expected error shows which is checked first: an offer with a bad tab id and a bad SDP
  // fails for its fields, not for its SDP. Session ids are shared by all conversations, so 'other'
  // can't reuse 'one', nor can it renew it.
  const cases: [expected: string, ...Parameters<typeof errorOf>][] = [
    [`${invalid}Unknown browser_viewer operation`, { case: undefined }],
    [`${invalid}Invalid rootConversationId`, { case: 'listTabs', value: {} }, 'one', 'home'],
    [`${invalid}Invalid browser_viewer offer`, offer({ ...bad, sdp: 'bad' })],
    [`${invalid}Invalid browser_viewer offer`, offer({ expiresUnixMs: at(0) })],
    [`${invalid}Invalid browser_viewer offer`, offer(), 'a b'],
    ['INVALID_SDP: Bad SDP', offer({ sdp: 'bad', iceServers: [{}] })],
    ['INVALID_SDP: Invalid ICE servers', offer({ iceServers: [{}] })],
    ['TAB_NOT_FOUND: Browser tab not found', offer({ tabId: 'builtin-browser:root:none' })],
    ['TAB_NOT_FOUND: No live browser tab for conversation', offer({ tabId: '' }), 'one', 'other'],
    [`${invalid}Invalid browser_viewer renew`, renew(0n)],
    [unknown, renew(at(1))],
    [
      `${invalid}Invalid readFrame request`,
      { case: 'readFrame', value: { ...bad, maxWidthPx: 8193 } },
    ],
    [`${invalid}Invalid session or tabId`, { case: 'readFrame', value: bad }],
    [unknown, { case: 'readFrame', value: { tabId } }],
    [`${invalid}Invalid takeControl request`, take({ expiresUnixMs: at(0), ...bad })],
    [unknown, take()],
    [`${invalid}Invalid control request`, control({ action: 99 as Action, ...bad })],
    ['', offer()],
    ['UNKNOWN_SESSION: Duplicate viewer session ID', offer(), 'one'],
    ['UNKNOWN_SESSION: Duplicate viewer session ID', offer({ tabId: '' }), 'one', 'other'],
    [unknown, renew(at(1)), 'one', 'other'],
    ['CONTROL_REQUIRED: Active control lease required', control({ url: 'bad' })],
    [`${invalid}Invalid controlTab action or fields`, control({ action: Action.STOP, url: 'a' })],
    [`${invalid}Invalid controlTab action or fields`, control({ action: Action.STOP, inputEvent })],
    ...['two', 'three', 'four'].map((id): [string, Operation, string] => ['', offer(), id]),
    ['VIEWER_LIMIT: Maximum browser viewer sessions reached', offer(), 'five'],
    ['', { case: 'close', value: {} }, 'nobody'],
  ];
  // One at a time, since three more sessions bring the count to four, and the next offer has to
  // meet that limit. Closing an unknown session is no error.
  for (const [expected, ...request] of cases) assert.equal(await errorOf(...request), expected);
});

test('a viewer that does not renew its session loses the tab, which can then be evicted', async (t) => {
  const { registry, clock, ask, errorOf, at } = await openViewedTab(t);
  const isWatched = () => registry.getEntry(tabId)?.remoteStreamActive;
  // Asks for an hour, but gets no more than the longest lease.
  await ask(offer({ expiresUnixMs: at(3600 * second) }));
  assert.equal(isWatched(), true);
  // The longest lease is half a minute. A late renewal counts for ten seconds more.
  clock.now += 39 * second;
  // At 39 seconds the lease of 30 has run out, but the 10 seconds for a late renewal haven't.
  assert.equal(await errorOf(renew(at(5 * second))), '');
  // Uses up the 5 seconds of the new lease and the 10 that follow it. No request is sent before
  // the wait, so the handler has to notice the end by itself.
  clock.now += 15 * second;
  await until('the end of the session', () => !isWatched());
  assert.equal(await errorOf(renew(at(1))), 'UNKNOWN_SESSION: Unknown viewer session');
  // The id of the ended session can be used again.
  await ask(offer());
  clock.now -= second;
  assert.equal(
    await errorOf(renew(at(30 * second))),
    '',
    'a clock put right by a second ends nothing',
  );
  // Compared with the clock alone, the lease would now seem to last for another hour. The session
  // must end nevertheless.
  clock.now -= 3600 * second;
  await until('its end with the clock set back', () => !isWatched());
});

test("a viewer's control ends when it expires, with the session, and when the user takes the tab", async (t) => {
  const { registry, clock, ask, errorOf, at } = await openViewedTab(t);
  await ask(offer({ expiresUnixMs: at(5 * second) }));
  const { controlToken, controlExpiresUnixMs } = await ask(take());
  // `take()` names no expiry, so control lasts as long as the session's lease, here 5 seconds.
  assert.equal(controlExpiresUnixMs, at(5 * second));
  assert.equal(registry.isRemoteControlActive(tabId), true);
  const reload = () => errorOf(control({ controlToken }));
  const refused = 'CONTROL_REQUIRED: Active control lease required';
  assert.equal(await reload(), '');
  // A token that lacks its first character is refused like a missing one.
  assert.equal(await errorOf(control({ controlToken: controlToken.slice(1) })), refused);

  // Renewing the session also extends the control that it holds.
  const renewed = await ask(renew(at(20 * second)));
  assert.deepEqual([renewed.controlActive, renewed.controlExpiresUnixMs], [true, at(20 * second)]);
  registry.requestRemoteControlRevocation(tabId);
  assert.equal(await reload(), refused);
  // The session outlives the revocation, but renewing it doesn't bring control back.
  assert.equal((await ask(renew(at(20 * second)))).controlActive, false);

  // Control can be taken again after a revocation, and for less time than the session has.
  await ask(take({ expiresUnixMs: at(second) }));
  // Covers the control's one second and ten more, while the session still has 9 of its 20 seconds
  // left. The renewal that follows therefore keeps the session but can't revive the control.
  clock.now += 11 * second;
  await ask(renew(at(second)));
  assert.equal(registry.isRemoteControlActive(tabId), false);
  assert.equal(registry.getEntry(tabId)?.remoteStreamActive, true);
});

test('a button that a viewer holds when its control ends is released, and clicks on nothing', async (t) => {
  const { registry, ask } = await openViewedTab(t);
  const { guest } = registry.getEntry(tabId)!;
  // The button fills the whole page, so a press at any point hits it. The listeners are on the
  // window and note which element each event was aimed at.
  await guest.executeJavaScript(`
    document.body.innerHTML = '<button style="position: fixed; inset: 0">Delete</button>';
    window.felt = [];
    for (const type of ['mousedown', 'mouseup', 'click']) {
      addEventListener(type, ({ target }) => felt.push(type + ' ' + target.tagName));
    }`);
  await ask(offer());
  const { controlToken } = await ask(take());
  const inputEvent = { kind: Kind.POINTER_DOWN, x: 5, y: 5 };
  // Presses without releasing, so the mouse button is still down when control is revoked.
  await ask(control({ action: Action.INPUT_EVENT, controlToken, inputEvent }));
  registry.requestRemoteControlRevocation(tabId);
  const felt = await until('the click', () => guest.executeJavaScript('felt.length === 3 && felt'));
  // The release is aimed at the root element instead of the button. A browser sends the click to
  // the nearest common ancestor of both targets, here HTML, so the button isn't activated.
  assert.deepEqual(felt, ['mousedown BUTTON', 'mouseup HTML', 'click HTML']);
});
