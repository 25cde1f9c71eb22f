/*
 * Drives the file chooser controller against real Electron guests, whose pages come from one local
 * server that answers for made-up hosts. Before each test a new guest and a new controller are set
 * up, and the messages meant for the Hub page land in `events`. Most tests load a page, enable the
 * policy, click an input, take the chooser's event and answer it by its id, or give files by the
 * event's path. `state` is shared by all tests and read anew whenever the controller asks for the
 * tab's context.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { type WebContents, WebContentsView, type WebFrameMain } from 'electron';
import { openFileDialogs } from '../../../shell/testing/index.ts';
import { playAllHosts } from '../../../test/allHosts.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { SIGN_IN_HOST } from '../../util/services.ts';
import { configureSessionFrameScript } from '../scripts/frameScript.ts';
import { GuestFileChooserController } from './guestFileChooserController.ts';
import type { GuestFileChooserOpenedEvent } from './guestFileChoosers.ts';

/**
 * The input sits in an open shadow root, so a path to it needs a shadow step. `input` and `names`
 * are top-level constants of a classic script, so code run later in the same frame can use them by
 * name.
 */
const INPUT = `<p></p><script>
  const root = document.querySelector('p').attachShadow({ mode: 'open' });
  root.innerHTML = '<input type="file">';
  const [input] = root.children;
  const names = () => [...input.files].map((file) => file.name);
</script>`;
/** Frames of the page's own origin, of another one, and of an opaque one. */
const FRAMES = `<iframe src="/input"></iframe><iframe src="http://b.test/input"></iframe>
  <iframe sandbox="allow-scripts" src="/input?sandboxed"></iframe>`;
/** A page so full of inputs that any stale node id leads to one. */
const INPUTS = `<!doctype html><body>${'<input type="file">'.repeat(200)}`;

/**
 * `/many` holds 200 inputs of its own and 20 frames with 200 each, 4200 in all. Other addresses,
 * such as the embedded sign-in page, get an empty document.
 */
const site = createServer(({ url }, response) => {
  response.setHeader('content-type', 'text/html');
  if (url?.startsWith('/input')) response.end(INPUT);
  else if (url === '/frames') response.end(FRAMES);
  else if (url === '/many') response.end(INPUTS + '<iframe src="/few"></iframe>'.repeat(20));
  else if (url === '/few') response.end(INPUTS);
  else if (url === '/sign-in') response.end(`<iframe src="http://${SIGN_IN_HOST}/"></iframe>`);
  else response.end();
});
let hosts: Awaited<ReturnType<typeof playAllHosts>>;
let stop: () => Promise<void>;
let uploads: string;
let guest: WebContents;
let controller: GuestFileChooserController;
/**
 * Reads `guest` and `controller` when called, so a test that replaces the controller can still use
 * it.
 */
let enable: () => Promise<boolean>;
let events: GuestFileChooserOpenedEvent[];
const tab = { tabKey: 'tab', visible: true, isAgentStepActive: false };
/** On a busy machine a page may take longer than the application usually waits. */
const patience = { chooserTimeoutMs: 60_000, pageEnableTimeoutMs: 60_000 };
const state = { ...tab, suppressNativePopups: false };

before(async () => {
  const shell = await startShell();
  stop = shell.stop;
  uploads = join(shell.userData, 'brain/one/browser_sandbox/uploads');
  mkdirSync(uploads, { recursive: true });
  writeFileSync(join(uploads, 'a.txt'), 'staged');
  hosts = await playAllHosts(site);
});
after(async () => {
  hosts.close();
  await stop();
});
beforeEach(async () => {
  const webPreferences = { partition: 'files', nodeIntegrationInSubFrames: true };
  guest = new WebContentsView({ webPreferences }).webContents;
  configureSessionFrameScript(guest.session);
  await hosts.lead(guest.session);
  controller = new GuestFileChooserController(patience);
  events = [];
  // Has just the two methods that a report of a chooser calls on the Hub page.
  const owner = {
    isDestroyed: () => false,
    send: (_channel: string, event: GuestFileChooserOpenedEvent) => events.push(event),
  } as unknown as WebContents;
  // Spreads `state` on each call, so a changed flag counts from the next `syncInterception` on.
  controller.registerGuest(guest, () => ({ hostSender: owner, ...state }));
  enable = () => controller.setPolicy(guest, owner, { enabled: true, tabKey: undefined });
});

