/*
 * Drives a WcvBrowserRegistry with real Electron windows and pages, and checks what follows for
 * view order, bounds, sound, keyboard focus and page lifetime. The shell starts once for the whole
 * run. A test then opens its window through openHub, acquires tabs by key and reads their entries
 * back from the same registry. Where layering matters, stackOf turns the window's view tree into a
 * string to compare. After each test all windows are destroyed before the check for leftover
 * pages, so a test need not close its own.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { sep } from 'node:path';
import { after, afterEach, before, test } from 'node:test';
import { BaseWindow, session, type View } from 'electron';
import { checkNoPageIsLeft, startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { findOwnedGuest } from '../../guest/channels/guests.ts';
import { guestNetworkController } from '../../guest/network/guestNetworkController.ts';
import { createWindow } from '../../windows/hubWindow.ts';
import {
  getHubCurtainView,
  getHubView,
  getHubWebContents,
  type HubWindow,
} from '../../windows/registry.ts';
import { WcvBrowserRegistry } from '../browserRegistry.ts';

const PARTITION = 'persist:hub-browser-test';
const SLOT = { x: 300, y: 50, width: 600, height: 500 };

let stop: () => Promise<void>;
// The parentheses are needed: a statement that starts with a brace would be parsed as a block, not
// as an assignment to stop.
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());
afterEach(async () => {
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  await checkNoPageIsLeft();
});

/**
 * Each call makes a fresh registry unless one is passed in, which is how two windows come to share
 * tabs.
 */
function openHub(registry = new WcvBrowserRegistry()) {
  const window = createWindow('data:text/html,Hub');
  const page = getHubWebContents(window);
  assert.ok(page);
  // The request is spread last, so a test can override even the partition.
  const acquire = (tabKey: string, request = {}) =>
    registry.acquire(window, page, { tabKey, partition: PARTITION, ...request });
  // Looks the entry up at each call, so after a tab's page is replaced it gives the new entry. It
  // fails once the tab is gone, so a guest needed later must be read beforehand.
  const tab = (tabKey: string) => {
    const entry = registry.getEntry(tabKey);
    assert.ok(entry, tabKey);
    return entry;
  };
  return { registry, window, page, acquire, tab };
}

/** Names of the window's views, from bottom to top. */
function stackOf(registry: WcvBrowserRegistry, window: HubWindow): string {
  const names = new Map<View | undefined, string>([
    [getHubCurtainView(window), 'curtain'],
    [getHubView(window), 'hub'],
  ]);
  for (const { view, tabKey } of registry.getEntriesForWindow(window)) names.set(view, tabKey);
  // A view without a name yields an empty array, which flatMap drops from the result.
  return window.contentView.children.flatMap((view) => names.get(view) ?? []).join(' ');
}

test('hidden tabs lie below the curtain view, those that remote viewers watch above the others', async () => {
  const { registry, window, acquire, tab } = openHub();
  await Promise.all(['a', 'b', 's', 'c'].map((key) => acquire(key)));
  tab('s').remoteStreamActive = true;
  // Each hidden tab goes directly under the curtain, except that an unwatched one goes under the
  // lowest watched view. So a, b and s pile up in turn, and c slips in below s.
  for (const key of ['a', 'b', 's', 'c']) registry.hide(key);
  assert.equal(stackOf(registry, window), 'a b c s curtain hub');
  // Parking a again lifts it above b and c, but still not above s.
  registry.prepareHiddenCapture('a');
  assert.equal(stackOf(registry, window), 'b c a s curtain hub');

  registry.show('b', SLOT, window);
  assert.equal(stackOf(registry, window), 'c a s curtain b hub');
  assert.deepEqual(tab('b').view.getBounds(), SLOT);
  // Showing c also parks b, which lands at the index of s: above a, below s.
  registry.show('c', SLOT, window);
  assert.equal(stackOf(registry, window), 'a b s curtain c hub');
  // An unknown key still counts as the window's latest request, so c is hidden and nothing takes
  // its place.
  assert.equal(registry.show('unknown', SLOT, window), null);
  assert.equal(registry.paneOf(window).shown, undefined);
});

