/*
 * Checks the navigation history of a window: its entries and active index during navigations,
 * rapid changes of address, and restoring saved entries. The server titles each document with its
 * path and records each request in `requests`, which shows how many documents a step really loads.
 * Tests that look at `requests` empty it first, since all tests share it. Most steps through the
 * history return before the page has moved, so a listener for `did-navigate` is attached before
 * the step and awaited after it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BrowserWindow, type NavigationEntry } from 'electron';
import { startShell } from '../../test/shell.ts';

let shell: Awaited<ReturnType<typeof startShell>>;
let port: number;
const requests: string[] = [];
const server = createServer((request, response) => {
  requests.push(request.url ?? '');
  // A stored copy could answer a load without a request, and `requests` would miss it.
  response.setHeader('Cache-Control', 'no-store');
  response.setHeader('Content-Type', 'text/html');
  // The inline icon spares a request for a favicon, which would show up in `requests`.
  response.end(`<title>${request.url}</title><link rel="icon" href="data:,">`);
});
/**
 * Reads `port` when called, so it works only after `before` has run. Another `host` makes the
 * address belong to another site.
 */
const at = (path: string, host = 'one') => `http://${host}.test:${port}${path}`;

before(async () => {
  shell = await startShell();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
});
after(async () => {
  server.close().closeAllConnections();
  await shell.stop();
});

test('the history is up to date in every event of a navigation', async () => {
  const { webContents: contents } = new BrowserWindow();
  const history = contents.navigationHistory;
  const seen: unknown[] = [];
  // Reads the history inside the listener, so an entry that is added only after the event would be
  // missing from `seen`. The path starts at the last slash: an address ending in `/b#part` gives
  // `/b#part`.
  const look = (event: string) => () => {
    const paths = history.getAllEntries().map(({ url }) => url.slice(url.lastIndexOf('/')));
    seen.push([event, history.getActiveIndex(), paths.join(' ')]);
  };
  contents.on('did-start-navigation', ({ isSameDocument }) => {
    if (isSameDocument) seen.push('moves within');
  });
  contents.on('did-navigate', look('navigate'));
  contents.on('did-navigate-in-page', look('in page'));
  await contents.loadURL(at('/a'));
  await contents.loadURL(at('/b', 'two'));
  const moved = once(contents, 'did-navigate-in-page');
  await contents.executeJavaScript(`void (location.hash = 'part')`);
  await moved;
  const gone = once(contents, 'did-navigate');
  history.goToIndex(0);
  await gone;
  assert.deepEqual([history.canGoBack(), history.canGoForward()], [false, true]);
  const back = once(contents, 'did-navigate');
  // The second step counts from the target of the first, so the index goes from 0 to 2 at once.
  // Only the arrival at 2 appears in `seen`.
  history.goForward();
  history.goForward();
  assert.equal(history.getActiveIndex(), 2);
  await back;
  assert.equal(contents.getURL(), at('/b#part', 'two'));
  const first = once(contents, 'did-navigate');
  history.goToIndex(0);
  await first;
  // A new load from index 0 drops the entries after it, so `/b` and `/b#part` give way to `/c` at
  // index 1.
  await contents.loadURL(at('/c'));
  assert.deepEqual(seen, [
    ['navigate', 0, '/a'],
    ['navigate', 1, '/a /b'],
    'moves within',
    ['in page', 2, '/a /b /b#part'],
    ['navigate', 0, '/a /b /b#part'],
    ['navigate', 2, '/a /b /b#part'],
    ['navigate', 0, '/a /b /b#part'],
    ['navigate', 1, '/a /c'],
  ]);
  // Clearing keeps the entry that is shown.
  history.clear();
  assert.deepEqual(history.getAllEntries(), [{ url: at('/c'), title: '/c' }]);
  assert.equal(history.canGoBack(), false);
});

