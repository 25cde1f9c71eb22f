/*
 * Plays the parts of Electron around the download gate and checks what becomes of a download.
 * `openGuest` joins a fake session, guest and Hub page and has the gate listen to that session. A
 * test then emits `will-download` through `download` and reads the outcome from the fake item,
 * from the progress the Hub page heard and from the addresses the guest was asked for. The modules
 * under test keep state between tests, so each guest comes with its own id, session and agent
 * folder, while the user's folder is shared.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import type { DownloadItem, WebContents } from 'electron';
import { registerGuestAgentControlPredicate } from '../agentControl.ts';
import { type ConfiguredWebviewState, configuredWebviews } from '../configuredGuests.ts';
import { recordAgentControlTombstone, setGuestDownloadDirectory } from './agentMarks.ts';
import { ensureSessionDownloadListener } from './downloadGate.ts';
import {
  cancelTrackedWebviewDownload,
  resolveTrackedWebviewDownload,
  type WebviewDownloadProgress,
} from './trackedDownloads.ts';

const SITE = 'https://files.test';
/**
 * The query and the fragment are there for the `Referer` check: the first is kept, the second must
 * be gone.
 */
const PAGE = `${SITE}/page?a#b`;
const home = mkdtempSync(join(tmpdir(), 'download-gate-'));
// Imports have run by now, so this works as long as the home folder is looked up when a download
// begins, not on import.
process.env.HOME = home;
after(() => rmSync(home, { recursive: true }));

/**
 * Goes on counting through all tests, since tombstones are kept by guest id and outlive the guest.
 * A reused id would inherit the release of an earlier test's guest.
 */
let lastId = 3_000_000;

/**
 * Stands in for the guest as well as for the Hub page: `asked` fills up on the guest, `heard` on
 * the Hub page.
 */
class Page extends EventEmitter {
  readonly id = ++lastId;
  isGone = false;
  readonly asked: [url: string, options?: object][] = [];
  readonly heard: WebviewDownloadProgress[] = [];
  isDestroyed = () => this.isGone;
  getURL = () => PAGE;
  /**
   * Just notes the request. The second download doesn't begin until the test calls `download`, so
   * a test can let it come late, changed or not at all.
   */
  downloadURL = (...request: [string, object?]) => void this.asked.push(request);
  send = (_channel: string, progress: WebviewDownloadProgress) => void this.heard.push(progress);
  end() {
    // Set before the event, so that a listener that asks `isDestroyed` already gets true.
    this.isGone = true;
    this.emit('destroyed');
  }
}

interface ItemFacts {
  url?: string;
  chain?: string[];
  filename?: string;
  mimeType?: string;
  totalBytes?: number;
}

/** A fake download, with the members of Electron's that the gate uses. */
class Item extends EventEmitter {
  /**
   * Empty means that nobody has chosen a path yet, so the gate has to pick one itself.
   */
  savePath = '';
  isCancelled = false;
  receivedBytes = 0;
  readonly facts: ItemFacts;
  constructor(facts: ItemFacts) {
    super();
    this.facts = facts;
  }
  getURL = () => this.facts.url ?? `${SITE}/report.pdf`;
  getURLChain = () => this.facts.chain ?? [this.getURL()];
  getFilename = () => this.facts.filename ?? 'report.pdf';
  getMimeType = () => this.facts.mimeType ?? 'application/pdf';
  getTotalBytes = () => this.facts.totalBytes ?? 7;
  getReceivedBytes = () => this.receivedBytes;
  getSavePath = () => this.savePath;
  setSavePath(path: string) {
    this.savePath = path;
  }
  /**
   * Emits `done` within the call, and once at most: the gate's refusal calls both `preventDefault`
   * and `cancel`, and both end up here.
   */
  cancel = () => {
    if (this.isCancelled) return;
    this.isCancelled = true;
    this.emit('done', {}, 'cancelled');
  };
}

