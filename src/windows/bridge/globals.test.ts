/*
 * Checks the objects that `createGlobals` builds for a page, without Electron. Most tests open a
 * page on an event emitter that plays the renderer's IPC: calls of the page end up in `sent` and
 * get their reply from a table, while `push` plays an event of the main process. Tests then
 * compare what was sent with what the page's callbacks and promises got. Where replies arrive
 * asynchronously, a test has to await `settled` before it looks at the outcome.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { createGlobals } from './globals.ts';
import type { PageMessages } from './messages.ts';

type Member = (...args: unknown[]) => unknown;
type Reply = (...args: unknown[]) => unknown;

/** A page's bridge to a main process that gives these replies. `sent` records all messages. */
function openPage(replies: Record<string, Reply> = {}, ...pageArguments: string[]) {
  const pushes = new EventEmitter();
  const sent: unknown[][] = [];
  // The emitter itself supplies the methods for adding and removing listeners, and `send` and
  // `invoke` are put on top of it.
  const ipcRenderer = Object.assign(pushes, {
    send: (...message: unknown[]) => sent.push(message),
    invoke: async (...message: unknown[]) => {
      // Recorded before the reply is looked up, so a call that has no handler still shows up in
      // `sent`.
      sent.push(message);
      const [channel, ...args] = message;
      const reply = replies[String(channel)];
      // The function is async, so this reaches the caller as a rejected promise and not as an
      // exception.
      if (!reply) throw new Error(`No handler registered for '${channel}'`);
      return reply(...args);
    },
  }) as unknown as PageMessages;
  const globals = Object.fromEntries(
    createGlobals(
      {
        ipcRenderer,
        webFrame: { getZoomFactor: () => 1.5 },
        webUtils: { getPathForFile: () => '/file' },
      },
      pageArguments,
    ),
  );
  return {
    sent,
    // The empty object takes the place of the IPC event, which a listener gets ahead of the
    // payload.
    push: (channel: string, ...payload: unknown[]) => pushes.emit(channel, {}, ...payload),
    listeners: (channel: string) => pushes.listenerCount(channel),
    /** Calls a member named by its path, such as `electronNative.wcvBrowser.show`. */
    call(path: string, ...args: unknown[]) {
      let value: unknown = globals;
      for (const name of path.split('.')) value = (value as Record<string, unknown>)[name];
      // The member is called without its object as `this`, as happens when a page takes the
      // function out of the object first.
      return (value as Member)(...args);
    },
  };
}