test('a page that navigates again at once blocks nothing', async () => {
  const { webContents: contents } = new BrowserWindow();
  await contents.loadURL(at('/a'));
  const begun = Date.now();
  for (let count = 0; count < 5; count++) {
    const moved = new Promise<void>((resolve) => {
      // The listeners of earlier rounds stay attached, so each checks for its own address.
      contents.on('did-navigate-in-page', (_event, url) => {
        if (url === at(`/to${count}`)) resolve();
      });
    });
    // Both changes happen in one script, so `/over` is already replaced when the shell hears of
    // it.
    await contents.executeJavaScript(
      `void (history.pushState(0, '', '/over${count}'), history.replaceState(0, '', '/to${count}'))`,
    );
    await moved;
  }
  assert.equal(contents.getURL(), at('/to4'));
  // The first document has index 0 and each of the five rounds pushes one entry, while replacing
  // adds none.
  assert.equal(contents.navigationHistory.getActiveIndex(), 5);
  // Not awaited, so the load below starts while these 20 changes may still be arriving.
  void contents.executeJavaScript(`for (let count = 0; count < 20; count++) location.hash = count`);
  await contents.loadURL(at('/next'));
  assert.equal(contents.navigationHistory.getAllEntries().at(-1)?.url, at('/next'));
  // Waiting for each address that is no longer shown would take half a minute.
  assert.ok(Date.now() - begun < 20_000);
});

/**
 * Gives each entry a site of its own: `/1` becomes path `/1` on `host1.test`, titled `Saved </1>`.
 */
const entriesOf = (...paths: string[]): NavigationEntry[] =>
  paths.map((path) => ({ url: at(path, `host${path.slice(1)}`), title: `Saved <${path}>` }));

for (const { name, index } of [
  { name: 'at its end', index: 2 },
  { name: 'in its middle', index: 1 },
]) {
  test(`a restored history loads one document, ${name}`, async () => {
    const { webContents: contents } = new BrowserWindow();
    const entries = entriesOf('/1', '/2', '/3');
    const events: string[] = [];
    for (const event of ['did-start-navigation', 'did-navigate', 'page-title-updated'] as const) {
      contents.on(event as 'did-navigate', () => events.push(event));
    }
    requests.length = 0;
    await contents.navigationHistory.restore({ entries, index });
    // Only the active entry is loaded: index 2 requests `/3` and nothing else.
    assert.deepEqual(requests, [`/${index + 1}`]);
    assert.equal(contents.getURL(), entries[index]?.url);
    assert.equal(contents.navigationHistory.getActiveIndex(), index);
    // The loaded document replaces the saved title of its entry, and the others keep theirs.
    const shown = { ...entries[index], title: `/${index + 1}` };
    assert.deepEqual(
      contents.navigationHistory.getAllEntries(),
      entries.with(index, shown as never),
    );
    assert.deepEqual(events, ['did-start-navigation', 'did-navigate', 'page-title-updated']);
    const back = once(contents, 'did-navigate');
    // The entry before the active one has only been saved so far, so this step shows that it can
    // be loaded later.
    contents.navigationHistory.goBack();
    await back;
    assert.equal(contents.getURL(), entries[index - 1]?.url);
  });
}

test('a restored history may contain one document more than once', async () => {
  // Three of the four entries are the same document, and the second and last have equal addresses.
  const entries = ['/1', '/2', '/2#part', '/2'].map((path) => ({ url: at(path), title: '' }));
  for (const index of entries.keys()) {
    const { webContents: contents } = new BrowserWindow();
    requests.length = 0;
    const restored = contents.navigationHistory.restore({ entries, index });
    // A step back during the restore is ignored.
    contents.navigationHistory.goToIndex(0);
    await restored;
    // Indexes 1 to 3 all need `/2`, which must be requested once even where entries for it
    // surround the active one.
    assert.deepEqual(requests, [index === 0 ? '/1' : '/2']);
    assert.equal(contents.getURL(), entries[index]?.url);
    // The address can't tell index 1 from index 3, so the index is checked too.
    assert.equal(contents.navigationHistory.getActiveIndex(), index);
    const urls = contents.navigationHistory.getAllEntries().map(({ url }) => url);
    assert.deepEqual(
      urls,
      entries.map(({ url }) => url),
    );
  }
});
