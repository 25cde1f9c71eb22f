/*
 * Runs the real navigation checks and the real opener logic against a fake guest, whose main
 * frame, clock and sign-in gate are plain objects. A test plays the engine: it calls request,
 * start, redirect and show in the order in which a load would raise those events, and a load is
 * allowed if its event wasn't cancelled. Rights depend on what the guest shows and on the hop
 * before, so each scenario has a guest of its own. Calls to the gate and the popups land in one
 * list of strings, which lets a test compare their order too.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { GuestContext } from '../configuredGuests.ts';
import { setGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import type { GuestPopups } from '../popups/guestPopups.ts';
import { ACCOUNT_SIGN_IN_HOST } from '../siteLists.ts';
import { GuestNavigationChecks } from './guestNavigationChecks.ts';
import { getOpenerOrigin } from './openerOrigin.ts';

const PUBLIC = 'https://a.test/';
const OTHER = 'https://b.test/';
const LOOPBACK = 'http://localhost:3000/';
const PRIVATE = 'http://192.168.1.1/';
const SIGN_IN = `https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/auth?redirect_uri=oob`;

/**
 * Anything but http and https gets the opaque origin "null", as a data: page has. That includes
 * the empty address of a guest that has shown nothing, which counts as blank and so yields no
 * opener.
 */
const at = (url: string) => ({ url, origin: /^https?:/.test(url) ? new URL(url).origin : 'null' });

/**
 * Armed download folders are kept outside the guest and looked up by its id, so guests of
 * different tests must not share one.
 */
let lastId = 2_000_000;

/** A fake guest. The test says what it loads and shows. */
function freshGuest(t: TestContext) {
  const clock = { time: 1_000_000 };
  const heard: string[] = [];
  // Writes a call as its name and its arguments in JSON: `started false` is a navigation start
  // without an initiator.
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void heard.push([name, ...args.map((arg) => JSON.stringify(arg))].join(' '));
  const guest = {
    id: ++lastId,
    mainFrame: at(''),
    getURL: () => guest.mainFrame.url,
    isDestroyed: () => false,
    once() {},
  };
  const context = {
    guest,
    webContentsId: guest.id,
    now: () => clock.time,
    guestUserActivation: { clear: note('spend') },
    guestExternalAuthGate: {
      onMainFrameNavigationStarted: note('started'),
      onWillNavigateAllowed: note('allowed'),
      onInFlightReset: note('reset'),
      onCommittedRealNavigation: note('committed'),
      handleExternalOnlyAuthNavigation: note('sign-in'),
    },
  } as unknown as GuestContext;
  const popups = { closeActivePopupsIfCrossOrigin: note('leaves to') } as unknown as GuestPopups;
  const checks = new GuestNavigationChecks(context, popups);
  // Each event has its own preventDefault, so wasAllowed speaks for that event alone.
  const details = (url: string, isMainFrame: boolean) => {
    const preventDefault = t.mock.fn();
    const event = { url, isMainFrame, preventDefault, isSameDocument: false, initiator: null };
    return { event: event as never, wasAllowed: () => preventDefault.mock.callCount() === 0 };
  };
  const request = (url: string, isMainFrame = true) => {
    const { event, wasAllowed } = details(url, isMainFrame);
    checks.onNavigationRequest(event);
    return wasAllowed();
  };
  const redirect = (url: string, isMainFrame = true) => {
    const { event, wasAllowed } = details(url, isMainFrame);
    checks.onRedirectRequest(event);
    return wasAllowed();
  };
  const start = (url: string) => checks.onNavigationStart(details(url, true).event);
  // Both steps matter: later checks read the opener from the frame, while the commit ends the
  // guest's time as a new one.
  const show = (url: string) => {
    guest.mainFrame = at(url);
    checks.onDocumentCommit(url);
  };
  return { guest, clock, heard, checks, request, redirect, start, show };
}