/** A fake guest with its Hub page. The test says what the guest downloads. */
function openGuest(t: TestContext, { isArmed = false, isControlled = false } = {}) {
  let onResponse: (details: object, answer: () => void) => void = () => {};
  const webRequest = {
    onHeadersReceived: (listener: typeof onResponse) => (onResponse = listener),
  };
  // The gate attaches its listeners once per session, so a new session gives this guest listeners
  // of its own.
  const session = Object.assign(new EventEmitter(), { webRequest });
  const [guest, host] = [Object.assign(new Page(), { session }), new Page()];
  // An object, so that a test can move the last click after the guest has been set up. 0 stands
  // for no click.
  const activation = { lastInputMs: 0 };
  configuredWebviews.of(
    guest as unknown as WebContents,
    {
      guest: guest as unknown as WebContents,
      webContentsId: guest.id,
      getHost: () => host as unknown as WebContents,
      guestUserActivation: { lastInputMs: () => activation.lastInputMs },
      navigation: { takeInFlightArmedDir: () => undefined },
    } as unknown as ConfiguredWebviewState,
  );
  // The predicate answers for this guest's id alone, and what registering returns is run after the
  // test, so other guests stay uncontrolled.
  if (isControlled) t.after(registerGuestAgentControlPredicate((id) => id === guest.id));
  ensureSessionDownloadListener(session as never);
  const folder = join(home, 'brain', `chat-${guest.id}`, 'scratch');
  // Passing null to an armed guest also leaves a tombstone, so its downloads still count as the
  // agent's for a minute.
  const arm = (path: string | null) => setGuestDownloadDirectory(guest as never, path);
  if (isArmed) arm(folder);
  t.after(() => guest.end());

  /** `by` is the page that begins the download. The engine knows none for `downloadURL`. */
  const download = (facts: ItemFacts = {}, by: Page | null = guest) => {
    const item = new Item(facts);
    const event = { preventDefault: () => item.cancel() };
    // Listeners run within `emit`, so on return the item already has a path or is cancelled.
    session.emit('will-download', event, item as unknown as DownloadItem, by);
    return item;
  };
  const states = () => host.heard.map(({ state }) => state);
  // Plays the arrival of a response's headers, by default those of a PDF opened in the main frame.
  // `details` replaces whole fields: a test that gives `responseHeaders` loses the default content
  // type.
  const shows = (details: object) =>
    onResponse(
      {
        resourceType: 'mainFrame',
        method: 'GET',
        statusCode: 200,
        referrer: '',
        url: `${SITE}/report.pdf`,
        webContents: guest,
        responseHeaders: { 'Content-Type': ['application/pdf; a=b'] },
        ...details,
      },
      () => {},
    );
  const last = () => host.heard.at(-1) as WebviewDownloadProgress;
  return { guest, host, activation, folder, arm, download, states, last, shows };
}

/**
 * Lets the work that a response has put off run before the test looks at what the guest was asked
 * for.
 */
const nextTurn = () => new Promise((resolve) => setImmediate(resolve));

test('what the user downloads is saved to their folder without a question', (t) => {
  const { guest, download, states, last } = openGuest(t);
  // Exceeds both limits on what the Hub page is sent: of 40 addresses 33 remain, and each of over
  // 3,000 characters is cut to 2,048.
  const chain = [...Array(40)].map((_, index) => `${SITE}/${index}${'a'.repeat(3_000)}`);
  const item = download({ chain });
  item.receivedBytes = 3;
  item.emit('updated', {}, 'progressing');
  item.emit('done', {}, 'completed');
  assert.deepEqual(states(), ['started', 'progressing', 'completed']);
  const { id, urlChain, ...rest } = last();
  assert.match(id, /^dl-[0-9a-f-]{36}$/);
  assert.deepEqual([urlChain.length, urlChain[0]?.length], [33, 2048]);
  assert.deepEqual(rest, {
    webContentsId: guest.id,
    isAgentDownload: false,
    state: 'completed',
    savePath: join(home, 'Downloads', 'report.pdf'),
    url: `${SITE}/report.pdf`,
    filename: 'report.pdf',
    mimeType: 'application/pdf',
    receivedBytes: 3,
    totalBytes: 7,
  });
});

