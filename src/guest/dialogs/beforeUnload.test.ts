/*
 * Runs `askBeforeUnload` against a bare event emitter as the guest, with Electron's message box
 * and the clock replaced. `setUp` returns live objects: the tests change the tab, the time and the
 * last input between attempts, and the code under test reads them anew at each one. Every attempt
 * goes through `isLeft`, which emits `will-prevent-unload` and reads the outcome from whether the
 * event was prevented. The number of message boxes shows when an earlier answer was reused.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { type TestContext, test } from 'node:test';
import { type BaseWindow, dialog, type MessageBoxOptions } from 'electron';
import { registerGuestAgentControlPredicate } from '../agentControl.ts';
import type { GuestContext } from '../configuredGuests.ts';
import type { GuestHostContext } from '../guestHosts.ts';
import { askBeforeUnload } from './beforeUnload.ts';

/**
 * The positions of the buttons "Leave" and "Stay", as the message box returns them.
 */
const LEAVE = 0;
const STAY = 1;

/** A page that prevents its unload, and a user who gives this answer. */
function setUp(t: TestContext, answer = STAY) {
  const user = { answer, inputMs: 1 };
  const tab: Partial<GuestHostContext> = { visible: true };
  const clock = { ms: 0 };
  t.mock.method(performance, 'now', () => clock.ms);
  const ask = t.mock.fn((_window: BaseWindow, _options: MessageBoxOptions) => user.answer);
  t.mock.method(dialog, 'showMessageBoxSync', ask);
  const guest = Object.assign(new EventEmitter(), { id: 7, getURL: () => 'https://a.test:8443/x' });
  t.after(registerGuestAgentControlPredicate(() => tab.isAgentStepActive ?? false));
  askBeforeUnload({
    guest,
    getTab: () => tab,
    getParentWindow: () => ({}),
    guestUserActivation: { lastInputMs: () => user.inputMs },
  } as unknown as GuestContext);
  // In Electron, preventing this event overrides the page's wish to stay, so a prevented event
  // means the page is left.
  const isLeft = () => {
    const preventDefault = t.mock.fn();
    guest.emit('will-prevent-unload', { preventDefault });
    return preventDefault.mock.callCount() > 0;
  };
  return { user, tab, clock, ask: ask.mock, isLeft };
}

test('only the user of a visible tab is asked "Leave site?", with the site’s name', (t) => {
  const { tab, ask, isLeft } = setUp(t);
  // Each state is merged into the same tab, so flags carry over: the last row has to switch
  // `remoteControlActive` off to show that the agent's step alone is enough.
  const unasked: [tab: Partial<GuestHostContext>, isLeft: boolean][] = [
    [{ visible: false }, false],
    [{ visible: false, remoteControlActive: true }, true],
    [{ visible: true, remoteControlActive: true }, true],
    [{ visible: true, remoteControlActive: false, isAgentStepActive: true }, true],
  ];
  for (const [state, expected] of unasked) {
    Object.assign(tab, state);
    assert.equal(isLeft(), expected, JSON.stringify(state));
  }
  assert.equal(ask.callCount(), 0);
  // The tab is now visible with neither flag set, so this attempt is the first to open a box.
  tab.isAgentStepActive = false;
  assert.equal(isLeft(), false);
  assert.equal(ask.calls[0]?.arguments[1].message, 'Leave https://a.test:8443?');
});

test('a page that tries to leave again and again asks its user a few times at most', (t) => {
  for (const [answer, questions] of [
    [LEAVE, 1],
    [STAY, 4],
  ] as const) {
    const { user, clock, ask, isLeft } = setUp(t, answer);
    const tryOften = () => {
      // The clock moves only before an attempt that should ask. For "Stay" the questions come at
      // 9, 18, 27 and 36 seconds, each within ten seconds of the last answer, so the stays add up
      // to four.
      for (let count = 0; count < 20; count++) {
        // The user takes nine seconds for each answer.
        if (ask.callCount() < questions) clock.ms += 9_000;
        assert.equal(isLeft(), answer === LEAVE);
      }
    };
    tryOften();
    assert.equal(ask.callCount(), questions);
    user.inputMs++;
    isLeft();
    assert.equal(ask.callCount(), questions + 1, 'after a click in the page');
    // Exactly ten seconds after the last answer it no longer counts, as the comparison is a strict
    // "less than".
    clock.ms += 10_000;
    isLeft();
    assert.equal(ask.callCount(), questions + 2, 'after a while');
    // The next round's `setUp` replaces the same methods again and needs the real ones in place
    // first.
    t.mock.restoreAll();
  }
});