/**
 * The second argument marks the script as a user gesture, without which Chromium opens no file
 * chooser.
 */
const click = (frame: Pick<WebFrameMain, 'executeJavaScript'> = guest) =>
  frame.executeJavaScript('input.click()', true);

/**
 * Removes the event it returns, so `events` holds just the choosers that no test step has taken
 * yet.
 */
const nextEvent = () => until('a chooser', () => events.shift());

const decide = (chooserId: string, files: unknown = ['a.txt']) =>
  controller.handleFileChooser(guest, { chooserId, files, allowedUploadsDir: uploads });

test("an agent chooses files only for frames of the page's own origin, and no native picker opens", async () => {
  assert.equal(await enable(), true);
  // On a blank guest the policy only attaches the debugger. Nothing is intercepted yet, though
  // `enable` has succeeded.
  assert.equal(controller.isFileChooserAllowed(guest.id), false);
  await guest.loadURL('http://a.test/frames');
  // The navigation arms the interception by itself, but nobody waits for that. This second call
  // resolves once it is in force.
  assert.equal(await enable(), true);
  assert.equal(controller.isFileChooserAllowed(guest.id), true);

  const [ownSite, otherSite, sandboxed] = guest.mainFrame.frames as [
    WebFrameMain,
    WebFrameMain,
    WebFrameMain,
  ];
  // The frames to be refused are clicked first: an event of theirs would be taken as the next one
  // below or be left over in the count.
  await click(otherSite);
  await click(sandboxed);
  await click(ownSite);
  const { chooserId, frameUrl, domPath } = await nextEvent();
  assert.equal(frameUrl, 'http://a.test/input');
  assert.deepEqual(await decide(chooserId), { ok: true });
  assert.deepEqual(await ownSite.executeJavaScript('names()'), ['a.txt']);
  assert.deepEqual([events.length, openFileDialogs.length], [0, 0]);

  // This path leads through the frame and a shadow root.
  const request = { domPath, allowedUploadsDir: uploads };
  // An empty list takes another way than files from the disk: a page script clears the input.
  assert.deepEqual(await controller.setInputFiles(guest, { ...request, files: [] }), { ok: true });
  assert.deepEqual(await ownSite.executeJavaScript('names()'), []);
  assert.deepEqual(await controller.setInputFiles(guest, { ...request, files: ['a.txt'] }), {
    ok: true,
  });
  assert.deepEqual(await ownSite.executeJavaScript('names()'), ['a.txt']);

  await click(ownSite);
  const next = await nextEvent();
  // The listener must be there before the frame moves. Its new site gets another renderer process,
  // which the page's session reports as a detached frame, and only then is the answer sure to meet
  // the changed origin.
  const moved = new Promise((resolve) => {
    guest.debugger.on('message', (_event, method) => {
      if (method === 'Page.frameDetached') resolve(method);
    });
  });
  await ownSite.executeJavaScript('void (location = "http://b.test/input")');
  await moved;
  assert.deepEqual(await decide(next.chooserId), {
    ok: false,
    errorCode: 'ACTION_FAILED',
    error: 'Page or frame origin changed since file chooser opened',
  });
  guest.close();
});