test('downloads that run at the same time never share a path', (t) => {
  const { download } = openGuest(t);
  // The fakes write no file, so the second name gets its number because the first download still
  // holds the path, not because of anything on the disk. Once the first has ended, the third gets
  // `a.txt` again.
  const items = [download({ filename: 'a.txt' }), download({ filename: 'a.txt' })];
  items[0]?.emit('done', {}, 'completed');
  items.push(download({ filename: 'a.txt' }));
  const names = ['a.txt', 'a (1).txt', 'a.txt'];
  assert.deepEqual(
    items.map(({ savePath }) => savePath),
    names.map((name) => join(home, 'Downloads', name)),
  );
});

test('an agent’s file is downloaded again once the user has approved it', (t) => {
  const { guest, host, folder, download, states, last } = openGuest(t, { isArmed: true });
  const first = download();
  assert.ok(first.isCancelled);
  const { id, savePath } = last();
  assert.equal(savePath, join(folder, 'report.pdf'));
  // The guest can't approve its own download: the answer counts only under the id of its Hub page.
  assert.equal(resolveTrackedWebviewDownload(guest.id, id, true), false);
  assert.deepEqual(guest.asked, []);
  assert.equal(resolveTrackedWebviewDownload(host.id, id, true), true);
  // The first answer has used up the question, so a later one finds nothing to decide.
  assert.equal(resolveTrackedWebviewDownload(host.id, id, false), false);
  const Referer = `${SITE}/page?a`;
  assert.deepEqual(guest.asked, [[`${SITE}/report.pdf`, { headers: { Referer } }]]);
  // It comes without a page, so session and address must lead it back to the approval.
  const second = download({}, null);
  assert.equal(second.savePath, savePath);
  second.emit('done', {}, 'completed');
  assert.deepEqual(states(), ['started', 'awaiting_approval', 'progressing', 'completed']);
  // Both downloads appear to the Hub page as one, under the id of the first.
  assert.ok(host.heard.every((progress) => progress.id === id && progress.isAgentDownload));
  // The approval was good for one download.
  assert.ok(download().isCancelled);
});

test('an agent’s download ends when the user refuses it or can no longer answer', (t) => {
  // Moves the clock by hand, so that ten minutes without an answer pass at once.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  const endings: [name: string, end: (page: ReturnType<typeof openGuest>) => unknown][] = [
    ['denied', ({ host, last }) => resolveTrackedWebviewDownload(host.id, last().id, false)],
    ['cancelled', ({ host, last }) => cancelTrackedWebviewDownload(host.id, last().id)],
    ['no answer', () => t.mock.timers.tick(600_000)],
    ['guest gone', ({ guest }) => guest.end()],
    ['Hub page reloaded', ({ host }) => host.emit('did-navigate')],
  ];
  for (const [name, end] of endings) {
    const page = openGuest(t, { isArmed: true });
    page.download();
    assert.equal(page.last().state, 'awaiting_approval');
    end(page);
    assert.equal(page.last().state, 'cancelled', name);
    assert.equal(resolveTrackedWebviewDownload(page.host.id, page.last().id, true), false);
    assert.deepEqual(page.guest.asked, []);
  }
  const { guest, host, download, last } = openGuest(t, { isArmed: true });
  download();
  // Set without the `destroyed` event, so nothing has ended the wait yet and the approval itself
  // has to notice that the guest is gone.
  guest.isGone = true;
  assert.equal(resolveTrackedWebviewDownload(host.id, last().id, true), false);
  assert.equal(last().state, 'cancelled');
});

test('a page may download little without a click, but a whole album after one', (t) => {
  const { activation, download, states } = openGuest(t);
  // A download that isn't finished sends one report, `started` or `cancelled`, so the last `count`
  // reports are those of this batch.
  const refusedOf = (count: number) => {
    for (let done = 0; done < count; done++) download();
    return states()
      .splice(-count)
      .filter((state) => state === 'cancelled').length;
  };
  // No click has been noted, so the allowance of 50 per period applies and 10 of the 60 are
  // refused.
  assert.equal(refusedOf(60), 10);
  // Any value other than the last one noted counts as a new click and grants 1,000 downloads, so
  // 150 pass although the unclicked allowance is used up.
  activation.lastInputMs = 1;
  assert.equal(refusedOf(150), 0);
});