test('only pages from this machine can navigate to it and to private networks', (t) => {
  // An empty page stands for a guest that has shown nothing. Its target is then judged by the
  // target's own origin, which is enough for localhost but not for a private address.
  const cases: [page: string, targets: string[], allowed: boolean][] = [
    [PUBLIC, [LOOPBACK, PRIVATE, 'file:///etc/passwd'], false],
    [PUBLIC, [PUBLIC, OTHER], true],
    [LOOPBACK, [LOOPBACK, PRIVATE, PUBLIC], true],
    ['data:text/html,', [LOOPBACK, PRIVATE], false],
    ['', [LOOPBACK, PUBLIC], true],
    ['', [PRIVATE], false],
  ];
  for (const [page, targets, allowed] of cases) {
    for (const target of targets) {
      const { request, show } = freshGuest(t);
      if (page) show(page);
      assert.equal(request(target), allowed, `${page} to ${target}`);
    }
  }
});

test('a redirect has the rights of the redirecting server, but never more than its page if that is remote', (t) => {
  // In the third case the load starts at localhost, the hop to a.test is allowed and becomes the
  // previous hop, and the way back to localhost is then judged as a.test and refused. In the
  // sixth, the hop through localhost is ignored in favour of the page's own origin, a.test.
  const cases: [page: string, hops: string[], allowed: boolean][] = [
    ['', [LOOPBACK, 'http://127.0.0.1/'], true],
    ['', [PUBLIC, LOOPBACK], false],
    ['', [LOOPBACK, PUBLIC, LOOPBACK], false],
    [LOOPBACK, [PUBLIC, PRIVATE], false],
    [LOOPBACK, [LOOPBACK, PRIVATE], true],
    [PUBLIC, [LOOPBACK, PRIVATE], false],
    [PUBLIC, [OTHER, PUBLIC], true],
  ];
  for (const [page, [first = '', ...hops], allowed] of cases) {
    const { start, redirect, show } = freshGuest(t);
    if (page) show(page);
    start(first);
    const last = hops.pop() as string;
    // Every hop before the last must pass, because only an allowed one becomes the origin by which
    // the next is judged.
    for (const hop of hops) assert.equal(redirect(hop), true);
    assert.equal(redirect(last), allowed, [page, first, ...hops, last].join(' → '));
  }
});

test('an aborted load doesn’t change the rights of the navigation that replaces it, a failed one does', (t) => {
  // After the abort, -3, the load's origin is still a.test, so the redirect to the private address
  // is refused. Any other failure forgets that origin, and the localhost page that is still shown
  // decides.
  for (const [errorCode, isKnown] of [
    [-3, true],
    [-105, false],
  ] as const) {
    const { checks, start, redirect, show } = freshGuest(t);
    show(LOOPBACK);
    start(PUBLIC);
    checks.onLoadFailure(errorCode, true);
    assert.equal(redirect(PRIVATE), !isKnown);
  }
});

test('frames may show documents that their page makes, but load no address that the page may not', (t) => {
  const { heard, request, redirect, show } = freshGuest(t);
  show(PUBLIC);
  // Showing the page has itself been noted; only what the frames cause should count below.
  heard.length = 0;
  for (const url of ['about:srcdoc', 'data:text/html,', `blob:${PUBLIC}1`, OTHER]) {
    assert.equal(request(url, false), true, url);
  }
  for (const url of [
    LOOPBACK,
    PRIVATE,
    SIGN_IN,
    'custom:x',
    'chrome-extension://x/',
    'http://169.254.169.254/',
  ]) {
    assert.equal(request(url, false), false, url);
    assert.equal(redirect(url, false), false, url);
  }
  // A frame's sign-in is cancelled but not handed on: neither the gate nor the popups hear of
  // frames.
  assert.deepEqual(heard, []);
});

test('a sign-in that needs the system browser is never loaded in a guest', (t) => {
  const { heard, request, redirect } = freshGuest(t);
  assert.equal(request(SIGN_IN), false);
  assert.equal(redirect(SIGN_IN), false);
  const url = JSON.stringify(SIGN_IN);
  assert.deepEqual(heard, [
    `sign-in ${url} {"isRedirect":false}`,
    `sign-in ${url} {"isRedirect":true}`,
  ]);
});