test('files never reach a page that loads while they are being attached', async (t) => {
  const { debugger: connection } = guest;
  const send = connection.sendCommand.bind(connection);
  // With the doctype as child 0 of the document, 1 is `html`, 1 in it is `body` after `head`, and
  // 0 is the first input.
  const domPath = [1, 1, 0].map((index) => ({ kind: 'child', index }));
  const give = {
    'Runtime.evaluate': () =>
      controller.setInputFiles(guest, { domPath, files: ['a.txt'], allowedUploadsDir: uploads }),
    'DOM.resolveNode': async () => {
      // The event is sent only after the input has been described, so the first `DOM.resolveNode`
      // is over before the answer causes the second.
      await guest.executeJavaScript(`document.querySelector('input').click()`, true);
      return decide((await nextEvent()).chooserId);
    },
  };
  // Each key is the command that looks up the input in that way of giving files. The guest moves
  // on just before it is sent, so its ids belong to the page that has gone.
  for (const [last, giveFile] of Object.entries(give)) {
    await guest.loadURL('http://a.test/many');
    await enable();
    let seen = 0;
    // `seen` grows only for the watched command, and it must match exactly, so later commands of
    // that name cause no further load.
    const move = async (method: string, ...rest: [object, string]) => {
      // The first `DOM.resolveNode` only describes the chooser's input.
      const isLast = method === last && ++seen === (last === 'DOM.resolveNode' ? 2 : 1);
      if (isLast) await guest.loadURL('http://b.test/many');
      return send(method, ...rest);
    };
    const { mock } = t.mock.method(connection, 'sendCommand', move);
    assert.equal((await giveFile()).ok, false);
    mock.restore();
    // Proves that the navigation did happen, so that the refusal isn't due to something else.
    assert.equal(guest.getURL(), 'http://b.test/many');
    const given = `[...document.querySelectorAll('input')].some((input) => input.files.length)`;
    // A stale id could lead to an input in a subframe, too, so all frames are searched.
    for (const frame of guest.mainFrame.framesInSubtree) {
      assert.equal(await frame.executeJavaScript(given), false, last);
    }
  }
  guest.close();
});

test('a file chooser ends without files by a newer one, a navigation or a timeout', async (t) => {
  await guest.loadURL('http://a.test/input');
  await enable();
  await click();
  const first = await nextEvent();
  await click();
  const second = await nextEvent();
  const refusals = async (...chooserIds: string[]) =>
    Promise.all(
      chooserIds.map(async (id) => {
        const answer = await decide(id);
        return answer.ok ? '' : answer.error;
      }),
    );
  // Neither refusal touches the second chooser, which is still waiting. Ids start at `fc_1` as
  // each test has its own controller.
  assert.deepEqual(await refusals('', first.chooserId), [
    'chooserId is required to handle a file chooser',
    'File chooser fc_1 is no longer active',
  ]);
  // A change of the hash stays in the same document and fires no `did-navigate`, so the chooser
  // stays open.
  await guest.executeJavaScript('location.hash = "#same"');
  assert.deepEqual(await decide(second.chooserId, ['a.txt', 'a.txt']), {
    ok: false,
    errorCode: 'ACTION_FAILED',
    error: 'non-multiple file chooser accepts at most one file',
  });
  // An empty string means success here: the refused pair of files has left the chooser open for
  // another try.
  assert.deepEqual(await refusals(second.chooserId), ['']);

  const over = 'No open file chooser to handle (resolved or timed out)';
  await click();
  const third = await nextEvent();
  await guest.loadURL('http://c.test/input');
  assert.deepEqual(await refusals(third.chooserId), [over]);
  await enable();
  // Must precede the click, as the chooser's timer is set when the chooser opens. Only `tick` can
  // then end it.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  await click();
  await until('a chooser', () => events.length > 0);
  t.mock.timers.tick(patience.chooserTimeoutMs);
  // The event wasn't taken, so the id is given by count: this is the fourth chooser of this
  // controller.
  assert.deepEqual(await refusals('fc_4'), [over]);
  t.mock.timers.reset();
  guest.close();
});

test('a folder input takes made-up files, and refuses staged ones with a hint', async () => {
  await guest.loadURL('http://a.test/input');
  await guest.executeJavaScript('void (input.webkitdirectory = true)');
  await enable();
  await click();
  const { chooserId, domPath, multiple } = await nextEvent();
  assert.equal(multiple, true);
  const request = { domPath, files: ['a.txt'], allowedUploadsDir: uploads };
  // Both ways refuse the staged file, and the chooser survives its refusal, as the same id is
  // answered again below.
  for (const answer of [await decide(chooserId), await controller.setInputFiles(guest, request)]) {
    assert.match(answer.ok ? '' : answer.error, /answer with virtualFiles/);
  }
  const virtualFiles = ['b', 'c'].map((name) => ({ name, base64: '' }));
  const answer = await controller.handleFileChooser(guest, { chooserId, virtualFiles });
  assert.deepEqual(answer, { ok: true });
  assert.deepEqual(await guest.executeJavaScript('names()'), ['b', 'c']);
  guest.close();
});

