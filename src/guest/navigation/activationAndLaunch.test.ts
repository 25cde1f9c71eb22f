/*
 * Checks the rules by which a guest page may reach the system browser: recent user input, limits
 * on launches, and the gate for sign-ins. No Electron page is involved. An event emitter stands
 * for the page and a clock is moved by hand, so limits can be tested to the millisecond.
 * `trackedPage` supplies input and time, and `gatedPage` puts a sign-in gate on top of it.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebContents } from 'electron';
import { createExternalLaunchDispatcher } from './externalLaunch.ts';
import { ExternalAuthNavigationGate } from './signInGate.ts';
import { attachGuestUserActivationTracker } from './userActivation.ts';

function trackedPage() {
  const page = new EventEmitter();
  // Starts at ten seconds so that 0, the time reported before there is any input, lies more than
  // five seconds back.
  const clock = { time: 10_000 };
  const tracker = attachGuestUserActivationTracker(page as WebContents, () => clock.time);
  const input = (event: string, type: string) => page.emit(event, {}, { type });
  return { clock, tracker, input };
}

test('a click or key press counts for five seconds, or until it is used up', () => {
  const { clock, tracker, input } = trackedPage();
  for (const type of ['keyUp', 'mouseMove', 'mouseWheel', 'contextMenu'])
    input('input-event', type);
  assert.equal(tracker.hasRecentActivation(), false);
  assert.equal(tracker.lastInputMs(), 0);
  for (const [event, type] of [
    ['before-input-event', 'keyDown'],
    ['before-mouse-event', 'mouseDown'],
    ['input-event', 'touchEnd'],
  ] as const) {
    // Ten seconds later the previous input has expired, so a positive answer must come from this
    // one.
    clock.time += 10_000;
    input(event, type);
    // The limit itself still counts: 5,000 ms after the input is recent and 5,001 is not. A moment
    // before the input isn't recent either.
    const ages = [-1, 0, 5_000, 5_001].map((age) => tracker.hasRecentActivation(clock.time + age));
    assert.deepEqual(ages, [false, true, true, false], type);
  }
  tracker.clear();
  assert.equal(tracker.hasRecentActivation(), false);
  // Using up the activation leaves the time of the last input as it was.
  assert.equal(tracker.lastInputMs(), clock.time);
});

test('the system browser is called once a second at most, and not twice for the same address', () => {
  const opened: string[] = [];
  const launch = createExternalLaunchDispatcher(
    (url) => {
      opened.push(url);
      // A launch that fails still answers true and still starts the waiting times.
      throw new Error('No browser');
    },
    () => 0,
    () => true,
  );
  const calls: [url: string, time: number, launched: boolean][] = [
    ['https://A.test', 10_000, true],
    ['https://b.test/', 10_999, false],
    ['https://b.test/', 11_000, true],
    ['https://a.test/', 14_999, false],
    ['https://a.test/', 15_000, true],
    ['mine:x', 14_000, false],
    ['https://c.test/', 14_999, false],
    ['https://c.test/', 15_000, true],
    ['mine:x', 18_999, false],
    ['mine:x', 19_000, true],
  ];
  for (const [url, time, launched] of calls) {
    assert.equal(launch(url, time), launched, `${url} at ${time}`);
  }
  assert.deepEqual(
    opened,
    calls.filter(([, , launched]) => launched).map(([url]) => url),
  );
});

test('only a page whose user is in control may open more than ten addresses a minute', () => {
  for (const [isUserInControl, opened] of [
    [false, 10],
    [true, 50],
  ] as const) {
    const launch = createExternalLaunchDispatcher(
      () => {},
      () => 0,
      () => isUserInControl,
    );
    // Different addresses a second apart keep clear of the other two limits. All fifty calls fall
    // within one minute, so without a user in control the first ten use it up.
    const answers = Array.from({ length: 50 }, (_, second) =>
      launch(`https://a.test/${second}`, (second + 1) * 1_000),
    );
    assert.equal(answers.filter(Boolean).length, opened);
  }
});

const SIGN_IN = 'https://sign-in.test/';

/** A page with a gate for sign-ins. `launched` tries one, and tells whether the system browser got it. */
function gatedPage(options: { agent?: boolean; allowInitialNavigation?: boolean } = {}) {
  const { clock, tracker, input } = trackedPage();
  let launches = 0;
  const gate = new ExternalAuthNavigationGate({
    userActivation: tracker,
    isAgentControlled: () => options.agent ?? false,
    // Answers true whenever it is called, so a false from `signIn` is the gate's own refusal.
    maybeOpenExternal: () => ++launches > 0,
    now: () => clock.time,
    allowInitialNavigation: options.allowInitialNavigation ?? false,
  });
  const click = () => input('before-mouse-event', 'mouseUp');
  const signIn = (isRedirect: boolean) =>
    gate.handleExternalOnlyAuthNavigation(SIGN_IN, { isRedirect });
  return { clock, tracker, gate, click, signIn };
}

