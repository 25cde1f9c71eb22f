/*
 * Runs GuestPopups and the popups it creates against fake pages and windows, which record what is
 * done to them. openGuest builds a guest with its own clock, click state and log of tabs and
 * browser calls; its open helper plays Electron's part by asking for a window and, if that is
 * allowed, handing over a fake one. Tests then emit page events or move the clock, and compare
 * window states, titles and log entries. Timers are mocked where a test depends on a delay or on
 * polling.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { type TestContext, test } from 'node:test';
import type { BrowserWindow, HandlerDetails, WebContents } from 'electron';
import { registerGuestAgentControlPredicate } from '../agentControl.ts';
import type { GuestContext } from '../configuredGuests.ts';
import { setGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import { shouldDenyGuestPermission } from '../session/permissions.ts';
import { ACCOUNT_SIGN_IN_HOST } from '../siteLists.ts';
import { GuestPopups } from './guestPopups.ts';
import { prepareChildPopupDownloadCleanup, resolveOpenerWebContents } from './popupDownloads.ts';

const PAGE = 'https://a.test/page';
const OTHER = 'https://b.test/';
const OAUTH = 'https://b.test/oauth2/authorize?client_id=a&redirect_uri=b';
/**
 * Built from the app's own constant, so it stays an address that only the system browser may open
 * if that host changes.
 */
const SIGN_IN = `https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/auth?redirect_uri=oob`;
const SIZED = 'width=400,height=300';

/**
 * Ids go up across all tests, because agent control is looked up by id and a predicate left over
 * from one test must not match a page of another.
 */
let lastId = 4_000_000;

/** A fake page. The test says what it shows and what happens to it. */
class Page extends EventEmitter {
  readonly id = ++lastId;
  readonly session = {};
  /**
   * Claims to be attached and answers each command with the same empty frame tree.
   */
  readonly debugger = Object.assign(new EventEmitter(), {
    isAttached: () => true,
    sendCommand: async () => ({ frameTree: { frame: {} } }),
  });
  url: string;
  isMuted = false;
  openWindow: (request: HandlerDetails) => { action: string } = () => ({ action: 'deny' });
  constructor(url: string) {
    super();
    this.url = url;
  }
  /**
   * Worked out from the current address on each read, so it follows a commit. Addresses other than
   * http and https get the string "null", as opaque origins do in a browser.
   */
  get mainFrame() {
    const origin = /^https?:/.test(this.url) ? new URL(this.url).origin : 'null';
    return { url: this.url, origin };
  }
  get focusedFrame() {
    return null;
  }
  getURL = () => this.url;
  isAudioMuted = () => this.isMuted;
  isDestroyed = () => false;
  isCrashed = () => false;
  /**
   * Keeps the handler so that a test can call it as if the page had opened a window.
   */
  setWindowOpenHandler(handler: typeof this.openWindow) {
    this.openWindow = handler;
  }
  /** Whether the page may navigate to the address. */
  request(event: 'will-frame-navigate' | 'will-redirect', url: string): boolean {
    // Emitters call their listeners synchronously, so a refusal is already recorded when emit
    // returns.
    let isAllowed = true;
    const preventDefault = () => {
      isAllowed = false;
    };
    this.emit(event, { url, isMainFrame: true, preventDefault });
    return isAllowed;
  }
  commit(url: string) {
    // The address changes before the event, so listeners that ask for it see the new page.
    this.url = url;
    this.emit('did-navigate', {}, url);
  }
}

class Window extends EventEmitter {
  readonly webContents = new Page('');
  title = '';
  state: 'shown' | 'hidden' | 'closed' = 'shown';
  setTitle(title: string) {
    this.title = title;
  }
  isDestroyed = () => this.state === 'closed';
  showInactive() {
    this.state = 'shown';
  }
  hide() {
    this.state = 'hidden';
  }
  close() {
    // Set before the event, so the window already counts as destroyed for those who hear that it
    // closed. GuestPopups empties its set before it closes windows, which keeps this synchronous
    // event from closing them a second time.
    this.state = 'closed';
    this.emit('closed');
  }
  rename(title: string) {
    // The fake doesn't apply the page's title itself, so preventDefault has nothing to do and any
    // change comes from the listener.
    this.emit('page-title-updated', { preventDefault() {} }, title);
  }
}

const request = (url: string, features = '') =>
  ({ url, features, referrer: { url: '' } }) as HandlerDetails;

