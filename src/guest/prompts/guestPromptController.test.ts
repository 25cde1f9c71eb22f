/*
 * Drives the controller with event emitters that stand in for the guest and the Hub page, and
 * reads the outcome from the IPC event: `returnValue` stays undefined while a card is open, and
 * null means that the prompt was refused or withdrawn. The last test checks which origin a card
 * shows.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { IpcMainEvent, WebContents } from 'electron';
import {
  deriveVerifiedOrigin,
  GuestPromptController,
  type GuestPromptRequest,
} from './guestPromptController.ts';

function setUp() {
  const controller = new GuestPromptController();
  const contents = { isDestroyed: () => false, getURL: () => '', send() {} };
  const page = Object.assign(new EventEmitter(), contents) as unknown as WebContents;
  const guest = Object.assign(new EventEmitter(), contents, { id: 1 });
  controller.setHostResolver(() => ({
    hostSender: page,
    tabKey: 'tab',
    visible: true,
    isAgentStepActive: false,
  }));
  const document = { url: '', origin: '', detached: false, isDestroyed: () => false };
  // Passing null keeps it null, since the default frame replaces only undefined.
  const ask = (senderFrame: object | null = document) => {
    const event = { sender: guest, senderFrame } as unknown as IpcMainEvent;
    controller.handleSyncPrompt(event, '{}');
    return event;
  };
  controller.setHostSubscribed(page, true);
  return { controller, page, document, ask };
}

test('a prompt of a document that was left is answered with null', () => {
  const { ask, document } = setUp();
  for (const left of [null, { ...document, detached: true }]) {
    assert.equal(ask(left).returnValue, null);
  }
});

test('a Hub page that navigates must subscribe to prompt cards again', () => {
  const { controller, page, ask } = setUp();
  const asked = ask();
  assert.equal(asked.returnValue, undefined);
  page.emit('did-navigate');
  assert.equal(asked.returnValue, null);
  assert.equal(ask().returnValue, null);
  controller.setHostSubscribed(page, true);
  assert.equal(ask().returnValue, undefined);
});

test("frames that flood prompts don't flood the Hub page, and leave its user a card to answer", (t) => {
  let now = 0;
  // The tests of the limit move this clock by hand, so it is mocked before the controller exists.
  t.mock.method(performance, 'now', () => now);
  const { controller, page, document, ask } = setUp();
  const { mock } = t.mock.method(page, 'send');
  document.url = `https://a.test/${'a'.repeat(2_000_000)}`;
  const flood = () => Array.from({ length: 100 }, () => ask());
  const asked = flood();
  // Ten cards may open, and each one after the first withdraws the one before: 10 requests and 9
  // withdrawals make 19 messages.
  assert.ok(mock.callCount() < 20, `${mock.callCount()} messages`);
  assert.ok(JSON.stringify(mock.calls.map((call) => call.arguments)).length < 1_000_000);
  // Refused prompts send nothing and leave the open card alone, so the last message is the request
  // of the card that is still open.
  const lastCard = mock.calls.at(-1)?.arguments[1] as GuestPromptRequest;
  // Still within the same minute, so the second flood can't replace that card.
  now += 30_000;
  flood();
  assert.equal(controller.respondPrompt(page.id, lastCard.promptId, 'abc'), true);
  assert.equal(asked.filter(({ returnValue }) => returnValue === 'abc').length, 1);
  // An answer starts a new limit for the guest.
  assert.equal(ask().returnValue, undefined, 'the user goes on answering');
});

test('a prompt card is withdrawn when its frame is removed', (t) => {
  // Must precede `ask`, which starts the 500 ms frame check that the tick below sets off.
  t.mock.timers.enable({ apis: ['setInterval'] });
  const { document, ask } = setUp();
  const asked = ask();
  document.detached = true;
  t.mock.timers.tick(500);
  assert.equal(asked.returnValue, null);
});

test('a prompt card names the origin that asks, or its scheme', () => {
  const cases: [frameOrigin: string, url: string, shown: string][] = [
    ['https://a.test:8443', 'https://b.test/', 'https://a.test:8443'],
    ['null', 'http://b.test/path', 'http://b.test'],
    ['file://', 'file:///home/page.html', 'file'],
    ['null', 'data:text/html,', 'data'],
    ['', '', 'unknown'],
  ];
  for (const [frameOrigin, url, shown] of cases) {
    assert.equal(deriveVerifiedOrigin(frameOrigin, url), shown);
  }
});
