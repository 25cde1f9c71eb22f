/*
 * Drives the IPC handlers for sign-ins by phone with a simulated guest page and checks who may
 * start one, when, and what ends it. Each test calls `setUp`, changes the returned `page` to break
 * or mend a condition, and sends requests through the registered handlers. The assertion itself is
 * replaced by a promise that settles only when it is aborted, so an accepted sign-in stays open
 * until the test ends it. The handlers live on the shared `ipcMain`, so only those of the latest
 * `setUp` are in place.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ipcMain, type WebContents } from 'electron';
import type { IpcReceiver } from '../../shell/testing/index.ts';
import { type ConfiguredWebviewState, configuredWebviews } from '../guest/configuredGuests.ts';
import type { GuestHostContext } from '../guest/guestHosts.ts';
import { attachGuestUserActivationTracker } from '../guest/navigation/userActivation.ts';
import {
  CABLE_AVAILABLE_CHANNEL,
  CABLE_CANCEL_ASSERTION_CHANNEL,
  CABLE_GET_ASSERTION_CHANNEL,
  type CableAssertionResult,
} from './assertionTypes.ts';
import { registerCableWebAuthnIpcHandlers, type SheetPlace } from './cableIpc.ts';
import { cancelCableForGuest } from './cableSignIns.ts';

type Tab = Pick<GuestHostContext, 'visible' | 'isAgentStepActive'>;

const ORIGIN = 'https://login.example.com';

/** A page that may ask for a phone, unless a test changes that, and the sign-in that it has begun. */
function setUp({ platform = 'darwin' as NodeJS.Platform, hasScanner = true } = {}) {
  // The guest reads this object at each access, so a test can change a condition between two calls
  // without a new setup.
  const page = {
    tab: { visible: true } as Tab | null,
    frame: { origin: ORIGIN, visibilityState: 'visible' },
    isMainFrame: true,
    isFocused: true,
    isDestroyed: false,
    type: 'window',
    /** The answer of the embedding page to where it shows the guest. */
    probe: async (): Promise<unknown> => null,
  };
  // A real emitter, so that tests can send the guest's navigation and input events and see which
  // listeners remain.
  const guest = Object.assign(new EventEmitter(), {
    id: 7,
    getType: () => page.type,
    isDestroyed: () => page.isDestroyed,
    isFocused: () => page.isFocused,
  });
  // These are getters because `Object.assign` would read the values once and freeze them. For a
  // subframe `mainFrame` gives a fresh object, which is never identical to the sender's frame.
  Object.defineProperties(guest, {
    mainFrame: { get: () => (page.isMainFrame ? page.frame : {}) },
    hostWebContents: {
      get: () =>
        page.type === 'webview'
          ? { isDestroyed: () => page.isDestroyed, executeJavaScript: () => page.probe() }
          : null,
    },
  });
  // Records the sign-ins that passed the checks and reached the assertion.
  const asked: { origin: string; interruption: AbortController; place: SheetPlace }[] = [];
  const ipc = ipcMain as unknown as IpcReceiver;
  for (const channel of [
    CABLE_AVAILABLE_CHANNEL,
    CABLE_GET_ASSERTION_CHANNEL,
    CABLE_CANCEL_ASSERTION_CHANNEL,
  ]) {
    // Electron accepts one handler per channel, so those of an earlier setup must go before new
    // ones are registered.
    ipc.removeHandler(channel);
  }
  registerCableWebAuthnIpcHandlers({
    platform,
    resolveWcvTab: (id) => (id === guest.id ? (page.tab as GuestHostContext | null) : null),
    isScannerAvailable: () => hasScanner,
    // Never resolves. It rejects with the reason of the abort, which lets tests tell apart how a
    // sign-in was ended.
    performAssertion(_request, origin, interruption, place) {
      asked.push({ origin, interruption, place });
      return new Promise<CableAssertionResult>((_, reject) => {
        interruption.signal.addEventListener('abort', () => reject(interruption.signal.reason));
      });
    },
  });
  // Being async, it turns an error that a handler throws directly into a rejection, so
  // `assert.rejects` handles both.
  const call = async (channel: string, argument?: unknown) =>
    ipc.handlerOf(channel)?.({ sender: guest, senderFrame: page.frame }, argument);
  const signIn = (request: unknown = { requestId: 'one', rpId: 'example.com' }) =>
    call(CABLE_GET_ASSERTION_CHANNEL, request);
  const cancel = (requestId = 'one') => call(CABLE_CANCEL_ASSERTION_CHANNEL, requestId);
  return { page, guest, asked, call, signIn, cancel };
}

const cancelled = { message: '[AbortError] Passkey sign-in was cancelled' };