function openGuest({ url = PAGE, isAgent = false } = {}) {
  // Stands in for the time in the context, so the gap between two popups is exact and needs no
  // waiting.
  const clock = { time: 1_000_000 };
  const heard: string[] = [];
  const host = new Page('https://127.0.0.1:9/chat/1?a#b');
  const guest = new Page(url);
  const activation = { isRecent: false };
  const context = {
    guest,
    webContentsId: guest.id,
    getHost: () => host,
    now: () => clock.time,
    forwardNewTabToHost: (url: string) => heard.push(`tab ${url}`),
    // The push returns the new length, so this reports success as well as logging the address.
    maybeOpenExternal: (url: string) => heard.push(`browser ${url}`) > 0,
    getParentWindow: () => ({
      isDestroyed: () => false,
      // The odd width makes centring end in a half pixel, which tests the rounding.
      getBounds: () => ({ x: 100, y: 50, width: 1001, height: 300 }),
    }),
    guestUserActivation: {
      hasRecentActivation: () => activation.isRecent,
      clear() {
        activation.isRecent = false;
      },
    },
  } as unknown as GuestContext;
  // The predicate stays registered after the test, but it matches this guest's id alone.
  if (isAgent) registerGuestAgentControlPredicate((id) => id === guest.id);
  const popups = new GuestPopups(context);
  const ask = (url: string, features?: string) => popups.onWindowOpen(request(url, features));
  /** Clicks in the page, and opens the window that the page asks for. */
  const open = (url = OTHER, features = SIZED) => {
    activation.isRecent = true;
    // Adds exactly the minimum interval, so calls in a row are refused for want of room and not
    // for coming too soon.
    clock.time += 500;
    const answer = ask(url, features);
    if (answer.action === 'deny') return undefined;
    const window = new Window();
    // The fake window starts out shown, so the option to create it hidden must be carried over by
    // hand.
    if (answer.overrideBrowserWindowOptions?.show === false) window.state = 'hidden';
    popups.onWindowCreated(window as unknown as BrowserWindow, { url } as never);
    return window;
  };
  return { clock, heard, host, guest, activation, popups, ask, open };
}

/** Asserts to the compiler that the popup was opened. */
const opened = (window: Window | undefined) => window as Window;

test('while an agent drives a guest, the guest’s popups get no camera', (t) => {
  const { guest, open } = openGuest();
  const popup = opened(open()).webContents as unknown as WebContents;
  assert.equal(shouldDenyGuestPermission(popup, 'media'), false);
  // The predicate names the guest's id and not the popup's, so the refusal below shows that a
  // popup is judged by its opener.
  t.after(registerGuestAgentControlPredicate((id) => id === guest.id));
  assert.equal(shouldDenyGuestPermission(popup, 'media'), true);
});

test('a page that opens a window gets a popup, a tab, the system browser or nothing', () => {
  // An idle guest has no recent click, and neither has the agent in these rows. That is why the
  // agent's sized sign-in gets nothing, as a popup needs a click even then, while the same address
  // without features becomes a tab.
  const cases: [
    who: 'idle' | 'clicked' | 'agent',
    url: string,
    features: string,
    answer: string,
  ][] = [
    ['clicked', OTHER, SIZED, 'popup'],
    ['idle', OTHER, SIZED, 'nothing'],
    ['clicked', OTHER, '', `tab ${OTHER}`],
    ['idle', OTHER, '', 'nothing'],
    ['clicked', '', '', 'popup'],
    ['clicked', 'about:blank', 'noopener', 'nothing'],
    ['clicked', 'http://localhost/', SIZED, 'nothing'],
    ['clicked', 'http://10.0.0.1/', '', 'nothing'],
    ['clicked', SIGN_IN, SIZED, `browser ${SIGN_IN}`],
    ['idle', SIGN_IN, '', 'nothing'],
    ['agent', OTHER, SIZED, `tab ${OTHER}`],
    ['agent', 'http://10.0.0.1/', SIZED, 'nothing'],
    ['agent', OAUTH, SIZED, 'nothing'],
    ['agent', OAUTH, '', `tab ${OAUTH}`],
    ['agent', '', '', 'nothing'],
    ['agent', SIGN_IN, '', `browser ${SIGN_IN}`],
  ];
  for (const [who, url, features, expected] of cases) {
    // A fresh guest for each row keeps the log, the click and the popup interval of one row out of
    // the next.
    const { heard, activation, ask } = openGuest({ isAgent: who === 'agent' });
    activation.isRecent = who === 'clicked';
    const { action } = ask(url, features);
    const answer = action === 'allow' ? 'popup' : (heard[0] ?? 'nothing');
    assert.equal(answer, expected, `${who} ${url} ${features}`);
    // The click is used up.
    if (answer !== 'nothing') assert.equal(activation.isRecent, false);
  }
  const agent = openGuest({ isAgent: true });
  // An agent's tab leaves the user's click unspent, so the sign-in popup asked for afterwards can
  // still use it.
  agent.activation.isRecent = true;
  assert.equal(agent.ask(OTHER).action, 'deny');
  assert.equal(agent.activation.isRecent, true);
  assert.equal(agent.ask(OAUTH, SIZED).action, 'allow');
});