test('eight downloads of a guest may wait for approval at once', (t) => {
  const { host, download, last } = openGuest(t, { isArmed: true });
  const waiting = [...Array(8)].map(() => {
    download();
    return last();
  });
  assert.ok(waiting.every(({ state }) => state === 'awaiting_approval'));
  download();
  assert.equal(last().state, 'cancelled');
  // Ending the fourth frees its place in the queue and its path, and the next download gets both.
  cancelTrackedWebviewDownload(host.id, waiting[3]?.id ?? '');
  download();
  assert.equal(last().state, 'awaiting_approval');
  assert.equal(last().savePath, waiting[3]?.savePath);
});

test('an approved file that comes too late, or from another site, is not saved', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  // Leaves a download approved and asked for again, with the second one still to come.
  const approved = () => {
    const page = openGuest(t, { isArmed: true });
    page.download();
    resolveTrackedWebviewDownload(page.host.id, page.last().id, true);
    return page;
  };
  for (const isPageKnown of [false, true]) {
    const page = approved();
    cancelTrackedWebviewDownload(page.host.id, page.last().id);
    // Once disarmed, the guest would no longer have the late file asked about. If no page is known
    // either, its marks can't be looked up, and session and address are all that tells the file
    // from one of the user's.
    page.arm(null);
    const late = page.download({}, isPageKnown ? page.guest : null);
    assert.deepEqual([late.isCancelled, late.savePath], [true, '']);
  }
  const slow = approved();
  // An approved download that hasn't begun after 30 seconds is given up.
  t.mock.timers.tick(30_000);
  assert.equal(slow.last().state, 'interrupted');
  // The agent starts the download again.
  slow.download();
  assert.equal(slow.last().state, 'awaiting_approval');
  // The new question doesn't use up the memory of the old download: the late file without a page
  // is still refused.
  assert.ok(slow.download({}, null).isCancelled);

  const url = `${SITE}/report.pdf`;
  // The approval holds for one site and for a harmless format. A redirect to another host ends it
  // without a reason, a blocked type with one.
  const changed: [facts: ItemFacts, reason: string | undefined][] = [
    [{ chain: [url, 'https://other.test/report.pdf'] }, undefined],
    [{ mimeType: 'text/html' }, 'blocked_format'],
  ];
  for (const [facts, reason] of changed) {
    const { download, last } = approved();
    assert.ok(download(facts, null).isCancelled);
    assert.deepEqual([last().state, last().blockedReason], ['cancelled', reason]);
  }
});

test('an approved file neither replaces an existing one nor follows a symbolic link', (t) => {
  const changes: ((folder: string) => void)[] = [
    (folder) => writeFileSync(join(folder, 'report.pdf'), 'the agent’s own'),
    (folder) => {
      // The path itself stays free here, but now leads through a link, so looking for an existing
      // file wouldn't be enough.
      renameSync(folder, `${folder}-moved`);
      symlinkSync(`${folder}-moved`, folder);
    },
  ];
  for (const change of changes) {
    const { host, folder, download, last } = openGuest(t, { isArmed: true });
    download();
    // Runs after the first download, which has settled the path, and before the second, at whose
    // start the path is checked again.
    change(folder);
    resolveTrackedWebviewDownload(host.id, last().id, true);
    assert.ok(download({}, null).isCancelled);
    assert.equal(last().state, 'cancelled');
  }
});

test('an agent can’t download a program, whether its name, path or type gives it away', (t) => {
  const { download, last } = openGuest(t, { isArmed: true });
  // Name, path and type, in this order. The second is why the format is checked once more after
  // the path has been chosen.
  for (const facts of [{ filename: 'a.exe' }, { filename: 'a.exe_' }, { mimeType: 'text/html' }]) {
    assert.ok(download(facts).isCancelled);
    const { state, blockedReason, savePath, isAgentDownload } = last();
    const told = [state, blockedReason, savePath, isAgentDownload];
    assert.deepEqual(told, ['cancelled', 'blocked_format', '', true]);
  }
});

