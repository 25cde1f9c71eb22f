/*
 * Drives searches and editing commands through the public methods of a page's contents. Both take
 * effect after the call returns, so the tests wait for an event or poll the page before they check
 * anything.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

/**
 * Two matches for "word" count: the one split by <b> and the one in the frame. The hidden
 * paragraph and the word split over two paragraphs don't.
 */
const PAGE = `<p>one <b>Wo</b>rd</p><p style="display:none">word</p>
  <iframe srcdoc="<a href='#'>word</a>"></iframe><p>wo</p><p>rd</p>`;

test('a search finds the visible text of all frames, and starts again after the last match', async () => {
  const page = new WebContentsView().webContents;
  await page.loadURL(`data:text/html,${encodeURIComponent(PAGE)}`);
  const find = async (text: string, options?: Electron.FindInPageOptions) => {
    // Listens before the search starts, so that its result can't be missed.
    const found = once(page, 'found-in-page');
    const id = page.findInPage(text, options);
    const [, { requestId, activeMatchOrdinal, matches, finalUpdate }] = await found;
    assert.deepEqual([requestId, finalUpdate], [id, true]);
    return [activeMatchOrdinal, matches];
  };
  assert.deepEqual(await find('word', { findNext: true }), [1, 2]);
  assert.deepEqual(await find('word'), [2, 2]);
  assert.deepEqual(await find('word'), [1, 2]);
  // Going back from the first match wraps round to the last.
  assert.deepEqual(await find('word', { forward: false }), [2, 2]);
  // A change of matchCase starts a new search, and "Word" no longer matches, which leaves the one
  // in the frame.
  assert.deepEqual(await find('word', { matchCase: true }), [1, 1]);
  assert.deepEqual(await find('nothing'), [0, 0]);
  assert.throws(() => page.findInPage(''));

  assert.deepEqual(await find('one'), [1, 1]);
  page.stopFindInPage('keepSelection');
  // Searches and stops run one after another, so once this result is there, the stop before it is
  // done.
  await find('nothing');
  assert.equal(await page.executeJavaScript('getSelection().toString()'), 'one');
  page.close();
});

test('editing commands act on the focused field', async () => {
  const page = new WebContentsView().webContents;
  await page.loadURL('data:text/html,<input id=from value=text><input id=to>');
  // Editing commands take effect a moment later.
  const until = (condition: string) =>
    page.executeJavaScript(`new Promise((done) => {
      const look = () => (${condition} ? done() : setTimeout(look));
      look();
    })`);
  await page.executeJavaScript('from.focus()');
  page.selectAll();
  page.cut();
  await until('from.value === ""');
  await page.executeJavaScript('to.focus()');
  page.paste();
  page.selectAll();
  page.copy();
  page.paste();
  page.paste();
  // The first paste gives "text", the second replaces the selected text with its copy, and the
  // third appends another.
  await until('to.value === "texttext"');
  page.close();
});
