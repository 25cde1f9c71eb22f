/*
 * Checks the in-memory icon store through its public methods: which icons get a servable URL, how
 * tokens differ, and what is evicted. Each test makes its own stores, so no entries carry over.
 * The numbers sit exactly on the limits of 256 entries, 256 KiB for one icon and 8 MiB in total,
 * and must change with them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FaviconStore } from './faviconStore.ts';

const png = (length = 1) => ({ bytes: new Uint8Array(length), mime: 'image/png' });
const icon = 'https://example.com/favicon.ico';

test('only images of known types and sizes are served', () => {
  const store = new FaviconStore();
  const cases: [length: number, mime: string | undefined, servedAs: string | undefined][] = [
    [262_144, 'image/png', 'image/png'],
    [262_145, 'image/png', undefined],
    [0, 'image/png', undefined],
    [10, 'image/vnd.microsoft.icon', 'image/x-icon'],
    [10, 'image/bmp', undefined],
    [10, undefined, undefined],
  ];
  for (const [length, mime, servedAs] of cases) {
    const bytes = new Uint8Array(length);
    const alone = store.resolveFaviconBytes('tab', icon, { bytes, mime });
    // Without a data URL, an icon that can't be served gives no resolution at all.
    assert.equal(alone?.servable?.mime, servedAs);
    const inline = store.resolveFaviconBytes('tab', icon, { bytes, mime, dataUrl: 'data:,' });
    assert.equal(inline?.dataUrl, 'data:,');
    assert.equal(inline?.servable?.mime, servedAs);
  }
});

test("an icon's token depends on its browsing session and on the run", () => {
  const store = new FaviconStore();
  const urls = [store, store, new FaviconStore()].map(
    (owner, n) => owner.resolveFaviconBytes(`tab ${n}`, icon, png())?.servable?.url ?? '',
  );
  assert.equal(new Set(urls).size, 3);
  // Skips the second tab's token. The third comes from a store with another random key, so the
  // first store can't find it.
  const [own, , foreign] = urls.map((url) => /^vmr-favicon:\/\/([0-9a-f]{32})\/$/.exec(url)?.[1]);
  assert.equal(store.lookupFaviconToken(own ?? '')?.url, urls[0]);
  assert.equal(store.lookupFaviconToken(foreign ?? ''), undefined);
});

test('the least recently used icons are removed first', () => {
  const store = new FaviconStore();
  const stored = Array.from({ length: 256 }, (_, n) =>
    store.resolveFaviconBytes('tab', `${n}`, png()),
  );
  // This use moves '0' to the newest end, while the token lookup leaves '1' where it is. The 257th
  // icon then evicts '1'.
  store.getCachedFavicon('tab', '0');
  store.lookupFaviconToken(new URL(stored[1]?.servable?.url ?? '').host);
  store.resolveFaviconBytes('tab', '256', png());
  assert.ok(store.getCachedFavicon('tab', '0'));
  assert.equal(store.getCachedFavicon('tab', '1'), undefined);
  assert.ok(store.getCachedFavicon('tab', '2'));
});

test("the icons' memory is limited, and a replaced icon counts once", () => {
  const store = new FaviconStore();
  // 40 copies would take 10 MiB, but each replaces the one before. With 31 others the total is 32
  // × 256 KiB, exactly 8 MiB, which still fits.
  for (let n = 0; n < 40; n++) store.resolveFaviconBytes('tab', 'same', png(262_144));
  for (let n = 0; n < 31; n++) store.resolveFaviconBytes('tab', `${n}`, png(262_144));
  assert.ok(store.getCachedFavicon('tab', 'same'));
  // The check above made 'same' the newest, so the 33rd icon evicts '0'.
  store.resolveFaviconBytes('tab', 'one more', png(262_144));
  assert.equal(store.getCachedFavicon('tab', '0'), undefined);
  assert.ok(store.getCachedFavicon('tab', '1'));

  // The data URL alone fills the 8 MiB, and the one byte exceeds them. Eviction removes this icon
  // too, yet the caller still gets its resolution.
  const huge = { ...png(), dataUrl: 'x'.repeat(8 * 1024 * 1024) };
  assert.ok(store.resolveFaviconBytes('tab', 'huge', huge));
  assert.equal(store.getCachedFavicon('tab', 'huge'), undefined);
});
