/*
 * Drives `GuestDialogController` with real web contents that load pages from a local server under
 * several host names, so that frames of the same site and of other sites are both covered. A test
 * sets a policy or an agent's step, runs dialog code in a page or frame, and compares what the
 * code got back with the events sent to a fake Hub page. `heard` consumes those events in order,
 * so a test must wait for messages in the order in which they arrive. Other tests crash, flood or
 * block the page to see that `setPolicy` still returns.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { openBoxes } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import type { DialogPolicy } from '../channels/records.ts';
import { GuestDialogController } from './guestDialogController.ts';
import type { GuestDialogEvent } from './guestDialogs.ts';

/**
 * A page with a frame of its own site and one of another site. It overwrites `length`, the number of its
 * frames, and counts its errors. On b.test it opens a dialog while it loads.
 */
const site = createServer(({ url, headers }, response) => {
  // The script stands before everything else in the page, so it gets the policy's answer only if
  // the interceptor is in place before the document's first script.
  const early = headers.host?.startsWith('b.') ? `<script>early = confirm('early')</script>` : '';
  // The server listens on a port chosen by the system, so the port is taken from the request's
  // `Host` header.
  const foreign = `http://c.test:${headers.host?.split(':')[1]}/frame`;
  // A loop that trusted `length` would look for nine frames where there are two. `errors` would
  // reveal an exception that the injected script let through to the page.
  const liar = '<script>var length = 9, errors = 0; onerror = () => void errors++</script>';
  const frames = `${liar}<iframe src="/frame"></iframe><iframe src="${foreign}"></iframe>`;
  // The response is left open, which blocks a page that requests it synchronously.
  if (url === '/held') return void held.push(response);
  response.setHeader('content-type', 'text/html');
  response.end(url === '/frame' ? '' : early + frames);
});
/** Requests that a page waits for until the test answers them. */
const held: ServerResponse[] = [];
let stop: () => Promise<void>;
let port: number;
before(async () => {
  ({ stop } = await startShell());
  await once(site.listen(0, '127.0.0.1'), 'listening');
  ({ port } = site.address() as AddressInfo);
});
after(async () => {
  // Connections that are still open would keep the server from closing, so they are cut as well.
  site.close().closeAllConnections();
  await stop();
});

/** Without it, a busy machine would let a page ask before it has the policy. */
const patience = { pageEnableTimeoutMs: 60_000 };

/**
 * An enabled policy without an action, unless the test overrides members.
 */
const policyOf = (policy: Partial<DialogPolicy>): DialogPolicy => ({
  enabled: true,
  action: undefined,
  promptText: undefined,
  tabKey: undefined,
  fallbackAction: undefined,
  fallbackPromptText: undefined,
  ...policy,
});

/** A guest, and the dialogs that its Hub page is told of. */
function openGuest(controller: GuestDialogController) {
  const guest = new WebContentsView({ webPreferences: { partition: 'dialogs' } }).webContents;
  const events: GuestDialogEvent[] = [];
  // Only the two members that these tests need: the owner is never gone, and what is sent to it is
  // recorded.
  const owner = {
    isDestroyed: () => false,
    send: (_channel: string, event: GuestDialogEvent) => events.push(event),
  } as unknown as WebContents;
  return {
    guest,
    owner,
    events,
    setPolicy: (policy: Partial<DialogPolicy>) =>
      controller.setPolicy(guest, owner, policyOf(policy)),
    load: (host: string) => guest.loadURL(`http://${host}.test:${port}/`),
    /** Runs code in the page, or in the frame with that index: 0 is of the same site, 1 of another. */
    ask: (code: string, frame?: number) =>
      (frame === undefined ? guest : guest.mainFrame.frames[frame])?.executeJavaScript(code, true),
    /** Waits for the event with this message, and removes it with all before it. */
    async heard(message: string): Promise<Partial<GuestDialogEvent>> {
      const found = await until(`the dialog "${message}"`, () =>
        events.find((event) => event.message === message),
      );
      // Earlier events go too, so a later wait for the same message can't be met by an old one.
      events.splice(0, events.indexOf(found) + 1);
      // The id and the address vary from run to run. They are split off so that tests can compare
      // the rest as a whole.
      const { dialogId, webContentsId, url, ...event } = found;
      assert.deepEqual([webContentsId, typeof dialogId], [guest.id, 'string']);
      return event;
    },
  };
}

