/*
 * Runs a Hub against a small local web server and checks how questions asked by web pages are
 * answered: `prompt` and `confirm` dialogs, `beforeunload`, HID device choosers and passkey
 * requests. Listeners installed in the Hub page push what they receive onto its global array
 * `heard`. A test raises a question with `hub.evaluate` in a tab, reads the resulting messages
 * through the helper `heard`, and mostly answers through `page.native` or a message box. The tests
 * share the Hub and the tab `tab`, so their order matters: the first expects the address `/`,
 * which the second leaves.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, beforeEach, test } from 'node:test';
import type { DeviceChooserEvent } from '../src/guest/devices/deviceRequest.ts';
import type { GuestDialogEvent } from '../src/guest/dialogs/guestDialogs.ts';
import type { GuestPromptRequest } from '../src/guest/prompts/guestPromptController.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

/**
 * Every path gives the same page, so tests can tell navigations apart by made-up paths such as
 * `/next` or `/armed`.
 */
const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end('<title>A page</title>');
});
let hub: Hub;
let page: BrowserPage;
let tab: number;
/**
 * This tab is acquired but never shown, which makes it the counterpart to `tab` in the tests of
 * prompts.
 */
let hidden: number;
let origin: string;
let elsewhere: string;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const { port } = site.address() as AddressInfo;
  [origin, elsewhere] = ['a', 'b'].map((name) => `http://${name}.test:${port}`) as [string, string];
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
  // The code is one expression, so its steps are joined by commas. `void` drops the value, as
  // nothing here needs a result from the page.
  await hub.evaluate(
    page.id,
    `void (window.heard = [],
      electronNative.onWebviewPromptRequest((request) => heard.push(request)),
      electronNative.onWebviewDialogOpening((dialog) => heard.push(dialog)))`,
  );
  tab = (await page.acquire('tab', `${origin}/`)).webContentsId;
  hidden = (await page.acquire('hidden', `${elsewhere}/`)).webContentsId;
  await page.call('show', 'tab', { x: 0, y: 0, width: 400, height: 300 });
});
after(async () => {
  await hub.quit();
  // Connections that are kept alive would otherwise hold the server open, and with it the test's
  // process.
  site.close().closeAllConnections();
});
// Counts passed to `heard` are totals since this reset, not since the last call, so later steps of
// a test ask for ever higher numbers.
beforeEach(() => hub.evaluate(page.id, 'void heard.splice(0)'));

/** Waits until the Hub page has received that many messages, and gives them all. */
const heard = <Message>(count: number) =>
  hub.until(`${count} messages`, async () => {
    const messages = await hub.evaluate<Message[]>(page.id, 'heard');
    // `undefined` makes `until` ask again. The list may be longer than `count`, so callers pick
    // messages by their position.
    return messages.length >= count ? messages : undefined;
  });

test("the user answers a page's prompt on a card, and only that page is blocked", async () => {
  // Not awaited yet: `prompt` blocks the page's script, so this settles only after the card is
  // answered below. The default value of 3,000 characters arrives on the card cut to 2,000.
  const answer = hub.evaluate(tab, `prompt('q', 'd'.repeat(3_000))`);
  const [card] = await heard<GuestPromptRequest>(1);
  // The id can't be foretold, so it is compared with itself. The strict comparison still fails on
  // a missing card or an additional field such as `dismissed`.
  assert.deepEqual(card, {
    promptId: card?.promptId,
    webContentsId: tab,
    tabKey: 'tab',
    origin,
    url: `${origin}/`,
    message: 'q',
    defaultValue: 'd'.repeat(2_000),
  });
  // Runs while the prompt is still open, and would hang if the prompt blocked the other tab too.
  assert.equal(await hub.evaluate(hidden, '1 + 1'), 2);
  // An id that belongs to no card is refused with `false` and leaves the real prompt waiting, as
  // the next answer shows.
  assert.equal(await page.native('respondWebviewPrompt', 'hprompt_0', 'abc'), false);
  assert.equal(await page.native('respondWebviewPrompt', card?.promptId, 'abc'), true);
  assert.equal(await answer, 'abc');
});

test('a prompt card is withdrawn when its page navigates', async () => {
  // `document.open` removes all listeners from the window.
  const answer = hub.evaluate(tab, 'document.open(), prompt("q")').catch(() => {});
  const [card] = await heard<GuestPromptRequest>(1);
  await page.call('navigate', 'tab', `${origin}/next`);
  // The withdrawal is a second message that repeats the whole card, with `dismissed` added.
  assert.deepEqual((await heard(2))[1], { ...card, dismissed: true });
  await answer;
});

