/*
 * Tests the view stack of a Hub window in a running shell, with pages from a local server. Two
 * tests call `forgetHubPage` directly, in place of a real reload, and check what is left of the
 * agents' control and steps. The third puts another window in front, changes a tab in the window
 * behind, and checks the focus both then and after the return. The server and the shell are
 * shared, while each test opens its own tab windows.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { until } from '../../../test/until.ts';
import { isGuestAgentControlled } from '../../guest/agentControl.ts';
import { dialogPolicyOf } from '../../guest/channels/records.ts';
import { startGuestPolicy } from '../../guest/configureGuest.ts';
import { setGuestAgentControlled } from '../../guest/downloads/agentMarks.ts';

const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html').end('<input type=file>');
});
let stop: () => Promise<void>;
let address: string;
before(async () => {
  ({ stop } = await startShell());
  startGuestPolicy();
  // Port 0 lets the system pick a free port, so the address can be built only once the server
  // listens.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
});
after(async () => {
  // Connections still open would keep the server from closing, so they are cut too.
  site.close().closeAllConnections();
  await stop();
});

test("a reload of the Hub page ends all that makes its tabs an agent's", async (t) => {
  const { controller, window, page, acquire } = openTabWindow(t);
  const { guest } = await acquire('a', { initialUrl: address });
  const { dialogController, fileChooserController } = controller;
  const accept = dialogPolicyOf({ enabled: true, action: 'accept' });
  // The source text of a built-in function contains "native code", so this is false while a
  // script's function replaces `confirm`.
  const isUsers = () => guest.executeJavaScript('/native code/.test(confirm)');
  // The loop grants one of these at a time, and its key serves as the message that tells which one
  // outlasted the reload.
  const cases: Record<string, () => unknown> = {
    'a step': () => controller.setAgentControlling('a', true),
    'a mark': () => setGuestAgentControlled(guest, true),
    'an answer to all dialogs': () => dialogController.setPolicy(guest, page, accept),
    'files to choose': () =>
      fileChooserController.setPolicy(guest, page, { enabled: true, tabKey: undefined }),
  };
  for (const [what, give] of Object.entries(cases)) {
    await give();
    await dialogController.syncFallbackContext(guest);
    controller.stackOf(window).forgetHubPage('hub-reload');
    assert.equal(isGuestAgentControlled(guest.id), false, what);
    assert.equal(fileChooserController.isFileChooserAllowed(guest.id), false, what);
    await guest.loadURL(address);
    // A page that loads at the same moment may get its own functions back a little later.
    await until(`the page's own dialogs after ${what}`, isUsers);
  }
});

test('a reload of the Hub page hides its tabs and ends all agents’ steps', async (t) => {
  // In the end three tabs are hidden and the limit is 1, so two must be evicted: `a` and `b` go,
  // and `c`, shown last, stays.
  const { registry, controller, window, acquire, show } = openTabWindow(t, { maxHiddenTabs: 1 });
  for (const key of ['a', 'b', 'c']) {
    await acquire(key);
    controller.setAgentControlling(key, true);
  }
  show('c');
  controller.stackOf(window).forgetHubPage('hub-reload');
  const left = [...registry.entries.values()];
  assert.deepEqual(
    left.map(({ tabKey, visible, isAgentStepActive }) => [tabKey, visible, isAgentStepActive]),
    [['c', false, false]],
    'the others may go as soon as their steps are over',
  );
  assert.deepEqual([...registry.evicted.keys()], ['a', 'b']);
});

test('nothing that happens to a tab in a window behind takes the focus from the window in front', async (t) => {
  for (const hasThreeLayers of [false, true]) {
    const { registry, controller, window, page, acquire, show } = openTabWindow(t, {
      hasThreeLayers,
    });
    // The starting point of every act: the tab is shown and its page has the focus. It acquires
    // the tab first, so it also works after an act that closed it.
    const type = async (tabKey: string) => {
      const entry = await acquire(tabKey, { initialUrl: address });
      entry.reveal.settle();
      show(tabKey);
      controller.tabOf(entry).focus();
      assert.ok(entry.guest.isFocused());
      return entry.guest;
    };
    const hide = (tabKey: string) => {
      registry.hide(tabKey);
      controller.reconcileWindow(window, 'tab-hidden');
    };
    await type('a');
    hide('a');
    assert.ok(page.isFocused());
    // `keepsTab` tells which page has the focus after the return: the tab's if the act left it
    // shown and focused, else the Hub page.
    const acts: [act: () => unknown, keepsTab: boolean][] = [
      [() => controller.elevate('a'), true],
      [() => controller.setAgentControlling('a', true), true],
      [() => controller.demote('a'), true],
      [() => controller.focusHub('a'), false],
      [() => hide('a'), false],
      [() => registry.dispose('a'), false],
    ];
    for (const [act, keepsTab] of acts) {
      const guest = await type('a');
      const other = openTabWindow(t);
      other.page.focus();
      act();
      // The message is the source text of the act, which names the failing case.
      assert.ok(other.page.isFocused(), `${act}`);
      window.focus();
      assert.ok((keepsTab ? guest : page).isFocused(), `${act}`);
      // A step begun by one act would otherwise last into the next.
      controller.setAgentControlling('a', false);
    }
  }
});