/**
 * An immediate runs only after the pending promise callbacks, so replies that are ready have been
 * passed on by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

test("a message has the page's arguments, up to the number that the function takes", async () => {
  const page = openPage({ 'wcv:show': () => 'shown', 'window:minimize': () => {} });
  const slot = { x: 0, y: 0, width: 10, height: 10 };
  assert.equal(await page.call('electronNative.wcvBrowser.show', 'tab', slot), 'shown');
  // `show` takes up to three arguments, but a trailing undefined must not lengthen the message.
  await page.call('electronNative.wcvBrowser.show', 'tab', slot, undefined);
  await page.call('electronNative.wcvBrowser.setBounds', 'tab', slot, { isTransitioning: true });
  // `minimize` takes no arguments, so an event object handed over by a click handler must be
  // dropped.
  await page.call('electronNative.minimize', { type: 'click' });
  assert.deepEqual(page.sent, [
    ['wcv:show', 'tab', slot],
    ['wcv:show', 'tab', slot],
    ['wcv:set-bounds-sync', 'tab', slot, { isTransitioning: true }],
    ['window:minimize'],
  ]);
});

test('zoom functions give the page neither a reply nor an error', async () => {
  // No replies are given, so each zoom call is rejected inside the bridge, and that rejection must
  // not surface.
  const page = openPage();
  for (const member of ['zoomIn', 'zoomOut', 'resetZoom']) {
    assert.equal(page.call(`electronNative.${member}`), undefined);
  }
  await settled();
  assert.equal(page.sent.length, 3);
});

test('the main process hears of the first listener and of the end of the last one', () => {
  const page = openPage();
  const first = page.call('electronNative.onWebviewPromptRequest', () => {}) as () => void;
  const second = page.call('electronNative.onWebviewPromptRequest', () => {}) as () => void;
  first();
  // Ending the same subscription twice must count once. Otherwise the count would fall from 2 to 0
  // and the main process would hear `false` while the second listener is still there.
  first();
  assert.deepEqual(page.sent, [['webview:prompt-subscriber-state', true]]);
  second();
  second();
  assert.deepEqual(page.sent.slice(1), [['webview:prompt-subscriber-state', false]]);
  assert.equal(page.listeners('webview:prompt-request'), 0);
});

test('if a listener throws, the others still get the event', (t) => {
  const reported: unknown[] = [];
  Object.assign(globalThis, { reportError: (error: unknown) => reported.push(error) });
  t.after(() => Reflect.deleteProperty(globalThis, 'reportError'));
  const page = openPage();
  const fault = new Error('a fault of the page');
  const heard: unknown[] = [];
  // The faulty listener is added first, as an emitter calls its listeners in order and an uncaught
  // error would keep the event from the second one.
  page.call('nativeStorage.onChanged', () => {
    throw fault;
  });
  page.call('nativeStorage.onChanged', (changes: unknown) => heard.push(changes));
  page.push('storage:changed', { a: '1' });
  assert.deepEqual([heard, reported], [[{ a: '1' }], [fault]]);
});

test('the page never gets an older security state after a newer one', async () => {
  // Left pending until the test resolves it, so that pushed states can overtake the fetched one.
  const fetched = Promise.withResolvers<unknown>();
  const page = openPage({ 'webview:get-security-state': () => fetched.promise });
  const seen: unknown[] = [];
  const state = (seq: number, webContentsId = 7) => ({ webContentsId, seq });
  const unsubscribe = page.call(
    'electronNative.subscribeWebviewSecurityState',
    7,
    (value: unknown) => seen.push(value),
  ) as () => void;
  page.push('webview:security-state-changed', state(3));
  // This state belongs to contents 8. If its number 9 counted for contents 7, state 4 would later
  // be dropped as too old.
  page.push('webview:security-state-changed', state(9, 8));
  page.push('webview:security-state-changed', null);
  // Number 2 is older than the delivered 3 and is dropped, as is the repeated 3 below. Number 4
  // gets through, and 5 comes after the end of the subscription.
  fetched.resolve(state(2));
  await settled();
  page.push('webview:security-state-changed', state(3));
  page.push('webview:security-state-changed', state(4));
  unsubscribe();
  page.push('webview:security-state-changed', state(5));
  assert.deepEqual(seen, [state(3), state(4)]);
});

test('after unsubscribing, the page gets no late security state', async () => {
  const page = openPage({ 'webview:get-security-state': () => ({ webContentsId: 7, seq: 1 }) });
  const unsubscribe = page.call('electronNative.subscribeWebviewSecurityState', 7, () =>
    assert.fail('delivered'),
  ) as () => void;
  unsubscribe();
  await settled();
});

test('each connect to a host reports its own progress, and never rejects', async () => {
  // Without a handler the invoke rejects, which `connect` must turn into a result with `ok:
  // false`.
  const refused = openPage();
  assert.deepEqual(await refused.call('sshRemote.connect', 'host'), {
    ok: false,
    code: 'UNKNOWN',
    message: "Couldn't connect to the SSH host. See the app log.",
  });

  const progress: unknown[] = [];
  const tell = (requestId: unknown, message: unknown) =>
    page.push('ssh:progress', { requestId, message });
  const page = openPage({
    'ssh:connect': (_host, options) => {
      const { requestId } = options as { requestId: number };
      // Progress of all calls shares one channel, and the request id tells them apart. Of these
      // three messages only the first counts: the second is no string, the third has another
      // call's id.
      tell(requestId, 'Connecting');
      tell(requestId, 5);
      tell(requestId + 1, 'Of another call');
      return { ok: true };
    },
  });
  const onProgress = (message: unknown) => {
    progress.push(message);
    // An error in the page's callback must not make the connection itself fail.
    throw new Error('The page failed');
  };
  const options = { intent: 'newProject', onProgress, other: 1 };
  assert.deepEqual(await page.call('sshRemote.connect', 'host', options), { ok: true });
  const [, host, sent] = page.sent[0] as [string, string, { requestId: number }];
  // The call has ended, so progress with its id must no longer reach the callback.
  tell(sent.requestId, 'Late');
  assert.deepEqual(progress, ['Connecting']);
  assert.equal(host, 'host');
  // `other` and the callback stay out of the message; IPC couldn't clone a function anyway.
  assert.deepEqual(Object.keys(sent), ['requestId', 'intent', 'configFile']);
});

test('every listener gets an intent once, also one that came before it', async () => {
  let intent: string | undefined = 'newProject';
  // Hands out the intent once and then undefined, so whoever asks first uses it up.
  const take = () => {
    const taken = intent;
    intent = undefined;
    return taken;
  };
  const page = openPage({ 'ssh:take-intent': take }, '--vmr-backend=ssh');
  page.push('ssh:intent');
  // With no listener yet, the bridge must not take the intent, or it would be lost before anyone
  // could hear of it.
  assert.deepEqual(page.sent, []);

  const seen: string[] = [];
  page.call('sshRemote.onIntent', () => {
    seen.push('first');
    throw new Error('The page failed');
  });
  await settled();
  const unsubscribe = page.call('sshRemote.onIntent', () => seen.push('second')) as () => void;
  await settled();
  // The first listener has used up the intent, so the second one finds none.
  assert.deepEqual(seen, ['first']);

  intent = 'newProject';
  page.push('ssh:intent');
  await settled();
  // One taken intent reaches both listeners, although the first one throws.
  assert.deepEqual(seen, ['first', 'first', 'second']);

  unsubscribe();
  // The first listener is still subscribed, so an unchanged count shows that an unknown intent is
  // held back.
  intent = 'somethingElse';
  page.push('ssh:intent');
  await settled();
  assert.equal(seen.length, 3);
  // Even for something that is no function, the page gets a function to call.
  (page.call('sshRemote.onIntent', 'no function') as () => void)();
});

test("an SSH host's page can't show local files or ask for the microphone", async () => {
  const page = openPage({ 'mic:get-access-status': () => 'granted' }, '--vmr-backend=ssh');
  assert.equal(await page.call('electronNative.revealInFilePicker', 'file:///etc'), undefined);
  assert.equal(await page.call('desktopMic.requestAccess'), 'granted');
  assert.equal(await page.call('sshRemote.openLocalWindow'), undefined);
  // Showing the file sent nothing, and the microphone request only asked for the state. Opening a
  // window was sent, and its missing handler gave the page no error.
  assert.deepEqual(page.sent, [['mic:get-access-status'], ['ssh:open-local-window']]);
});

test("the first backend argument decides whether a page is an SSH host's", () => {
  const kinds: [string[], string][] = [
    [[], 'local'],
    [['--vmr-backend='], 'local'],
    [['--vmr-backend=local', '--vmr-backend=ssh'], 'local'],
    [['--vmr-backend=ssh', '--vmr-backend=local'], 'ssh'],
  ];
  for (const [pageArguments, kind] of kinds) {
    // A bare emitter has neither `send` nor `invoke`, so building the objects may not call the
    // main process.
    const ipcRenderer = new EventEmitter() as unknown as PageMessages;
    const webFrame = { getZoomFactor: () => 1 };
    const webUtils = { getPathForFile: () => '' };
    const globals = createGlobals({ ipcRenderer, webFrame, webUtils }, pageArguments);
    assert.equal(Object.fromEntries(globals).sshRemote?.kind, kind);
  }
});

test('malformed replies about computer use are replaced by safe values', async () => {
  const ids = Array.from({ length: 40 }, (_, index) => `agent-${index}`);
  const page = openPage({
    'computer-preview:get-active-agents': () => [5, ...ids],
    'computer-permissions:get': () => ({ accessibility: true, screenRecording: 'true' }),
    'computer-permissions:open-settings': () => ({ registered: 'odd', appName: 'x'.repeat(300) }),
    'computer-preview:open': () => ({ ok: false, error: { code: 'SPAWN_FAILED', message: 'No' } }),
    'computer-preview:stop-all': () => 'something',
  });
  const call = (member: string, ...args: unknown[]) =>
    page.call(`vmrComputerPreview.${member}`, ...args) as Promise<unknown>;

  // The number 5 is dropped before the list is cut to 32, which leaves `agent-0` to `agent-31`.
  assert.deepEqual(await call('getActiveAgents'), ids.slice(0, 32));
  // Only the boolean true counts, so the text 'true' and the absent field both become false.
  assert.deepEqual(await call('getPermissions'), {
    accessibility: true,
    screenRecording: false,
    screenRecordingNeedsRelaunch: false,
  });
  assert.deepEqual(await call('openPermissionSettings', 'accessibility'), {
    registered: 'failed',
    promptedThisSession: false,
    guide: 'unavailable',
    appName: 'x'.repeat(256),
  });
  assert.equal(await call('stopAll'), undefined);
  // The reply itself arrives normally; its `ok: false` becomes a rejection that joins code and
  // message.
  await assert.rejects(call('open'), { message: 'SPAWN_FAILED: No' });

  const before = page.sent.length;
  await assert.rejects(call('openPermissionSettings', 'camera'), {
    message: 'openPermissionSettings: unknown pane',
  });
  // An unknown pane is refused before any message goes out.
  assert.equal(page.sent.length, before);

  const pushed: unknown[] = [];
  call('onActive', (value: unknown) => pushed.push(value));
  call('onActiveAgents', (value: unknown) => pushed.push(value));
  page.push('computer-preview:active', 1);
  page.push('computer-preview:active-agents', 'agent');
  // 1 isn't the boolean true, and a lone text isn't a list of ids.
  assert.deepEqual(pushed, [false, []]);
});