test("dialogs get the policy's answers in all frames, also in those of other sites", async () => {
  const controller = new GuestDialogController(patience);
  const { guest, load, ask, heard, events, setPolicy } = openGuest(controller);
  assert.equal(await setPolicy({ action: 'accept', tabKey: 'tab' }), true);
  assert.equal(controller.isAgentDialogArmed(guest.id), true);
  const common = { tabKey: 'tab', defaultPrompt: '', handled: true, accepted: true };
  // Changing sites and coming back can move the page to another renderer process, where the
  // interceptor and its binding have to work again.
  for (const host of ['b', 'a', 'b']) {
    await load(host);
    if (host === 'b') {
      await heard('early');
      assert.equal(await ask('early'), true);
    }
    assert.equal(await ask('prompt("own frame", "d")', 0), 'd');
    assert.deepEqual(await heard('own frame'), {
      ...common,
      type: 'prompt',
      message: 'own frame',
      defaultPrompt: 'd',
      userInput: 'd',
    });
    assert.equal(await ask('confirm("other site")', 1), true);
    assert.deepEqual(await heard('other site'), {
      ...common,
      type: 'confirm',
      message: 'other site',
    });
  }
  await setPolicy({ action: 'accept', promptText: '' });
  // An empty `promptText` is an answer of its own: the prompt gives '' and not null.
  assert.deepEqual(await ask('[prompt("q", "d"), alert(), confirm()]'), ['', undefined, true]);
  // Within the handler the window's current event is a `beforeunload`, so both dialogs are
  // dismissed although the policy accepts.
  const leaving = `(onbeforeunload = () => { answers = [prompt('q'), confirm()] },
    dispatchEvent(new Event('beforeunload')), onbeforeunload = null, answers)`;
  assert.deepEqual(await ask(leaving), [null, false]);
  // This removes only the first 'q'. The alert, the confirm and the two dialogs of the handler
  // remain, which are the four events counted at the end.
  await heard('q');

  assert.equal(await setPolicy({ enabled: false }), true);
  assert.equal(controller.isAgentDialogArmed(guest.id), false);
  // The source text of a built-in function contains "native code", that of a wrapper doesn't.
  const isNative = `[alert, confirm, prompt].every((dialog) => /native code/.test(dialog))`;
  assert.deepEqual(await Promise.all([ask(isNative), ask(isNative, 0)]), [true, true]);
  assert.equal(await ask('errors'), 0);
  assert.equal(events.length, 4);
  guest.close();
});

test('dialogs of added and replaced frames are reported, and all frames get their own functions back', async () => {
  const { guest, load, ask, heard, setPolicy } = openGuest(new GuestDialogController(patience));
  await load('a');
  await setPolicy({ action: 'accept' });
  // The page must still be able to report after one of its frames, and that frame's binding, is
  // gone.
  await ask(`document.querySelector('iframe').remove(), confirm('without it')`);
  await heard('without it');
  // The dialog is opened in the same script that adds the frame, before the frame has loaded
  // anything.
  await ask(`frame = document.createElement('iframe'), document.body.append(frame),
    frame.contentWindow.confirm('just made')`);
  await heard('just made');

  // A frame of a neighbouring subdomain runs in the page's process, but the page's scripts can't reach it.
  await ask(`new Promise((resolve) => {
    frame.onload = () => resolve(true);
    frame.src = 'http://www.a.test:${port}/frame';
  })`);
  // Since the first frame was removed, index 1 is now the added frame and index 0 the one of the
  // other site.
  assert.equal(await ask('confirm("neighbour")', 1), true);
  await heard('neighbour');
  await setPolicy({ enabled: false });
  assert.equal(await ask('/native code/.test(confirm)', 1), true);
  guest.close();
});