test('a hidden tab keeps its size as far as the window has room', async () => {
  const { registry, window, acquire, tab } = openHub();
  window.setBounds({ width: 1000, height: 700 });
  await acquire('a');
  assert.deepEqual(tab('a').view.getBounds(), { x: 0, y: 0, width: 1000, height: 700 });
  // Once hidden, the width of 1200 is cut to the window's 1000, which leaves x no room: min(300,
  // 1000 - 1000) = 0. The height of 600 fits into 700, so y stays at min(50, 100) = 50.
  registry.show('a', { x: 300.4, y: 50, width: 1200, height: 600 }, window);
  registry.hide('a');
  assert.deepEqual(tab('a').view.getBounds(), { x: 0, y: 50, width: 1000, height: 600 });
  // Unusable lengths become 0, while the position is kept even when negative: only hidden tabs are
  // fitted into the window.
  registry.show('a', { x: 10, y: -3, width: Number.NaN, height: -1 }, window);
  assert.deepEqual(tab('a').view.getBounds(), { x: 10, y: -3, width: 0, height: 0 });
});

test('only the shown tab plays sound, unless the user has muted it', async () => {
  const { registry, window, acquire, tab } = openHub();
  await Promise.all([acquire('a'), acquire('b')]);
  const heard = () => ['a', 'b'].filter((key) => !tab(key).guest.isAudioMuted()).join();
  assert.equal(heard(), '');
  registry.show('a', SLOT, window);
  assert.equal(heard(), 'a');
  // b is hidden here, so the wish is only remembered; show applies it.
  registry.setUserMuted('b', true);
  registry.show('b', SLOT, window);
  assert.equal(heard(), '');
  registry.setUserMuted('b', false);
  assert.equal(heard(), 'b');
  // Lifting the mute of a hidden tab must not make it heard, since being hidden mutes it as well.
  registry.setUserMuted('a', true);
  registry.setUserMuted('a', false);
  assert.equal(heard(), 'b');
});

test('a Hub page that acquires its tab again gets the same page, and a new one in another partition', async () => {
  const { registry, acquire, tab } = openHub();
  // The file address is remembered and reported as the tab's own, but the page doesn't open it and
  // stays blank.
  const first = await acquire('a', { initialUrl: 'file:///etc/passwd', title: 'Given' });
  assert.equal(first.url, 'file:///etc/passwd');
  const { guest } = tab('a');
  assert.equal(guest.getURL(), 'about:blank');
  assert.equal((await acquire('a')).webContentsId, first.webContentsId);

  // Both marks must outlive the change of page: the mute is kept by tab key, the agent's ownership
  // in the tab's memory.
  registry.setPinned('a', true);
  registry.setUserMuted('a', true);
  const other = 'persist:hub-browser-other';
  const second = await acquire('a', { partition: other, initialUrl: 'file:///else' });
  assert.notEqual(second.webContentsId, first.webContentsId);
  assert.equal(second.url, first.url, 'where it was counts, not where it was to begin');
  assert.ok(registry.isUserMuted('a') && tab('a').memory.everAgentOwned);
  await until('the end of the first page', () => guest.isDestroyed());

  for (const bad of ['persist:hub-browser-', 'persist:hub-browser-a.b', 'persist:other', 7]) {
    await assert.rejects(acquire('b', { partition: bad }), {
      message: 'Invalid WCV tabKey or partition: b',
    });
  }
  // The cast gets the number past the type checker, so that the check at run time is what rejects
  // it.
  for (const key of ['', 7]) {
    const message = `Invalid WCV tabKey or partition: ${key}`;
    await assert.rejects(acquire(key as string), { message });
  }
});

test('partitions that differ only in case are one session', async () => {
  const { acquire, tab } = openHub();
  await acquire('a', { partition: 'persist:hub-browser-User' });
  const [folder] = tab('a').guest.session.storagePath!.split(sep).slice(-1);
  // The session's folder bears the partition's name as it was really used, so opening that name
  // must give the very same session.
  assert.equal(tab('a').guest.session, session.fromPartition(`persist:${folder}`));
});

test('a Hub page can not acquire the tab of another window until the Hub page there is gone', async () => {
  const first = openHub();
  const { registry } = first;
  const second = openHub(registry);
  await first.acquire('a');
  registry.show('a', SLOT, first.window);
  await assert.rejects(second.acquire('a'), {
    message: 'Tab a is already owned by another Hub window',
  });
  const { webContentsId } = first.tab('a');
  assert.ok(findOwnedGuest(first.page, webContentsId));
  // Closing is asynchronous, and the tab is free only once its owner is destroyed, hence the wait
  // before the second attempt.
  first.page.close();
  await once(first.page, 'destroyed');
  await second.acquire('a');
  assert.equal(first.tab('a').webContentsId, webContentsId);
  assert.ok(findOwnedGuest(second.page, webContentsId));
  // The tab was shown in its first window but arrives hidden in the second.
  assert.equal(stackOf(registry, second.window), 'a curtain hub');
  assert.equal(first.window.contentView.children.includes(first.tab('a').view), false);
});