test('pages that are hidden, left or driven by an agent get no prompt card', async () => {
  assert.equal(await hub.evaluate(hidden, 'prompt("hidden")'), null);
  // Dispatches the event by hand, so the page isn't really left and can still hand over what
  // `prompt` returned inside the handler.
  const leaving = `new Promise((resolve) => {
    addEventListener('beforeunload', () => resolve(prompt('leaving')), { once: true });
    dispatchEvent(new Event('beforeunload'));
  })`;
  assert.equal(await hub.evaluate(tab, leaving), null);
  await page.call('setAgentControlling', 'tab', true);
  // The result is null and not the default `d`: without a dialog policy, a driven page's prompt
  // counts as cancelled.
  assert.equal(await hub.evaluate(tab, 'prompt("driven", "d")'), null);
  await page.call('setAgentControlling', 'tab', false);
  // Reads the list directly, since `heard` could only wait for messages, not show that cards are
  // absent. Messages of other kinds may be there, as long as none has a `promptId`.
  const messages = await hub.evaluate<Partial<GuestPromptRequest>[]>(page.id, 'heard');
  assert.ok(messages.every(({ promptId }) => promptId === undefined));
});

test('a page with a `beforeunload` handler is left once the user agrees', async () => {
  const [window] = await hub.ask('windows');
  // Earlier events are forgotten first, so that the waits after each call are met by this
  // navigation and not by an older one.
  const goOn = async () => {
    await page.forgetEvents();
    await page.call('navigate', 'tab', `${elsewhere}/left`);
  };
  // Chromium ignores `beforeunload` in pages that the user hasn't clicked.
  await page.painted(tab);
  // The point (50, 50) lies inside the tab, which is shown at (0, 0) with a size of 400 by 300.
  await hub.ask('click', window?.id ?? 0, 50, 50);
  await hub.until('the click', () => hub.evaluate(tab, 'navigator.userActivation.hasBeenActive'));
  await hub.evaluate(tab, 'void (onbeforeunload = (event) => event.preventDefault())');
  // No answer has been arranged for this first attempt, so loading stops and the page stays at its
  // origin.
  await goOn();
  await page.event('did-stop-loading');
  assert.equal(await hub.evaluate(tab, 'location.origin'), origin);
  // The answer is arranged before the navigation that brings up the box.
  await hub.ask('answerComingBox', 'Leave');
  await goOn();
  await page.event('did-navigate', ({ url }) => url === `${elsewhere}/left`);
  // Brings the tab back to its first origin, in a new document without the handler, for the tests
  // that follow.
  await page.call('navigate', 'tab', `${origin}/`);
  await page.event('did-navigate');
});

test("a dialog policy answers the page's dialogs, and restores its prompt afterwards", async () => {
  // A busy page may need longer than one call waits.
  const follow = (policy: object) =>
    hub.until('the policy', () => page.native('setWebviewDialogPolicy', tab, policy));
  await follow({ enabled: true, action: 'accept' });
  // Both dialogs run in one evaluation that can be awaited directly, because the policy answers
  // them without a person. Accepting gives a prompt its default value `d` and a confirmation
  // `true`.
  const answers = await hub.evaluate(tab, '[prompt("driven", "d"), confirm("driven")]');
  assert.deepEqual(answers, ['d', true]);
  const dialogs = await heard<GuestDialogEvent>(2);
  assert.deepEqual(
    dialogs.map(({ tabKey, type, handled, userInput }) => [tabKey, type, handled, userInput]),
    [
      ['tab', 'prompt', true, 'd'],
      ['tab', 'confirm', true, undefined],
    ],
  );
  await follow({ enabled: false });
  const answer = hub.evaluate(tab, 'prompt("by a person")');
  // The two dialog events from above are still in the list, so the card is the third message, at
  // index 2.
  const [card] = (await heard<GuestPromptRequest>(3)).slice(2);
  // Null stands for cancelling, and the page's `prompt` returns it unchanged.
  await page.native('respondWebviewPrompt', card?.promptId, null);
  assert.equal(await answer, null);

  // A page that loads meanwhile gets its own `prompt` back after the policy, too.
  await follow({ enabled: true });
  await page.call('navigate', 'tab', `${origin}/armed`);
  await hub.until('the page', () => hub.evaluate(tab, 'location.pathname === "/armed"'));
  // This policy names no `action`, and the prompt then returns null instead of a default value.
  assert.equal(await hub.evaluate(tab, 'prompt("driven")'), null);
  // Waits for the event of the dialog just answered. Were it to arrive later, the card below might
  // not be at index 4.
  await heard(4);
  await follow({ enabled: false });
  const other = hub.evaluate(tab, 'prompt("by a person again")');
  const [otherCard] = (await heard<GuestPromptRequest>(5)).slice(4);
  await page.native('respondWebviewPrompt', otherCard?.promptId, 'abc');
  assert.equal(await other, 'abc');
});