test('a page may ask for a phone only under all conditions, and gets the first one that fails', async () => {
  // The request is wrong as well, so this refusal shows that the platform is checked first.
  const linux = setUp({ platform: 'linux' });
  const wrong = { rpId: 'example.org' };
  await assert.rejects(linux.signIn(wrong), {
    message: '[NotAllowedError] caBLEv2 hybrid transport is only supported on macOS',
  });
  const { page, signIn, asked, cancel } = setUp();
  // Everything is broken at the start. Each step below expects one refusal and then mends just its
  // cause, so the order of the list is the order of the checks.
  Object.assign(page, {
    tab: null,
    isMainFrame: false,
    isFocused: false,
    isDestroyed: true,
    frame: { origin: 'null', visibilityState: 'hidden' },
  });
  const request: Record<string, unknown> = wrong;
  // The tab is mended in three stages: it appears but is hidden, becomes visible while an agent
  // step is active, and at last is under the user's control. The last two stages follow the same
  // message.
  const steps: [refusal: string, mend: () => void][] = [
    ['[TypeError] Missing WebAuthn requestId', () => Object.assign(request, { requestId: 'one' })],
    ['[NotAllowedError] Sender WebContents is destroyed', () => (page.isDestroyed = false)],
    [
      '[SecurityError] WebAuthn caBLEv2 IPC is restricted to built-in browser guests',
      () => (page.tab = { visible: false, isAgentStepActive: true }),
    ],
    [
      '[SecurityError] WebAuthn caBLEv2 IPC is restricted to the top-level frame',
      () => (page.isMainFrame = true),
    ],
    [
      '[SecurityError] WebAuthn caBLEv2 requires a non-opaque origin',
      () => (page.frame.origin = ORIGIN),
    ],
    [
      `[SecurityError] Invalid WebAuthn rpId "example.org" for origin "${ORIGIN}"`,
      () => delete request.rpId,
    ],
    [
      '[NotAllowedError] WebAuthn caBLEv2 requires a visible <webview>',
      () => (page.frame.visibilityState = 'visible'),
    ],
    [
      '[NotAllowedError] WebAuthn caBLEv2 requires the visible, user-controlled browser tab',
      () => (page.tab = { visible: true, isAgentStepActive: true }),
    ],
    [
      '[NotAllowedError] WebAuthn caBLEv2 requires the visible, user-controlled browser tab',
      () => (page.tab = { visible: true, isAgentStepActive: false }),
    ],
    [
      '[NotAllowedError] WebAuthn caBLEv2 requires a focused <webview> or recent user interaction',
      () => (page.isFocused = true),
    ],
  ];
  // `request` is one object throughout, so what a step mends stays mended for the next.
  for (const [message, mend] of steps) {
    await assert.rejects(signIn(request), { message });
    mend();
  }
  assert.equal(asked.length, 0);
  // Not awaited, because this sign-in must still be open when the second one is refused.
  const first = signIn(request);
  await assert.rejects(signIn({ requestId: 'two' }), {
    message: '[NotAllowedError] A WebAuthn ceremony is already active for this frame',
  });
  // An id that isn't the open sign-in's must leave it running.
  await cancel('two');
  await nextTurn();
  assert.equal(asked[0]?.origin, ORIGIN);
  // A page may cancel and ask anew at once.
  void cancel();
  // The cancelled sign-in has not been awaited yet, so its place must already be free for this
  // one.
  const next = signIn({ requestId: 'two' });
  await assert.rejects(first, cancelled);
  await cancel('two');
  await assert.rejects(next, cancelled);
});

/** Tracks the guest's clicks and keys, as for all guests. */
function trackInput(guest: EventEmitter): void {
  const contents = guest as WebContents;
  // The clock is read through a function at each use, so a test that replaces `performance.now`
  // controls it.
  const guestUserActivation = attachGuestUserActivationTracker(contents, () => performance.now());
  configuredWebviews.of(contents, { guestUserActivation } as ConfiguredWebviewState);
}

test('a page may open the sheet for five seconds after a click or a key', async (t) => {
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const { page, guest, signIn, cancel } = setUp();
  trackInput(guest);
  // Focus alone would permit the sign-in, so it is taken away to leave only the recent input.
  page.isFocused = false;
  // The last value says whether the input counts as the user's. Moving the mouse or turning its
  // wheel does not.
  const inputs: [event: string, type: string, counts: boolean][] = [
    ['input-event', 'mouseMove', false],
    ['input-event', 'mouseWheel', false],
    ['input-event', 'gestureTap', true],
    ['before-input-event', 'keyDown', true],
  ];
  // Each round moves the clock by 5001 ms. The tap comes at 10002: a request at 15002, exactly
  // five seconds later, is accepted, and one at 15003 is refused.
  for (const [event, type, counts] of inputs) {
    guest.emit(event, {}, { type });
    now += 5000;
    const answer = signIn();
    await cancel();
    // An accepted sign-in ends by the cancellation above, a refused one with the message about
    // interaction. The reason thus shows which of the two it was.
    const reason = counts ? cancelled : /recent user interaction/;
    await assert.rejects(answer, reason, `${event} ${type}`);
    now += 1;
    await assert.rejects(signIn(), /recent user interaction/);
  }
});