test("a sign-in that belongs into the system's browser opens there, and the tab stays blank", async () => {
  const opened: string[] = [];
  const registry = new WcvBrowserRegistry({ openExternal: async (url) => void opened.push(url) });
  const { acquire } = openHub(registry);
  const initialUrl =
    'https://accounts.quorvane.example/o/oauth2/auth?redirect_uri=urn:ietf:wg:oauth:2.0:oob';
  assert.equal((await acquire('a', { initialUrl })).url, '');
  assert.deepEqual(opened, [initialUrl]);
});

test("a navigation that begins before the tab's first page loads replaces it", async () => {
  // Holding back the proxy setup keeps the first page from loading until the test has navigated
  // the tab itself.
  const proxy = Promise.withResolvers<void>();
  const { acquire, tab } = openHub(new WcvBrowserRegistry({ configureProxy: () => proxy.promise }));
  const acquired = acquire('a', { initialUrl: 'http://127.0.0.1:1/' });
  // Read before acquire has settled: the entry has to be registered by the time the call returns
  // its promise.
  const { guest } = tab('a');
  await guest.loadURL('data:text/html,own');
  proxy.resolve();
  await acquired;
  assert.equal(guest.getURL(), 'data:text/html,own');
});

test('the Hub page gets a tab, and its network log begins, though a picture of the page never loads', async (t) => {
  // The request for the picture is never answered, so the page reaches dom-ready but doesn't
  // finish loading.
  const site = createServer(({ url }, response) => {
    if (url === '/') response.setHeader('content-type', 'text/html').end('<img src="/never">');
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const trackGuest = t.mock.method(guestNetworkController, 'trackGuest');
  // Must come before acquire, so that the timers it sets are mocked.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { acquire, tab } = openHub();
  const initialUrl = `http://a.test:${(site.address() as AddressInfo).port}/`;
  let url = '';
  const acquired = acquire('a', { initialUrl }).then((snapshot) => {
    url = snapshot.url;
  });
  await once(tab('a').guest, 'dom-ready');
  // Each poll moves the mocked clock on by ten seconds, until acquire has settled and filled in
  // url.
  await until('the tab', () => {
    t.mock.timers.tick(10_000);
    return url;
  });
  await acquired;
  assert.equal(url, initialUrl);
  assert.equal(trackGuest.mock.callCount(), 1);
  t.mock.timers.reset();
  // The unanswered request would otherwise keep its connection, and with it the server, open.
  site.close().closeAllConnections();
});

test('a tab whose page closes itself leaves no view in its window', async () => {
  const { registry, window, acquire, tab } = openHub();
  await acquire('a');
  registry.show('a', SLOT, window);
  const { guest } = tab('a');
  // Listens before closing, so that the event can't be missed.
  const destroyed = once(guest, 'destroyed');
  guest.close();
  await destroyed;
  assert.equal(registry.getEntry('a'), undefined);
  assert.equal(stackOf(registry, window), 'curtain hub');
});

test('the Hub page gets the keyboard focus when the focused tab closes', async () => {
  const { registry, window, page, acquire, tab } = openHub();
  // Covers both ways to end: the registry disposes of the tab, or its page closes by itself. The
  // second round acquires the same key afresh.
  for (const end of [() => registry.dispose('a'), () => tab('a').guest.close()]) {
    await acquire('a');
    registry.show('a', SLOT, window);
    const { guest } = tab('a');
    guest.focus();
    assert.ok(guest.isFocused());
    end();
    await once(guest, 'destroyed');
    assert.ok(page.isFocused());
  }
});

test('a remote viewer can leave a tab while its window closes', async () => {
  const { registry, window, acquire } = openHub();
  await acquire('a');
  registry.setRemoteStreamActive('a', true);
  const closed = once(window, 'closed');
  // Prepended to run before the listeners already there, when the window is gone but the registry
  // may still hold the tab.
  window.prependListener('closed', () => registry.setRemoteStreamActive('a', false));
  window.destroy();
  await closed;
  assert.equal(registry.entries.size, 0);
});