test('a popup opens over its parent window, and the page can’t change how it looks', () => {
  const { activation, ask } = openGuest();
  activation.isRecent = true;
  const answer = ask(OTHER, 'width=500,height=600,frame=no,alwaysOnTop=yes');
  assert.equal(answer.action, 'allow');
  const { x, y, width, height, title, frame, alwaysOnTop, show } =
    answer.overrideBrowserWindowOptions ?? {};
  // The parent is at 100, 50 and measures 1001 by 300. Across, 100 + (1001 - 500) / 2 is 350.5,
  // rounded to 351. The popup is taller than the parent, so the negative offset becomes 0 and y
  // stays at 50.
  assert.deepEqual(
    { x, y, width, height, title, frame, alwaysOnTop, show },
    {
      x: 351,
      y: 50,
      width: 500,
      height: 600,
      title: '[https://b.test]',
      frame: true,
      alwaysOnTop: false,
      show: true,
    },
  );
});

test('a guest may open two popups, half a second apart', () => {
  const { clock, activation, ask, open } = openGuest();
  const first = opened(open());
  // Asks without creating a window, so an allowed request restarts the interval but takes up no
  // room.
  const asks = (gap: number) => {
    activation.isRecent = true;
    clock.time += gap;
    return ask(OTHER, SIZED).action;
  };
  assert.equal(asks(499), 'deny');
  // The refusal at 499 ms didn't restart the interval, so one more millisecond makes 500, which is
  // enough.
  assert.equal(asks(1), 'allow');
  assert.ok(open());
  // Enough time has passed, but two popups are open. Closing the first makes room again.
  assert.equal(open(), undefined);
  first.close();
  assert.ok(open());
});

test('popups close when their guest is hidden or shows another site, or the Hub page goes elsewhere', (t) => {
  // The check for muting runs on an interval, so it happens only when a test moves the mocked
  // clock.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const leave = (url: string) => (page: ReturnType<typeof openGuest>) =>
    page.popups.closeActivePopupsIfCrossOrigin(url);
  const showInHub = (url: string) => (page: ReturnType<typeof openGuest>) =>
    page.host.emit('did-navigate-in-page', {}, url, true);
  // Each row holds what happens, whether both popups stay, and the guest's address if it isn't the
  // usual one. The Hub page begins at /chat/1 with a query and a hash; a change in those or a
  // trailing slash is no move, but /chat/2 is. A navigation in a frame of the Hub page doesn't
  // count. The data: guest has no site of its own that a later page could match.
  const cases: [
    what: (page: ReturnType<typeof openGuest>) => unknown,
    stays: boolean,
    url?: string,
  ][] = [
    [leave(`${PAGE}/2`), true],
    [leave(OTHER), false],
    [leave('about:blank'), false],
    [leave(PAGE), false, 'data:text/html,'],
    [showInHub('https://127.0.0.1:9/chat/1/#c'), true],
    [showInHub('https://127.0.0.1:9/chat/2'), false],
    [({ host }) => host.emit('did-navigate-in-page', {}, OTHER, false), true],
    [
      ({ guest }) => {
        guest.isMuted = true;
        // One polling period. The popups were opened while the guest was audible, so muting it now
        // counts as hiding it.
        t.mock.timers.tick(200);
      },
      false,
    ],
  ];
  for (const [index, [happen, stays, url]] of cases.entries()) {
    const page = openGuest(url ? { url } : {});
    const popups = [page.open(), page.open()].map(opened);
    happen(page);
    const states = popups.map(({ state }) => state === 'shown');
    assert.deepEqual(states, [stays, stays], `case ${index}`);
    // Closes what the row left open; where nothing is left this does nothing. With the last popup
    // gone, the listener on the Hub page must be gone too.
    page.popups.closeActivePopups();
    assert.equal(page.host.listenerCount('did-navigate'), 0);
  }
});

test('a popup’s title always begins with where its page comes from', () => {
  const popup = opened(openGuest().open('', ''));
  const { webContents } = popup;
  const named = '[https://b.test] [https://bank.test]';
  // The steps run in order on one popup. A page title that imitates an origin is trimmed and put
  // behind the real one. It survives a move within the page, but a new page drops it.
  const titles: [happen: () => void, title: string][] = [
    [() => {}, '[about:blank]'],
    [() => webContents.commit('about:blank'), '[about:blank]'],
    [() => webContents.commit(OTHER), '[https://b.test]'],
    [() => popup.rename(' [https://bank.test] '), named],
    [() => webContents.emit('did-navigate-in-page', {}, `${OTHER}#a`, true), named],
    [() => webContents.commit(PAGE), '[https://a.test]'],
  ];
  for (const [happen, title] of titles) {
    happen();
    assert.equal(popup.title, title);
  }
});