test('a page can open one sign-in in the system browser for each click', () => {
  const { click, signIn } = gatedPage();
  assert.equal(signIn(false), false);
  click();
  assert.equal(signIn(false), true);
  assert.equal(signIn(false), false);
});

test('a redirect to a sign-in is allowed if its navigation began with a click', () => {
  // The argument of `onMainFrameNavigationStarted` tells whether the page began the navigation
  // itself. The last entry of each case is the answer expected for the first redirect to a
  // sign-in.
  const begun: [name: string, begin: (page: ReturnType<typeof gatedPage>) => void, out: boolean][] =
    [
      ['by the application', ({ gate }) => gate.onMainFrameNavigationStarted(false), true],
      ['by the page alone', ({ gate }) => gate.onMainFrameNavigationStarted(true), false],
      [
        'by the page, clicked only later',
        ({ gate, click }) => {
          // The click comes after the start, and so doesn't count for a navigation that is already
          // under way.
          gate.onMainFrameNavigationStarted(true);
          click();
        },
        false,
      ],
      [
        'by a click that is old by now',
        ({ gate, click, clock }) => {
          // The click is recent when the navigation starts, and that is what counts. It is used up
          // and a minute old when the redirect arrives, as with a slow server.
          click();
          gate.onMainFrameNavigationStarted(true);
          gate.onWillNavigateAllowed();
          clock.time += 60_000;
        },
        true,
      ],
      [
        'and failed',
        ({ gate }) => {
          gate.onMainFrameNavigationStarted(false);
          gate.onInFlightReset();
        },
        false,
      ],
      [
        'and arrived',
        ({ gate }) => {
          gate.onMainFrameNavigationStarted(false);
          gate.onCommittedRealNavigation();
        },
        false,
      ],
    ];
  for (const [name, begin, out] of begun) {
    const page = gatedPage();
    begin(page);
    assert.equal(page.signIn(true), out, name);
    // One navigation pays for one sign-in at most, however it began.
    assert.equal(page.signIn(true), false, `${name}, again`);
  }
});

test('a navigation uses up the user’s click, unless an agent drives the page', () => {
  for (const agent of [false, true]) {
    const { gate, click, tracker, signIn } = gatedPage({ agent });
    click();
    gate.onWillNavigateAllowed();
    // `agent` is also the expected answer: without an agent the click is gone after the
    // navigation, with one it remains and can still open a sign-in.
    assert.equal(tracker.hasRecentActivation(), agent);
    assert.equal(signIn(false), agent);
  }
});

test('a popup’s first navigation may open a sign-in without another click', () => {
  // Makes a new page for each case, because the allowance can be spent just once.
  const popup = () => gatedPage({ allowInitialNavigation: true });
  assert.equal(popup().signIn(false), true);
  const redirected = popup();
  // The page began this navigation without a click, which is refused elsewhere. The popup's
  // allowance covers the redirect, and the next sign-in finds it spent.
  redirected.gate.onMainFrameNavigationStarted(true);
  assert.equal(redirected.signIn(true), true);
  assert.equal(redirected.signIn(false), false);
  const used = popup();
  // Arriving at a real page ends the allowance even if no sign-in has used it.
  used.gate.onCommittedRealNavigation();
  assert.equal(used.signIn(false), false);
});