test("dialogs are dismissed during an agent's step, also after the debugger was detached", async () => {
  const controller = new GuestDialogController(patience);
  const { guest, owner, load, ask, heard, setPolicy } = openGuest(controller);
  // The controller gets a function that returns this object, so the test switches the agent's step
  // by changing the flag and syncing.
  const state = { hostSender: owner, tabKey: 'tab', visible: true, isAgentStepActive: false };
  controller.registerGuest(guest, () => state);
  state.isAgentStepActive = true;
  assert.equal(await controller.syncFallbackContext(guest), true);
  await load('a');
  const dialogs = '[alert("read"), confirm("agreed"), prompt("told", "d")]';
  assert.deepEqual(await ask(dialogs), [undefined, false, null]);
  // 'told' is the last of the three, so waiting for it clears the other two as well.
  assert.equal((await heard('told')).accepted, false);

  state.isAgentStepActive = false;
  await controller.syncFallbackContext(guest);
  // Not awaited, as the page now has its own `confirm` back and stays blocked until its message
  // box is answered.
  const open = ask('confirm("since the last step")');
  await until('its message box', () => openBoxes.length > 0);
  state.isAgentStepActive = true;
  await setPolicy({ action: 'accept' });
  // The dialog was opened before the policy was set, so it is dismissed and doesn't get the new
  // policy's "accept".
  assert.equal(await open, false, 'the page has asked the user');
  assert.equal((await heard('since the last step')).accepted, false);
  // The step is still marked as active, so the guest stays armed without a policy and dialogs go
  // on being dismissed below.
  await setPolicy({ enabled: false });
  await until('the end of its message box', () => openBoxes.length === 0);

  // The injected script and the binding end with the debugger session, so the next page is covered
  // only if both are installed again.
  guest.debugger.detach();
  await load('c');
  assert.deepEqual(await ask(dialogs), [undefined, false, null]);
  await heard('told');
  guest.close();
});

test("setting a dialog policy doesn't hang on a crashed page", async () => {
  const controller = new GuestDialogController({ pageEnableTimeoutMs: 50 });
  const { guest, load, ask, setPolicy } = openGuest(controller);
  await load('a');
  // The listener is added before the crash, so that the event can't be missed.
  const gone = once(guest, 'render-process-gone');
  guest.forcefullyCrashRenderer();
  await gone;
  // Only that it returns matters here; its result isn't checked.
  await setPolicy({});
  assert.equal(await setPolicy({ enabled: false }), true);
  await setPolicy({ action: 'accept' });
  // Loading a page starts a new renderer process, which must get the policy that was set while
  // there was none.
  await load('b');
  assert.equal(await ask('confirm("back")'), true);
  guest.close();
});

test('a page that floods dialogs gets its answers, but the Hub page hears of a few only', async () => {
  const flood = `Array.from({ length: 60 }, () => confirm('x'.repeat(20_000))).every(Boolean)`;
  // Once in the page and once in the other site's frame, whose dialogs can take a different way to
  // the controller.
  for (const frame of [undefined, 1]) {
    const controller = new GuestDialogController(patience);
    const { guest, load, ask, events, setPolicy } = openGuest(controller);
    await load('a');
    assert.equal(await setPolicy({ action: 'accept' }), true);
    const began = performance.now();
    assert.equal(await ask(flood, frame), true);
    const seconds = Math.ceil((performance.now() - began) / 1_000);
    await setPolicy({ action: 'accept' });
    // Twenty reports a second are expected to pass. A flood of 0.4 seconds counts as one second
    // and may give up to 40, since it can touch a further interval.
    assert.ok(
      events.length >= 20 && events.length <= 20 * (seconds + 1),
      `${events.length} dialogs`,
    );
    // The page's texts are twice as long as what a report may carry.
    for (const { message } of events) assert.equal(message.length, 10_000);
    guest.close();
  }
});

