/*
 * Drives tab pages through the listeners that `followGuest` puts on them, with a local server
 * whose only page holds one file input. The shell and the server start once and are shared by the
 * tests, while each test opens its own tab window and acquires tab `a` in it. They check which
 * page hears of dialogs and file choosers, when the user's own file dialog opens, and what a late
 * event does once its page is destroyed.
 */
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { WebContents } from 'electron';
import { openFileDialogs } from '../../../shell/testing/index.ts';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';

/**
 * Reads `site`, declared below, and a port known only while it listens, so call it from within a
 * test.
 */
const addressOfSite = () => `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end('<input type=file>');
});
let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system pick a free port.
  await once(site.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  // `close` only stops new connections. Those the pages keep open are ended as well, or the server
  // would linger.
  site.close().closeAllConnections();
  await stop();
});

test('the Hub page that owns a tab now hears of its dialogs and file choosers', async (t) => {
  const { registry, controller, window, page, acquire } = openTabWindow(t);
  const { guest, partition } = await acquire('a');
  controller.setAgentControlling('a', true);
  await guest.loadURL(addressOfSite());
  const policy = { enabled: true, tabKey: undefined };
  // A busy page may take too long for the first attempt.
  await until('the policy', () => controller.fileChooserController.setPolicy(guest, page, policy));

  // Plays a second Hub page. Its `send` emits the channel as an event, so `once` can wait for a
  // message.
  const heir = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    send: (channel: string) => heir.emit(channel),
  });
  await registry.acquire(window, heir as unknown as WebContents, { tabKey: 'a', partition });
  // Listens before the script runs, as `once` misses what was emitted earlier.
  const heard = ['javascript-dialog-opening', 'file-chooser-opened'].map((name) =>
    once(heir, `webview:${name}`),
  );
  // `alert()` holds the script until the dialog is closed, so the click comes second. The `true`
  // runs it as a user gesture, which a file chooser needs.
  await guest.executeJavaScript('alert(), document.querySelector("input").click()', true);
  await Promise.all(heard);
});

test("the user's file dialog opens again for a page whose choosers an agent has answered", async (t) => {
  const { controller, page, acquire, show } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl: addressOfSite() });
  controller.getState('a');
  // Turned on and then off again, so the page ends with choosers left to the user.
  for (const enabled of [true, false]) {
    const policy = { enabled, tabKey: undefined };
    await until('the policy', () =>
      controller.fileChooserController.setPolicy(guest, page, policy),
    );
  }
  // Native popups are suppressed for a tab that is not on top.
  show('a');
  const dialog = await until('a dialog', async () => {
    await guest.executeJavaScript('document.querySelector("input").click()', true);
    return openFileDialogs[0];
  });
  dialog.choose([]);
});

test('developer tools can close after their page', async (t) => {
  const { registry, controller, acquire } = openTabWindow(t);
  const { guest } = await acquire('a');
  controller.setAgentControlling('a', true);
  registry.dispose('a');
  await once(guest, 'destroyed');
  const get = () => {
    throw new Error('Object has been destroyed');
  };
  // From here on, reading `guest.debugger` throws. The `devtools-closed` listener has to stop at
  // its `tab.isLive` check before it gets that far.
  Object.defineProperty(guest, 'debugger', { get });
  guest.emit('devtools-closed');
});
