/*
 * Checks the three steps of a tab's history: capturing it within size limits, filtering out
 * addresses that may not load, and restoring it. Plain objects with only a `navigationHistory`
 * stand in for web contents, so no page is loaded. Throughout, the index must follow the current
 * entry when entries before it are dropped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WebContents } from 'electron';
import { captureHistory, filterRestorableHistory, restoreHistory } from './history.ts';

const entriesOf = (...urls: string[]) => urls.map((url) => ({ url, title: '' }));

test('a history is restored without addresses that tabs may not load, unless the current one is among them', () => {
  const [blank, file, site, local] = [
    ...['about:blank', 'file:///etc/passwd', 'https://site.test/', 'http://localhost:1/'],
  ] as const;
  // Index 3 is the second `site`. Once `blank` and `file` are gone it sits at index 1. Entries are
  // found by identity, so the first `site`, though equal, isn't mistaken for it.
  const entries = entriesOf(blank, site, file, site, local);
  const kept = { entries: entriesOf(site, site, local), index: 1 };
  assert.deepEqual(filterRestorableHistory({ entries, index: 3 }), kept);
  assert.equal(filterRestorableHistory({ entries, index: 2 }), undefined);
  assert.equal(filterRestorableHistory(undefined), undefined);
});

test("the state of an evicted tab's pages is kept up to a limit, the current page's first", () => {
  const stateful = (name: string, length: number) => ({
    url: `https://site.test/${name}`,
    title: '',
    pageState: 'a'.repeat(length),
  });
  const long = { url: `https://site.test/?${'a'.repeat(1e6)}`, title: '' };
  // The limit is 4,194,304 characters. The current state takes 3,000,000 first and leaves
  // 1,194,304: enough for the 9 of `small`, too few for `large`, which keeps its address and loses
  // its state. The address of `long` is over 131,072 characters, so that entry goes.
  const entries = [stateful('small', 9), stateful('large', 3e6), long, stateful('current', 3e6)];
  const historyAt = (index: number) => {
    const navigationHistory = { getAllEntries: () => entries, getActiveIndex: () => index };
    return captureHistory({ navigationHistory } as unknown as WebContents);
  };
  const [small, large, , current] = entries;
  const kept = [small, { url: large!.url, title: '' }, current];
  assert.deepEqual(historyAt(3), { entries: kept, index: 2 });
  assert.equal(historyAt(2), undefined);
  assert.equal(historyAt(-1), undefined);
});

test('a restoration that fails because of the current page still counts if the history is back', async () => {
  const history = { entries: entriesOf('https://site.test/'), index: 0 };
  const attempt = (error: object | undefined, index: number) => {
    const navigationHistory = {
      restore: async () => {
        if (error) throw error;
      },
      // With index -1 there are no entries, which `restoreHistory` takes as a history that didn't
      // come back, whatever the error was.
      getAllEntries: () => history.entries.slice(0, index + 1),
      getActiveIndex: () => index,
    };
    return restoreHistory({ navigationHistory } as unknown as WebContents, history);
  };
  const aborted = { code: 'ERR_ABORTED', errno: -3 };
  assert.equal(await attempt(undefined, 0), 'restored');
  assert.equal(await attempt(aborted, 0), 'restored', 'a newer navigation has taken its place');
  assert.equal(await attempt({ code: 'ERR_CACHE_MISS' }, 0), 'cache-miss');
  assert.equal(await attempt({ errno: -10 }, 0), 'cache-miss');
  assert.equal(await attempt({ errno: -10 }, -1), 'not-restored');
});
