/*
 * Checks the closing of native popups at two levels. The first test runs the page script in a real
 * page and looks at where the focus ends up. The others use a fake page whose address, load and
 * end the test controls, and compare the scripts it records with the expected ones. They cover the
 * shared wait of `isolatedWorlds.ts` as well as the merging of requests in `nativePopups.ts`.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { after, before, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type WebContents, WebContentsView } from 'electron';
import { WebContents as ShellContents } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { pageCall } from '../../util/pageCall.ts';
import { executeScriptInIsolatedWorldWhenReady, executeScriptWhenReady } from './isolatedWorlds.ts';
import { dismissNativeGuestPopups } from './nativePopups.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

/**
 * The id lets `focusOn` find the control. The type DATE is in capitals because the page script
 * relies on the `type` property, which the engine gives in lower case.
 */
const POPUP_CONTROLS = [
  '<select id=x><option>1</select>',
  '<input id=x list=l><datalist id=l><option>1</datalist>',
  '<input id=x type=DATE>',
  '<input id=x type=color>',
  '<input id=x type=file>',
];
/**
 * These take the focus but open no native popup: a select with `multiple` or a size above 1 is a
 * list within the page. The sandboxed frame hides its document, so the frame element itself must
 * lose the focus.
 */
const OTHERS = [
  '<input id=x>',
  '<textarea id=x></textarea>',
  '<select id=x multiple></select>',
  '<select id=x size=4></select>',
  '<p id=x contenteditable>',
  '<iframe id=x sandbox srcdoc="<input autofocus>"></iframe>',
];

test('the focus is taken from controls with native popups, or from any control', async () => {
  const page = new WebContentsView().webContents;
  // With focus emulation, controls can have the focus though the page has none.
  await ShellContents.pageOf(page as unknown as ShellContents).send(
    'Emulation.setFocusEmulationEnabled',
    { enabled: true },
  );
  // Each call loads a new page, so no focus is left over from the control before.
  const focusOn = async (html: string) => {
    await page.loadURL('data:text/html,<body tabindex=0>');
    await page.executeJavaScript(
      `document.body.innerHTML = ${JSON.stringify(html)}; void document.querySelector('#x')?.focus()`,
    );
  };
  const dismiss = (onlyPopupControls: boolean) =>
    page.executeJavaScript(pageCall('nativePopupDismissal', onlyPopupControls));
  for (const html of [...POPUP_CONTROLS, ...OTHERS]) {
    await focusOn(html);
    const opens = POPUP_CONTROLS.includes(html);
    // The two calls build on each other. A popup control gives true and loses the focus, so the
    // second call finds none and gives false. Any other control gives false, keeps the focus and
    // loses it to the second call.
    assert.equal(await dismiss(true), opens, html);
    assert.equal(await dismiss(false), !opens, html);
    assert.equal(await page.executeJavaScript('document.activeElement === document.body'), true);
  }

  await focusOn('');
  assert.equal(await dismiss(false), false, 'nothing has the focus');
  // The search has to go from the frame to the host in its document, and from there to the select
  // in the shadow root. The shadow root is kept in `inner` so that its focus can be read
  // afterwards.
  await page.executeJavaScript(`
    const frame = document.body.appendChild(document.createElement('iframe'));
    const host = frame.contentDocument.body.appendChild(document.createElement('div'));
    const shadow = host.attachShadow({ mode: 'open' });
    shadow.innerHTML = '<select></select>';
    shadow.firstChild.focus();
    window.inner = shadow;
    void 0`);
  assert.equal(await dismiss(true), true, 'in a shadow root in a frame');
  assert.equal(await page.executeJavaScript('inner.activeElement'), null);
  page.close();
});

/** A page that loads when the test says so, and a record of the scripts that ran in it. */
function fakePage() {
  const ran: unknown[] = [];
  const state = { url: 'https://a.test/', loading: true, destroyed: false };
  // Has no `isWaitingForResponse`, which is asked only for slow documents and when the ten seconds
  // of a wait run out. Tests must finish their loads before that.
  const page = Object.assign(new EventEmitter(), {
    debugger: new EventEmitter(),
    isCrashed: () => false,
    getURL: () => state.url,
    isLoadingMainFrame: () => state.loading,
    isDestroyed: () => state.destroyed,
    executeJavaScript: async (code: string) => ran.push(code),
    // Shortens a call such as `page.run(false)` in world 9997 to "false in 9997". Other code is
    // recorded whole.
    executeJavaScriptInIsolatedWorld: async (world: number, [{ code }]: [{ code: string }]) =>
      ran.push(`${/page\.run\((\w+)\)/.exec(code)?.[1] ?? code} in ${world}`),
  });
  const finish = async () => {
    state.loading = false;
    page.emit('did-stop-loading');
    // Gives the scripts that waited a turn to run before the test looks at the record.
    await nextTurn();
  };
  const listeners = () =>
    ['did-stop-loading', 'destroyed'].map((event) => page.listenerCount(event));
  return { page: page as unknown as WebContents, state, ran, finish, listeners };
}