test('a guest without an agent’s folder saves files for the user only if no agent drives it', (t) => {
  // A fixed clock makes the ten-second limit exact, and a large value keeps every click in the
  // table above 0, which means none.
  t.mock.method(performance, 'now', () => 1_000_000);
  const controlled = openGuest(t, { isControlled: true });
  // There is no folder of the agent's to save to, and the user's isn't used instead.
  assert.ok(controlled.download().isCancelled);
  assert.deepEqual(controlled.states(), ['cancelled']);
  assert.equal(controlled.last().isAgentDownload, true);

  // With the clock at 1,000,000, a release 30,000 ago was at 970,000. A click at 997,000 came
  // later and is recent, so the download is the user's; 10,000 ago is just in time, 12,000 is too
  // old. A click at 960,000 came before the release and may be the agent's. After 70,000 the
  // tombstone has expired, so no click is needed.
  const cases: [releasedAgo: number, clickedAgo: number | undefined, isUsers: boolean][] = [
    [30_000, 3_000, true],
    [30_000, 10_000, true],
    [30_000, 12_000, false],
    [30_000, 40_000, false],
    [30_000, undefined, false],
    [70_000, undefined, true],
  ];
  for (const [releasedAgo, clickedAgo, isUsers] of cases) {
    const { guest, activation, download } = openGuest(t);
    recordAgentControlTombstone(guest.id, performance.now() - releasedAgo);
    if (clickedAgo !== undefined) activation.lastInputMs = performance.now() - clickedAgo;
    const item = download();
    assert.equal(item.isCancelled, !isUsers, `released ${releasedAgo}, clicked ${clickedAgo}`);
    item.emit('done', {}, 'completed');
  }
});

test('a PDF that an agent opens is also saved, once and without a question', async (t) => {
  const { guest, folder, shows, download, states, last } = openGuest(t, { isArmed: true });
  // Each differs from a PDF shown in the main frame in one respect that rules out saving it again.
  // The lower-case header names also show that case doesn't matter.
  const others = [
    { resourceType: 'subFrame' },
    { method: 'POST' },
    { statusCode: 304 },
    { url: 'http://10.0.0.1/a.pdf' },
    { responseHeaders: { 'content-type': ['text/html'] } },
    {
      responseHeaders: {
        'content-type': ['application/pdf'],
        'content-disposition': ['Attachment; filename=a.pdf'],
      },
    },
  ];
  for (const details of others) shows(details);
  shows({});
  shows({});
  await nextTurn();
  // One request for all eight responses: none for the six others, and one for the PDF shown twice.
  assert.deepEqual(guest.asked, [[`${SITE}/report.pdf`, { headers: {} }]]);
  const item = download({}, null);
  assert.equal(item.savePath, join(folder, 'report.pdf'));
  item.emit('done', {}, 'completed');
  assert.deepEqual(states(), ['started', 'completed']);
  assert.equal(last().isAgentDownload, true);

  // The first download has ended, so showing the PDF again leads to a new request.
  shows({});
  await nextTurn();
  assert.equal(guest.asked.length, 2);
  // 300 MB is over the limit of 200 MB for files that are saved without a question.
  assert.ok(download({ totalBytes: 300 * 1024 * 1024 }, null).isCancelled);
  assert.equal(last().state, 'cancelled');
});

test('a PDF that comes after its download was given up is not saved to the user’s folder', async (t) => {
  // `setImmediate` stays real, as `nextTurn` would otherwise never resolve.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  const other = openGuest(t);
  for (const isGuestGone of [false, true]) {
    const { guest, shows, download } = openGuest(t, { isArmed: true });
    shows({});
    await nextTurn();
    if (isGuestGone) guest.end();
    else t.mock.timers.tick(60_000);
    // Has the same address and no page either, but another session, so it must be saved and must
    // not be mistaken for the PDF that was given up.
    const foreign = other.download({}, null);
    assert.equal(foreign.isCancelled, false);
    foreign.emit('done', {}, 'completed');
    assert.ok(download({}, null).isCancelled);
  }
});
