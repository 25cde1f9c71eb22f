/*
 * Tests eviction on a real registry filled with plain objects instead of pages. `evictionsOf`
 * gives each tab a process and memory of its own, runs one eviction and returns the keys in the
 * order of closing. The last test replaces `acquire` by a promise that it settles itself, so that
 * two restoring calls overlap.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProcessMetric, WebContents } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import { WcvBrowserRegistry, type WcvBrowserRegistryOptions } from '../browserRegistry.ts';
import type { WcvTabSnapshot } from './messages.ts';
import type { WcvTabEntry } from './tab.ts';

const GIB = 1024 ** 3;

/** Runs the eviction on tabs without pages, and returns the keys of the evicted ones: their positions in the list. */
function evictionsOf(
  tabs: (Partial<WcvTabEntry> & { gib?: number })[],
  options: Partial<WcvBrowserRegistryOptions> = {},
  workedOn: string[] = [],
): string {
  // Electron reports working sets in KiB, hence the division. The process id equals the one that
  // the tab's `getOSProcessId` returns below, which ties the memory to the tab.
  const memoryOf = ({ gib = 0 }, index: number) =>
    ({ pid: index + 1, memory: { workingSetSize: (gib * GIB) / 1024 } }) as ProcessMetric;
  const registry = new WcvBrowserRegistry({
    getAppMetrics: () => tabs.map(memoryOf),
    ...options,
  });
  const evicted: string[] = [];
  for (const [index, tab] of tabs.entries()) {
    const guest = { isDestroyed: () => false, getOSProcessId: () => index + 1 };
    const tabKey = `${index}`;
    // `push` returns the new length, which is never 0, so the deletion always follows.
    const dispose = () => evicted.push(tabKey) && registry.entries.delete(tabKey);
    const entry = {
      tabKey,
      webContentsId: index + 1,
      lastShownAt: 0,
      guest,
      snapshot: {},
      dispose,
      ...tab,
    };
    registry.entries.set(`${index}`, entry as unknown as WcvTabEntry);
  }
  for (const tabKey of workedOn) registry.operationPins.set(tabKey, 1);
  registry.evictHiddenIfNeeded();
  // A Map keeps the order of insertion, so this also checks that tabs are recorded in the order in
  // which they are closed.
  assert.deepEqual([...registry.evicted.keys()], evicted);
  return evicted.join(' ');
}

test('idle hidden tabs are evicted by number and memory, those shown longest ago first', () => {
  const tabs = (count: number, gib = 0) => Array.from({ length: count }, () => ({ gib }));
  assert.equal(evictionsOf(tabs(20)), '');
  assert.equal(evictionsOf(tabs(21)), '0');
  assert.equal(
    evictionsOf(tabs(21), {}, ['20']),
    '',
    'a tab with an operation under way does not count',
  );
  assert.equal(evictionsOf(tabs(3, 1)), '', 'three tabs stay whatever memory they take');
  assert.equal(evictionsOf(tabs(4, 0.8)), '0');
  // Five tabs take 4 GiB, and 3.2 once the first is closed, which is still too much as the case
  // above shows. The second leaves three, which stay.
  assert.equal(evictionsOf(tabs(5, 0.8)), '0 1');
  // The lower maximum also lowers the floor to 1, so the last tab stays though it takes 9 GiB by
  // itself.
  assert.equal(evictionsOf(tabs(2, 9), { maxHiddenTabs: 1 }), '0');

  const shownAt = [5, 3, 4, 3].map((lastShownAt) => ({ lastShownAt }));
  // Tabs 1 and 3 were shown at the same time and keep their order, as the sort is stable. Tab 0,
  // shown last, is left.
  assert.equal(evictionsOf(shownAt, { maxHiddenTabs: 1 }), '1 3 2');

  const busy: Partial<WcvTabEntry>[] = [
    ...[{ visible: true }, { pinned: true }, { isAgentStepActive: true }],
    ...[{ remoteStreamActive: true }, { remoteControlActive: true }],
  ];
  // The five busy tabs take 15 GiB and the four idle ones 0.4, so counting the busy ones would
  // cause evictions.
  const withIdle = [...busy.map((tab) => ({ ...tab, gib: 3 })), ...tabs(4, 0.1)];
  assert.equal(evictionsOf(withIdle), '', 'busy tabs neither count nor are evicted');
  assert.equal(evictionsOf(withIdle, { maxHiddenTabs: 0 }), '5 6 7 8');
});

test('concurrent calls bring an evicted tab back once, and only for the Hub page that owned it', async () => {
  const registry = new WcvBrowserRegistry();
  const window = {} as HubWindow;
  const [owner, other] = [{ id: 1 }, { id: 2 }] as WebContents[];
  const made = Promise.withResolvers<WcvTabSnapshot>();
  const requests: object[] = [];
  registry.acquire = (_window, _page, request) => {
    requests.push(request);
    return made.promise;
  };
  const partition = 'persist:hub-browser-a';
  const memory = { lastUrl: 'http://site.test/', lastTitle: 'Site', everAgentOwned: false };
  registry.evicted.set('a', { memory, partition, hubSenderId: 1, parentWindow: window });

  // Refused before `acquire` is called, so this call adds nothing to `requests`.
  assert.equal(await registry.rehydrateEvicted(window, other!, 'a'), null);
  const both = [1, 2].map(() => registry.rehydrateEvicted(window, owner!, 'a'));
  const snapshot = {} as WcvTabSnapshot;
  made.resolve(snapshot);
  assert.deepEqual(await Promise.all(both), [snapshot, snapshot]);
  assert.deepEqual(requests, [{ tabKey: 'a', partition }]);
  // A settled promise left here would be handed to later calls in place of a new tab.
  assert.equal(registry.rehydrating.size, 0);
});