test('a sheet that the user has closed opens again only after their next click', async () => {
  const { guest, asked, signIn, cancel } = setUp();
  trackInput(guest);
  const answer = signIn();
  await nextTurn();
  // Reports, as the sheet does, that the user closed it. The page's own cancellation follows and
  // must not undo that.
  asked[0]?.place.onUserClosed?.();
  await cancel();
  await assert.rejects(answer, cancelled);
  // The guest still has focus, which was enough for the first sheet but no longer is after the
  // user closed one.
  await assert.rejects(signIn(), /recent user interaction/);
  guest.emit('input-event', {}, { type: 'mouseDown' });
  const next = signIn();
  await cancel();
  await assert.rejects(next, cancelled);
});

test('a sign-in by phone ends with its document', async (t) => {
  // With mocked timers, the time limits pass at `tick` instead of in real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const start = (details: object) => ['did-start-navigation', details] as const;
  // Each of these means that the document is gone: the guest is destroyed, its process ends, or
  // its main frame goes to another document.
  const endings: [event: string, details?: object][] = [
    ['destroyed'],
    ['render-process-gone'],
    ['did-navigate'],
    [...start({ isMainFrame: true, isSameDocument: false })],
  ];
  for (const type of ['window', 'webview']) {
    for (const [event, details] of endings) {
      const { page, guest, signIn, asked } = setUp();
      // The embedding page never answers.
      Object.assign(page, { type, probe: () => new Promise(() => {}) });
      const answer = signIn();
      // Neither a move within the same document nor a navigation of a subframe ends the document,
      // so these two must not stop the sign-in.
      guest.emit(...start({ isMainFrame: true, isSameDocument: true }));
      guest.emit(...start({ isMainFrame: false, isSameDocument: false }));
      guest.emit(event, details);
      // For an embedded page the sign-in is still waiting for the answer about its place, which
      // never comes. Time must pass for that wait to end.
      t.mock.timers.tick(2000);
      await assert.rejects(answer, cancelled, `${type} ${event}`);
      // The document ended before the sheet could open, so the assertion must not have begun.
      assert.equal(asked.length, 0);
      // A listener left behind would pile up on the guest with each further sign-in.
      assert.deepEqual(guest.eventNames(), []);
    }
  }
});

test('a sign-in by phone ends when its tab is hidden', async () => {
  const { guest, signIn } = setUp();
  const answer = signIn();
  cancelCableForGuest(guest.id);
  // The page gets a different error here than after its own cancellation, which gives an
  // AbortError.
  await assert.rejects(answer, /^Error: \[NotAllowedError]/);
});

test('the sheet of an embedded page opens where that page is shown', async () => {
  const place = { x: 1, y: 2, width: 3, height: 4 };
  // The second probe throws. The sheet then still opens, only without an offset.
  for (const [probe, offset] of [
    [async () => place, place],
    [async () => assert.fail('no scripts there'), undefined],
  ] as const) {
    const { page, signIn, asked, cancel } = setUp();
    Object.assign(page, { type: 'webview', probe });
    const answer = signIn();
    // The embedding page answers asynchronously, so the assertion is reached only in a later turn.
    await nextTurn();
    assert.deepEqual(asked[0]?.place.webviewOffsetInParent, offset);
    await cancel();
    await assert.rejects(answer, cancelled);
  }
  const { page, signIn, asked } = setUp();
  page.type = 'webview';
  // Here the default probe answers null: the embedding page shows the guest nowhere. Unlike a
  // probe that fails, this refuses the sign-in.
  await assert.rejects(signIn(), /requires a visible <webview>$/);
  assert.deepEqual(asked, []);
});

test('only pages of the built-in browser learn that phones can be reached', async () => {
  const { page, call } = setUp();
  const isAvailable = () => call(CABLE_AVAILABLE_CHANNEL);
  // This question is answered with false where a sign-in would be refused with an error, even for
  // a destroyed page.
  assert.equal(await isAvailable(), true);
  page.tab = null;
  assert.equal(await isAvailable(), false);
  page.isDestroyed = true;
  assert.equal(await isAvailable(), false);
  // The page meets all conditions here, so the false comes from the missing scanner alone.
  assert.equal(await setUp({ hasScanner: false }).call(CABLE_AVAILABLE_CHANNEL), false);
});
