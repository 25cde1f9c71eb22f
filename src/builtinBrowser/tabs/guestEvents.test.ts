/*
 * Checks the limits on what a page can make the app send to the Hub page: how often, how many and
 * how long. One shell serves all tests; each opens its own window and replaces `send` of the Hub
 * page by a mock that records the events. The first test runs a script in a real document, the
 * others emit the events on the guest themselves.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import type { WcvGuestEvent } from './messages.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('a page that changes its title without end sends 100 events a second, and the last title', async (t) => {
  const { page, acquire } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl: 'data:text/html,' });
  const events: WcvGuestEvent[] = [];
  t.mock.method(page, 'send', (_channel: string, event: WcvGuestEvent) => events.push(event));
  const began = performance.now();
  // Messages between two ports give each turn a task of its own without the minimum delay of
  // nested timers.
  await guest.executeJavaScript(`new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    let turn = 0;
    port1.onmessage = () => {
      document.title = ++turn;
      console.error(turn);
      turn < 20_000 ? port2.postMessage(0) : resolve();
    };
    port2.postMessage(0);
  })`);
  const lastTitle = () => events.findLast(({ type }) => type === 'page-title-updated')?.title;
  // A title over the limit is held back for a second, so the last one has to be waited for.
  await until('the last title', () => lastTitle() === '20000');
  const seconds = Math.ceil((performance.now() - began) / 1000);
  for (const kind of ['page-title-updated', 'console-message']) {
    const { length } = events.filter(({ type }) => type === kind);
    // A run of 2.3 s counts as 3, with one more as slack: at most 400 events of a kind.
    assert.ok(length <= 100 * (seconds + 1), `${length} of ${kind} in ${seconds} s`);
  }
});

test('the Hub page gets at most 8 icons of a page, and no long data: addresses', async (t) => {
  const { page, acquire } = openTabWindow(t);
  const { guest } = await acquire('a');
  const told = t.mock.method(page, 'send', () => {});
  const icons = ['https://site.test/icon', `data:image/png;base64,${'A'.repeat(1e6)}`];
  // The long icons have to be dropped before the first eight are taken, or only four would be
  // left.
  guest.emit('page-favicon-updated', {}, Array(500).fill(icons).flat());
  const event = told.mock.calls[0]?.arguments[1] as WcvGuestEvent;
  assert.deepEqual(event.favicons, Array(8).fill(icons[0]));
});

test('the Hub page gets long addresses and texts of a page cut to length, in every event', async (t) => {
  const { page, acquire } = openTabWindow(t);
  const { guest } = await acquire('a');
  const told = t.mock.method(page, 'send', () => {});
  const url = `https://site.test/?${'a'.repeat(1e6)}`;
  t.mock.method(guest, 'getURL', () => url);
  guest.emit('did-navigate-in-page', {}, url, true);
  guest.emit('did-fail-load', {}, -2, 'ERR_FAILED', url, true);
  guest.emit('page-title-updated', {}, url);
  const texts = { selectionText: url, linkText: url, titleText: url, altText: url };
  guest.emit('context-menu', {}, texts);
  guest.emit('dom-ready');
  // Five events are emitted above; with fewer calls the loop would check too little.
  assert.ok(told.mock.callCount() >= 5);
  for (const { arguments: message } of told.mock.calls) {
    // The four menu texts may keep 65,536 characters each, about 262,000 together, while a single
    // uncut address would exceed the bound.
    assert.ok(JSON.stringify(message).length < 5e5);
  }
});
