/*
 * Runs tabs in a started shell against a local HTTP server, evicts them and checks how they
 * return. The server answers a path with a small page titled after it, unless the path is in
 * `silent`; then the request stays open and stands for a site that hangs. The tests add paths to
 * that set as they go and don't remove them, so a path silenced in one test stays silent in those
 * after it. Handlers are taken straight from `stackHandlers` and called with a made-up event,
 * without passing through IPC.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { IpcMainEvent } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { shouldDenyGuestPermission } from '../../guest/session/permissions.ts';
import { within } from '../../util/within.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { stackHandlers } from './stackHandlers.ts';

/** Paths of the site that are never answered. */
const silent = new Set(['/picture']);
/**
 * `/endless` gets its document, but the picture in it is never answered, so the page navigates
 * without ever finishing its load.
 */
const site = createServer(({ url = '' }, response) => {
  response.setHeader('content-type', 'text/html');
  if (silent.has(url)) return;
  response.end(`<title>${url}</title>${url === '/endless' ? '<img src=/picture>' : ''}`);
});
let stop: () => Promise<void>;
let origin: string;
before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system pick a free port, so the origin can be built only once the server is
  // listening.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
});
after(async () => {
  // `close` alone would leave the unanswered requests open.
  site.close().closeAllConnections();
  await stop();
});

/**
 * A limit of 0 leaves no room for hidden tabs during this one call. It is raised again at once, so
 * that a tab that comes back isn't evicted straight away.
 */
function evictAll(registry: WcvBrowserRegistry): void {
  registry.options.maxHiddenTabs = 0;
  registry.evictHiddenIfNeeded();
  registry.options.maxHiddenTabs = 9;
}

test("an agent's input that waits for an evicted tab is dropped when its own step ends", async (t) => {
  const { registry, controller, page, acquire } = openTabWindow(t);
  const event = { sender: page, senderFrame: page.mainFrame } as unknown as IpcMainEvent;
  const call = (channel: string, ...args: unknown[]) =>
    stackHandlers(registry, controller)[channel]!(event, 'a', ...args);
  const typed = t.mock.method(controller, 'insertText', async () => {});
  await acquire('a', { initialUrl: `${origin}/form` });
  evictAll(registry);
  // This call isn't awaited: it starts the tab's return and notes the tab's `endedSteps`. The step
  // ends before the wait is over, so `forInput` drops the text. The second text is sent after the
  // end and gets through.
  const early = call('wcv:insert-text', 'early');
  call('wcv:set-agent-controlling', false);
  await Promise.all([early, call('wcv:insert-text', 'late')]);
  assert.deepEqual(
    typed.mock.calls.map(({ arguments: args }) => args),
    [['a', 'late']],
  );
});

test('an evicted tab comes back as soon as it has its document, or opens a new address at once', async (t) => {
  const { registry, controller, window, page, acquire } = openTabWindow(t);
  const event = { sender: page, senderFrame: page.mainFrame } as unknown as IpcMainEvent;
  const navigate = stackHandlers(registry, controller)['wcv:navigate']!;
  const evict = () => {
    evictAll(registry);
    assert.ok(registry.hasEvicted('a'));
  };
  const { guest } = await acquire('a', { initialUrl: `${origin}/old` });
  // The picture keeps this load from finishing, and the promise rejects once the guest goes away,
  // hence the empty catch. `did-navigate` is enough to know that the document is there.
  void guest.loadURL(`${origin}/endless`).catch(() => {});
  await once(guest, 'did-navigate');
  evict();
  const slot = { x: 0, y: 0, width: 500, height: 500 };
  const back = await registry.rehydrateEvictedAndShow(window, page, 'a', slot);
  assert.deepEqual([back?.url, back?.visible], [`${origin}/endless`, true]);

  // A shown tab isn't up for eviction, so it has to be hidden first.
  registry.hide('a');
  evict();
  // Loading the old page would now hang, so the navigation can succeed only by going straight to
  // the new address.
  silent.add('/endless');
  assert.equal(await navigate(event, 'a', `${origin}/next`), true);
  const { navigationHistory: history } = registry.getEntry('a')!.guest;
  const paths = history.getAllEntries().map(({ url }) => url.slice(origin.length));
  // The new address is added behind the restored history instead of replacing it, so the active
  // index is 2.
  assert.deepEqual([paths, history.getActiveIndex()], [['/old', '/endless', '/next'], 2]);

  // The return now waits for `/next`, which isn't answered. The navigation to `/last` must get
  // through meanwhile, and the pending show must still end with a visible tab.
  silent.add('/next');
  evict();
  const shown = registry.rehydrateEvictedAndShow(window, page, 'a', slot);
  assert.equal(await navigate(event, 'a', `${origin}/last`), true);
  assert.ok((await shown)?.visible);
});

test('in a three-layer window an evicted tab comes back though its site is silent', async (t) => {
  const { registry, window, page, acquire } = openTabWindow(t, { hasThreeLayers: true });
  const initialUrl = `${origin}/mute`;
  const { guest } = await acquire('a', { initialUrl });
  evictAll(registry);
  await once(guest, 'destroyed');
  // The first load was answered. Silencing the path after the eviction makes just the tab's return
  // wait.
  silent.add('/mute');
  const back = registry.rehydrateEvicted(window, page, 'a');
  // Once the request has arrived, the load for the return is under way and can be overtaken.
  await once(site, 'request');
  // Another load ends the wait for the first one's document, which would take some seconds.
  const { guest: heir } = registry.getEntry('a')!;
  heir.loadURL(initialUrl).catch(() => {});
  assert.ok(await within(10_000, back));
});

test('what an agent has opened gets no camera when it comes back, but an address that the user enters does', async (t) => {
  const { registry, controller, window, page, acquire } = openTabWindow(t);
  const event = { sender: page, senderFrame: page.mainFrame } as unknown as IpcMainEvent;
  await acquire('a', { initialUrl: `${origin}/old` });
  // A step that begins and ends marks the page as an agent's, and the mark has to outlast both the
  // step and the eviction.
  registry.setAgentStepActive('a', true);
  registry.setAgentStepActive('a', false);
  evictAll(registry);
  const slot = { x: 0, y: 0, width: 500, height: 500 };
  await registry.rehydrateEvictedAndShow(window, page, 'a', slot);
  // Looks up the tab's guest on each call instead of holding on to one.
  const isDenied = () => shouldDenyGuestPermission(registry.getEntry('a')!.guest, 'media');
  assert.equal(isDenied(), true);
  await stackHandlers(registry, controller)['wcv:navigate']!(event, 'a', `${origin}/call`);
  assert.equal(isDenied(), false);
});