test('uploads are refused on pages that embed a protected sign-in', async () => {
  await guest.loadURL('http://a.test/sign-in');
  assert.equal(await enable(), false);
  const refusal = { ok: false, errorCode: 'NAVIGATION_NEEDS_PERMISSION' };
  // No chooser is open, yet the answer is the sign-in refusal, since that check comes before the
  // one for a waiting chooser. Its text is kept to compare it with that of `setInputFiles`.
  const { error, ...answer } = (await decide('fc_1')) as { error: string };
  assert.deepEqual(answer, refusal);
  const request = { domPath: [{ kind: 'child', index: 0 }], files: [] };
  assert.deepEqual(await controller.setInputFiles(guest, request), { ...refusal, error });
  guest.close();
});

test("attaching files doesn't hang on a crashed page", async () => {
  await guest.loadURL('http://a.test/input');
  // Listens before the crash, so that the event can't be missed.
  const gone = once(guest, 'render-process-gone');
  guest.forcefullyCrashRenderer();
  await gone;
  const request = { domPath: [{ kind: 'child', index: 0 }], files: [] };
  assert.equal((await controller.setInputFiles(guest, request)).ok, false);
  guest.close();
});

test('a tab that is not in front opens no native file picker', async () => {
  // No policy is set in this test, so only this flag asks for interception. Nothing else enables
  // the page's events then, hence the commands sent by hand below.
  state.suppressNativePopups = true;
  await guest.loadURL('http://a.test/input');
  guest.debugger.attach();
  await guest.debugger.sendCommand('Page.enable');
  assert.equal(await controller.syncInterception(guest), true);
  // Chromium may still tell of the page's load, too.
  const heard: string[] = [];
  guest.debugger.on('message', (_event, method) => heard.push(method));
  await click();
  await until('the chooser', () => heard.includes('Page.fileChooserOpened'));
  assert.equal(openFileDialogs.length, 0);
  // Now nothing wants interception, but the debugger is still attached, so the page must be told
  // to stop before a click opens the picker again.
  state.suppressNativePopups = false;
  assert.equal(await controller.syncInterception(guest), true);
  await click();
  await until('the picker', () => openFileDialogs.length > 0);
  openFileDialogs[0]?.choose([]);
  guest.close();
});

test('attaching files and setting a policy time out on a page that hangs', async () => {
  // Replaces the patient controller, with which each step on the hanging page could take a minute.
  const limits = { chooserTimeoutMs: 100, pageEnableTimeoutMs: 100 };
  controller = new GuestFileChooserController(limits);
  await guest.loadURL('http://stuck.test/frames');
  // Until then the page's script would wait, and the page would still answer.
  await until('the end of the load', () => !guest.isLoadingMainFrame());
  // Not awaited, as the loop never ends.
  void guest.executeJavaScript('for (;;);').catch(() => {});
  assert.equal(await enable(), false);
  const domPath = [{ kind: 'child', index: 0 }];
  const given = await controller.setInputFiles(guest, { domPath, files: [] });
  assert.deepEqual(given, {
    ok: false,
    errorCode: 'ACTION_FAILED',
    error: 'The page does not respond',
  });
  const owner = { isDestroyed: () => true } as WebContents;
  // Ending a policy tells the page to stop intercepting, which has the same time limit, so this
  // resolves although the page never answers.
  await controller.setPolicy(guest, owner, { enabled: false, tabKey: undefined });
});

test('setting a policy times out on a page that begins to hang meanwhile', async (t) => {
  await guest.loadURL('http://a.test/input');
  const { debugger: connection } = guest;
  const send = connection.sendCommand.bind(connection);
  let hangs = false;
  // Just this one command stays without an answer. The main frame's session still obeys, and its
  // answer alone decides whether interception works, so the policy is in force after the wait.
  t.mock.method(connection, 'sendCommand', (method: string, ...rest: object[]) => {
    if (method !== 'Target.setAutoAttach') return send(method, ...rest);
    hangs = true;
    return new Promise(() => {});
  });
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const enabled = enable();
  // The mocked clock moves only by `tick`, so the time limit must be running before it is moved.
  await until('the command without an answer', () => hangs);
  t.mock.timers.tick(patience.pageEnableTimeoutMs);
  assert.equal(await enabled, true);
  guest.close();
});