test('the user chooses a device for a page, in the Hub page or in a message box', async () => {
  // The name and ids reappear in labels, with the ids as four hexadecimal digits: ` Pad ` with
  // 0x2a and 0xbeef becomes `Pad (002a:beef)`, and an empty name becomes `Unknown device
  // (002a:beef)`.
  const device = (deviceId: string, name: string) =>
    ({ deviceId, name, vendorId: 0x2a, productId: 0xbeef }) as Electron.HIDDevice;
  await hub.ask('plugIn', 'hid', device('one', ' Pad '));
  // Only secure pages may ask for devices.
  const local = origin.replace('a.test', 'localhost');
  // Plain HTTP is enough here, since browsers treat `localhost` as secure.
  const { webContentsId } = await page.acquire('devices', `${local}/`);
  await page.call('show', 'devices', { x: 0, y: 0, width: 400, height: 300 });
  // Gives the ids of the devices that the page was granted, which is an empty list when the
  // request is refused.
  const ask = () =>
    hub.evaluate<string[]>(
      webContentsId,
      'navigator.hid.requestDevice({ filters: [] }).then((all) => all.map((one) => one.deviceId))',
    );
  // `??=` calls `respondWebviewDeviceChooser` for the first event only. Once `claim` is set, later
  // choosers stay unclaimed, which the second half of the test relies on.
  await hub.evaluate(
    page.id,
    // The Hub page claims the first chooser at once, since an unclaimed one moves to a message box.
    `void electronNative.onWebviewDeviceChooserEvent((event) => {
      heard.push(event);
      window.claim ??= electronNative.respondWebviewDeviceChooser(event.requestId, { action: 'claim' });
    })`,
  );
  let inPane = ask();
  await heard(1);
  while (!(await hub.evaluate(page.id, 'claim'))) {
    // The Hub page was too busy to claim it in time, so a box asks.
    await hub.ask('answerBox', 'Cancel');
    await inPane;
    // Both must be reset before asking again: `claim` so that the next chooser is claimed, and
    // `heard` so that its opening is again the first message.
    await hub.evaluate(page.id, 'void (heard.splice(0), (window.claim = undefined))');
    inPane = ask();
    await heard(1);
  }
  const [opened] = await heard<DeviceChooserEvent>(1);
  const requestId = opened?.requestId;
  const devices = [{ id: 'one', label: 'Pad (002a:beef)' }];
  assert.deepEqual(opened, {
    type: 'open',
    requestId,
    webContentsId,
    tabKey: 'devices',
    kind: 'hid',
    origin: local,
    devices,
  });
  const respond = (choice: object) => page.native('respondWebviewDeviceChooser', requestId, choice);
  // An action that isn't known is refused and leaves the chooser open, so the selection after it
  // still succeeds.
  assert.equal(await respond({ action: 'unclaimed' }), false);
  assert.equal(await respond({ action: 'select', deviceId: 'one' }), true);
  assert.deepEqual(await inPane, ['one']);

  // The Hub page doesn't claim this chooser.
  const inBox = ask();
  // Finds a box by its exact buttons in order, with `Cancel` last. `boxWith('Pad (002a:beef)')`
  // matches only a box whose buttons join to `Pad (002a:beef),Cancel`.
  const boxWith = (...buttons: string[]) =>
    hub.until('the box', async () =>
      (await hub.ask('boxes')).find((box) => box.buttons.join() === [...buttons, 'Cancel'].join()),
    );
  const { message, detail } = await boxWith('Pad (002a:beef)');
  assert.deepEqual(
    [message, detail],
    [`${local} wants to connect to a HID device`, 'Select a device:'],
  );
  // The openings of the two choosers come first. The third message closes the second chooser in
  // the Hub page, as the box has taken over.
  assert.equal((await heard<DeviceChooserEvent>(3))[2]?.type, 'close');
  // Plugged in while the box is open, so the box has to come back with a button for the new
  // device.
  await hub.ask('plugIn', 'hid', device('two', ''));
  await boxWith('Pad (002a:beef)', 'Unknown device (002a:beef)');
  await hub.ask('answerBox', 'Unknown device (002a:beef)');
  assert.deepEqual(await inBox, ['two']);

  const refused = ask();
  await heard(4);
  // Hiding the tab refuses the open chooser. The request after it is refused as well, without a
  // new chooser, so `close` remains the last message.
  await page.call('hide', 'devices');
  assert.deepEqual(await refused, []);
  assert.deepEqual(await ask(), []);
  assert.equal((await heard<DeviceChooserEvent>(5)).at(-1)?.type, 'close');
});

test('a page learns at once that no phone can be reached from here', async () => {
  const local = origin.replace('a.test', 'localhost');
  const { webContentsId } = await page.acquire('passkeys', `${local}/`);
  const onPhone = "{ type: 'public-key', id: new Uint8Array(16), transports: ['hybrid'] }";
  const publicKey = `{ challenge: new Uint8Array(32), allowCredentials: [${onPhone}] }`;
  // `catch(String)` turns the rejection into text, so the test can compare the error's name and
  // message.
  const code = `navigator.credentials.get({ publicKey: ${publicKey} }).catch(String)`;
  assert.equal(
    await hub.evaluate(webContentsId, code),
    'NotAllowedError: The operation either timed out or was not allowed.',
  );
});