test('the sign-in gate and the popups are told of each step of a navigation', (t) => {
  const { heard, checks, request, start, show } = freshGuest(t);
  const url = JSON.stringify(PUBLIC);
  // The steps share one guest and build on each other: localhost is refused in the fifth because
  // the third has shown a public page.
  const steps: [step: () => unknown, heard: string[]][] = [
    [() => request(PUBLIC), ['allowed', `leaves to ${url}`]],
    [() => start(PUBLIC), [`leaves to ${url}`, 'started false']],
    [() => show(PUBLIC), ['spend', 'committed', `leaves to ${url}`]],
    [() => checks.onLoadingStopped(), ['reset']],
    [() => request(LOOPBACK), ['reset']],
    [
      () =>
        checks.onNavigationStart({
          url: `${PUBLIC}#a`,
          isMainFrame: true,
          isSameDocument: true,
        } as never),
      [`leaves to ${JSON.stringify(`${PUBLIC}#a`)}`],
    ],
  ];
  for (const [step, expected] of steps) {
    heard.length = 0;
    step();
    assert.deepEqual(heard, expected);
  }
});

test('a load’s PDF can take the agent’s folder of when the load began, once and within a minute', (t) => {
  const folder = '/data/brain/a/scratch';
  const { guest, clock, checks, start } = freshGuest(t);
  setGuestDownloadDirectory(guest as never, folder);
  t.after(() => setGuestDownloadDirectory(guest as never, null));
  start(PUBLIC);
  setGuestDownloadDirectory(guest as never, null);
  // The peek leaves the folder in place, the first real take uses it up, and the last finds
  // nothing. Disarming the guest after the start changes none of this, as the folder was captured
  // then.
  const taken = [checks.takeInFlightArmedDir({ peek: true }), checks.takeInFlightArmedDir()];
  assert.deepEqual([...taken, checks.takeInFlightArmedDir()], [folder, folder, undefined]);

  setGuestDownloadDirectory(guest as never, folder);
  start(PUBLIC);
  // Exactly 60,000 ms is still in time; one more is too late, and even a peek then drops the
  // folder. Hence the new start below.
  clock.time += 60_000;
  assert.equal(checks.takeInFlightArmedDir({ peek: true }), folder);
  clock.time += 1;
  assert.equal(checks.takeInFlightArmedDir({ peek: true }), undefined);
  start(PUBLIC);
  checks.onLoadingStopped();
  assert.equal(checks.takeInFlightArmedDir(), undefined);
});

test('a new guest has the origin of its first address until it shows a document', (t) => {
  const { checks, start, show } = freshGuest(t);
  // A blank document doesn't count as shown, so the guest is still new afterwards and a.test, not
  // the blank address, becomes its first origin.
  start('about:blank');
  show('about:blank');
  assert.equal(checks.initialUncommittedOrigin, undefined);
  start(`${PUBLIC}file.pdf`);
  start(OTHER);
  assert.equal(checks.initialUncommittedOrigin, 'https://a.test');
  show(OTHER);
  assert.equal(checks.initialUncommittedOrigin, undefined);
});

test('a new window has the rights of the frame that was clicked', () => {
  const request = { referrer: { url: 'https://referrer.test/' } };
  const sandboxed = at('data:,');
  // Throws when read, like a frame whose renderer is gone. As the focused frame it leaves the
  // decision to the main frame; as the main frame it is replaced by the guest's last address.
  const gone = {
    get origin(): string {
      throw new Error('Render frame was disposed');
    },
  };
  const cases: [main: object, focused: object | null, origin: string | undefined][] = [
    [at(PUBLIC), null, 'https://a.test'],
    [at(PUBLIC), at(OTHER), 'https://b.test'],
    [at(PUBLIC), sandboxed, 'null'],
    [at(PUBLIC), gone, 'https://a.test'],
    [sandboxed, at(OTHER), 'null'],
    [at('about:blank#x'), null, 'https://referrer.test/'],
    [at('about:blank'), at(OTHER), 'https://b.test'],
    [{ url: 'file:///a', origin: '' }, null, 'file:///a'],
    [gone, null, 'https://last.test/'],
  ];
  for (const [mainFrame, focusedFrame, origin] of cases) {
    const guest = { mainFrame, focusedFrame, getURL: () => 'https://last.test/' };
    assert.equal(getOpenerOrigin(guest as never, request), origin);
  }
  // Without a window request the focused frame is ignored and there is no referrer to fall back
  // on, so a blank guest has no opener.
  const blank = { mainFrame: at(''), focusedFrame: at(OTHER), getURL: () => '' };
  assert.equal(getOpenerOrigin(blank as never), undefined);
});