test('a popup loads only allowed addresses, and closes if its first one is refused', () => {
  // This popup has shown no page when its redirect is refused, so it would stay empty and is
  // closed. The second popup has committed a page and outlives the same kind of refusal.
  const first = opened(openGuest().open());
  assert.equal(first.webContents.request('will-redirect', 'http://10.0.0.1/'), false);
  assert.equal(first.state, 'closed');

  const { open, heard } = openGuest();
  const popup = opened(open());
  const { webContents } = popup;
  assert.equal(webContents.request('will-frame-navigate', OTHER), true);
  webContents.commit(OTHER);
  assert.equal(webContents.request('will-frame-navigate', 'http://localhost/'), false);
  // Without a click in the popup, a sign-in reaches neither the popup nor the system browser.
  assert.equal(webContents.request('will-frame-navigate', SIGN_IN), false);
  assert.deepEqual([popup.state, heard], ['shown', []]);
  // Counts as a click in the popup itself; the one in the guest doesn't carry over once a page is
  // shown.
  webContents.emit('input-event', {}, { type: 'mouseDown' });
  assert.equal(webContents.request('will-frame-navigate', SIGN_IN), false);
  assert.deepEqual([popup.state, heard], ['closed', [`browser ${SIGN_IN}`]]);
});

test('a popup’s first load may open a sign-in in the system browser', () => {
  const { open, heard } = openGuest();
  const popup = opened(open());
  // Loading stops here before any page is committed, which must not end the first load's right to
  // reach the system browser without a click.
  popup.webContents.emit('did-stop-loading');
  assert.equal(popup.webContents.request('will-redirect', SIGN_IN), false);
  assert.deepEqual([popup.state, heard], ['closed', [`browser ${SIGN_IN}`]]);
});

test('a popup opens tabs, never windows', () => {
  const { open, heard } = openGuest();
  const { webContents } = opened(open());
  const ask = (url: string) => webContents.openWindow(request(url, SIZED)).action;
  assert.equal(ask(PAGE), 'deny');
  webContents.emit('input-event', {}, { type: 'mouseDown' });
  // The blank and the refused address open nothing and leave the click unspent. The first allowed
  // address uses it for a tab, so the second gets nothing.
  for (const url of ['', 'http://10.0.0.1/', PAGE, PAGE]) assert.equal(ask(url), 'deny');
  assert.deepEqual(heard, [`tab ${PAGE}`]);
});

function armedGuest(t: TestContext) {
  const page = openGuest();
  // Must be set before the popup is opened, since both the hidden window and the download record
  // depend on the folder at that time.
  setGuestDownloadDirectory(page.guest as never, '/data/brain/a/scratch');
  t.after(() => setGuestDownloadDirectory(page.guest as never, null));
  return page;
}

test('a popup that only downloads stays hidden, and closes after its last download', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { guest, open } = armedGuest(t);
  const popup = opened(open());
  const page = popup.webContents as never;
  assert.equal(resolveOpenerWebContents(page), guest);
  popup.webContents.commit('about:blank');
  // A blank page doesn't start the delay before the popup is shown, so it is still hidden after a
  // full period.
  t.mock.timers.tick(750);
  popup.webContents.commit(OTHER);
  t.mock.timers.tick(749);
  // Two downloads begin one millisecond before the popup would be shown. They mark it as a
  // download popup, so the timer that ends next leaves it hidden.
  const settle = [1, 2].map(() => prepareChildPopupDownloadCleanup(page));
  t.mock.timers.tick(750);
  // One of two downloads is over, so the popup must stay for the other.
  settle[0]?.();
  assert.equal(popup.state, 'hidden');
  settle[1]?.();
  assert.equal(popup.state, 'closed');

  // The same steps without a download: after the delay the popup is shown.
  const seen = opened(open());
  seen.webContents.commit(OTHER);
  t.mock.timers.tick(750);
  assert.equal(seen.state, 'shown');
});

test('a popup that shows a page stays open after its downloads', () => {
  const { open } = openGuest();
  const popup = opened(open());
  // No page has been committed yet, so the popup counts as one for downloads and is hidden at
  // once.
  const settle = prepareChildPopupDownloadCleanup(popup.webContents as never);
  assert.equal(popup.state, 'hidden');
  popup.webContents.commit(OTHER);
  // A page arrived during the download, so the end of it shows the window again instead of closing
  // it. From then on a new download gets no cleanup function.
  settle?.();
  assert.equal(prepareChildPopupDownloadCleanup(popup.webContents as never), undefined);
  assert.equal(popup.state, 'shown');
});