test('all scripts that wait for a load share one wait', async () => {
  const { page, state, ran, finish, listeners } = fakePage();
  state.url = '';
  const runs = Array.from({ length: 10 }, (_, n) => executeScriptWhenReady(page, `${n}`));
  assert.deepEqual(listeners(), [1, 1]);
  // A first load that has failed leaves the page without a document.
  await finish();
  // The first wait has ended, but without an address no script may run, so all ten now share a
  // second one.
  assert.deepEqual([ran.length, ...listeners()], [0, 1, 1]);
  state.url = 'https://a.test/';
  await finish();
  await Promise.all(runs);
  // One listener for "destroyed" serves all waits for a script's answer.
  assert.deepEqual([ran.length, ...listeners()], [10, 0, 1]);
});

test('scripts that wait for a page are rejected when it closes', async () => {
  const { page, state, listeners } = fakePage();
  const runs = [
    executeScriptWhenReady(page, '1'),
    executeScriptInIsolatedWorldWhenReady(page, 5, [{ code: '1' }]),
  ].map((run) => run.catch((error: Error) => error.message));
  // Set before the event, as the waiting scripts look at this state when they wake up and would
  // otherwise wait again.
  state.destroyed = true;
  page.emit('destroyed' as never);
  assert.deepEqual(await Promise.all(runs), [
    'WebContents was destroyed before main-world script could execute',
    'WebContents was destroyed before isolated-world script could execute',
  ]);
  assert.deepEqual(listeners(), [0, 0]);
});

test('requests to close popups that come during a load are merged into one', async () => {
  const popupOnly = (answer: boolean) => ({
    onlyPopupControls: true,
    shouldStillDismiss: () => answer,
  });
  const always = (answer: boolean) => ({ shouldStillDismiss: () => answer });
  // An unconditional request wins over one for popup controls, unless all its guards say no. Among
  // requests of one kind a single yes is enough, and so is a request without a guard. The world of
  // the latest request counts.
  const cases: [requests: Parameters<typeof dismissNativeGuestPopups>[1][], ran: string[]][] = [
    [[popupOnly(true), {}], ['false in 9997']],
    [[always(false), always(true)], ['false in 9997']],
    [[always(false), {}], ['false in 9997']],
    [[always(false), popupOnly(true)], ['true in 9997']],
    [[always(false), popupOnly(false)], []],
    [[{}, { worldId: 7 }], ['false in 7']],
  ];
  for (const [requests, expected] of cases) {
    const { page, ran, finish, listeners } = fakePage();
    for (const request of requests) dismissNativeGuestPopups(page, request);
    // Only the first request starts a wait; later ones join its batch.
    assert.deepEqual(listeners(), [1, 1]);
    await finish();
    assert.deepEqual(ran, expected);
  }
});

test('a request to close popups right after the load replaces the waiting ones', async () => {
  // A late request for popup controls runs at once and replaces only the waiting one of its kind,
  // so the unconditional one still follows. A late unconditional request replaces the whole batch.
  const overtaken: [late: object, ran: string[]][] = [
    [{ onlyPopupControls: true }, ['true in 9997', 'false in 9997']],
    [{}, ['false in 9997']],
  ];
  for (const [late, expected] of overtaken) {
    const { page, state, ran, finish } = fakePage();
    dismissNativeGuestPopups(page);
    dismissNativeGuestPopups(page, { onlyPopupControls: true });
    // No event is sent yet: the page is ready, but the batch hasn't woken up.
    state.loading = false;
    dismissNativeGuestPopups(page, late);
    await finish();
    assert.deepEqual(ran, expected);
  }
  const { page, state, ran, finish } = fakePage();
  // The request is dropped at once, so nothing is left to run when the address comes.
  state.url = '';
  dismissNativeGuestPopups(page);
  state.url = 'https://a.test/';
  await finish();
  assert.deepEqual(ran, [], 'a page without a document has nothing open');
});