test("frames that navigate all the time don't delay a new dialog policy", async (t) => {
  const { guest, load, ask, setPolicy } = openGuest(new GuestDialogController(patience));
  await load('a');
  await setPolicy({ action: 'accept' });
  const { debugger: connection } = guest;
  // Without a replacement function the mock only counts: the commands still reach the debugger.
  const { mock } = t.mock.method(connection, 'sendCommand');
  // A `parentId` marks the frame as a child. The events are made up, so no frame really navigates.
  const frame = { parentId: 'any', securityOrigin: 'http://other.test' };
  for (let count = 0; count < 100; count++) {
    connection.emit('message', {}, 'Page.frameNavigated', { frame });
  }
  await setPolicy({ action: 'dismiss' });
  // With one sync per event there would be at least a hundred commands. Calls that come while a
  // sync waits share it.
  assert.ok(mock.callCount() < 10, `${mock.callCount()} commands`);
  assert.equal(await ask('confirm()'), false);
  guest.close();
});

test("a page that hangs doesn't delay a new dialog policy", async () => {
  const controller = new GuestDialogController({ pageEnableTimeoutMs: 1_000 });
  const { guest, load, ask, setPolicy } = openGuest(controller);
  await load('a');
  await setPolicy({ action: 'accept' });
  // A synchronous request stops the page's scripts until the server answers, so this is awaited
  // only after `request.end()`.
  const stands = ask(
    `request = new XMLHttpRequest(), request.open('GET', '/held', false), request.send()`,
  );
  const request = await until('the request that the page waits for', () => held.pop());
  // False says that the page didn't confirm the policy within the timeout of one second. The call
  // returns all the same.
  assert.equal(await setPolicy({ action: 'dismiss' }), false);
  assert.equal(await setPolicy({ enabled: false }), false);
  request.end();
  await stands;
  // The policy is set repeatedly until the page, free again, takes it and the call gives true.
  await until('the page to follow', () => setPolicy({ enabled: false }));
  assert.equal(await ask('/native code/.test(confirm)'), true);
  guest.close();
});

test("a dialog waits for the Hub page's answer, but `beforeunload` does not", async (t) => {
  const manualTimeoutMs = 60_000;
  const controller = new GuestDialogController({ ...patience, manualTimeoutMs });
  const { guest, load, ask, heard, setPolicy } = openGuest(controller);
  await load('a');
  await setPolicy({ action: 'manual' });
  // Without an id the answer goes to the dialog that is open.
  const decide = (accept: boolean, dialogId?: string) =>
    controller.handleDialog(guest, { accept, dialogId, promptText: undefined });

  // Asked in the other site's frame, because the script within the page can't wait: under a manual
  // policy it dismisses at once.
  const confirmed = ask('confirm("sure?")', 1);
  assert.deepEqual(await heard('sure?'), {
    type: 'confirm',
    message: 'sure?',
    defaultPrompt: '',
    handled: false,
  });
  // An id that doesn't match leaves the dialog open, so the next call can still answer it.
  assert.equal(await decide(true, 'dlg_0'), false);
  assert.equal(await decide(true), true);
  assert.equal(await confirmed, true);
  // The clock is faked before the dialog opens, so that its timeout is set on the fake clock and a
  // minute passes in one tick.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const ignored = ask('confirm("never answered")', 1);
  await heard('never answered');
  t.mock.timers.tick(manualTimeoutMs);
  assert.equal(await ignored, false);
  t.mock.timers.reset();
  // After the timeout no dialog is left to answer.
  assert.equal(await decide(true), false);
  await until('the end of the message boxes', () => openBoxes.length === 0);

  // In the application `askBeforeUnload` does this.
  guest.on('will-prevent-unload', (event) => event.preventDefault());
  // `ask` runs code as a user gesture. Chromium ignores a `beforeunload` handler's wish to stay on
  // a page that the user hasn't interacted with.
  await ask('void (onbeforeunload = (event) => event.preventDefault())');
  // Nobody calls `decide` here, so the load finishes only because the controller answers by
  // itself.
  await load('c');
  assert.equal((await heard('')).type, 'beforeunload');
  assert.equal(guest.getURL(), `http://c.test:${port}/`);
  guest.close();
});
