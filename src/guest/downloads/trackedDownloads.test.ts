/*
 * Drives tracked downloads with a fake Hub page and fake download items, without any transfer.
 * `track` takes a download through registration, saving and one event, and the tests then act on
 * it by its id as a Hub page would. The map of downloads is shared by all tests here, so the test
 * that counts up to its limit has to come first, while the map is empty.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { queryObjects } from 'node:v8';
import type { DownloadItem, WebContents } from 'electron';
import { opened } from '../../../shell/testing/index.ts';
import { until } from '../../../test/until.ts';
import {
  cancelTrackedWebviewDownload,
  openTrackedWebviewDownload,
  showTrackedWebviewDownloadInFolder,
  TrackedWebviewDownload,
  upsertTrackedDownload,
} from './trackedDownloads.ts';

const HOST = 7;
/**
 * Messages to the Hub page as JSON, so that their length can be measured.
 */
const heard: string[] = [];
const host = {
  id: HOST,
  isDestroyed: () => false,
  send: (...message: unknown[]) => heard.push(JSON.stringify(message)),
} as unknown as WebContents;
/** Members of a download that its page chooses. */
let text = 'https://a.test/';

function track(
  savePath: string,
  state: 'progressing' | 'completed',
  cancel = () => {},
  onEnd = () => {},
) {
  // The emitter supplies `on` and `once`, through which `save` listens for the event that is sent
  // below.
  const item = Object.assign(new EventEmitter(), {
    getURL: () => text,
    getURLChain: () => [text],
    getFilename: () => text,
    getMimeType: () => text,
    getTotalBytes: () => 0,
    getReceivedBytes: () => 0,
    setSavePath() {},
    cancel,
  }) as unknown as DownloadItem;
  const owner = { host, webContentsId: 1, isAgentDownload: false };
  const download = new TrackedWebviewDownload(owner, item, savePath, onEnd);
  upsertTrackedDownload(download);
  // Has to come before the event, since it adds the listeners. Registration has already reported
  // `started`.
  download.save(item);
  item.emit(state === 'completed' ? 'done' : 'updated', {}, state);
  return download.id;
}

test('when there are too many downloads, the oldest finished one is forgotten, or else the oldest is cancelled', () => {
  const stopped: number[] = [];
  // Fills the map exactly to its limit of 256, with one finished download at index 9.
  const ids = [...Array(256)].map((_, index) =>
    track('/a', index === 9 ? 'completed' : 'progressing', () => stopped.push(index)),
  );
  // Number 257 pushes out the finished download, which has no transfer to cancel. The next one
  // finds none finished, so the oldest, index 0, is cancelled.
  track('/a', 'progressing');
  assert.deepEqual(stopped, []);
  track('/a', 'progressing');
  assert.deepEqual(stopped, [0]);
  const canCancel = (index: number) => cancelTrackedWebviewDownload(HOST, ids[index] ?? '');
  // Downloads 0 and 9 are no longer known. Download 1 can be cancelled once, and is over at the
  // second try.
  assert.deepEqual([0, 9, 1, 1].map(canCancel), [false, false, true, false]);
  assert.deepEqual(stopped, [0, 1]);
});

test('a download’s endless address, name or type is cut before the Hub page gets it', (t) => {
  t.after(() => (text = 'https://a.test/'));
  text = `data:application/pdf,${'a'.repeat(1_000_000)}`;
  heard.length = 0;
  track('/a', 'completed');
  // The long text is the address, the address chain, the name and the type at once, so an uncut
  // record would have over four million characters.
  const lengths = heard.map((message) => message.length);
  assert.ok(lengths.length > 0 && Math.max(...lengths) < 110_000, `${lengths} characters`);
});

test('a finished download does not keep its guest in memory', async () => {
  class Guest {
    isClosed = false;
  }
  // The callback holds the guest, and the finished download stays in the map. The guest can only
  // go if the download drops its callback at the end.
  const trackOf = (guest: Guest) =>
    track('/a', 'completed', undefined, () => {
      guest.isClosed = true;
    });
  trackOf(new Guest());
  // V8 may hold an object a little longer, as while it compiles a function in the background.
  await until('the end of the guest', () => queryObjects(Guest, { format: 'count' }) === 0);
});

test('a Hub page can open its own finished downloads whose files still exist', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tracked-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = (name: string) => join(folder, name);
  for (const name of ['a.pdf', 'a.sh']) writeFileSync(file(name), '');
  symlinkSync(file('a.pdf'), file('link.pdf'));
  const cases: [name: string, state: 'progressing' | 'completed', owner: number, done: boolean][] =
    [
      ['a.pdf', 'completed', HOST, true],
      ['a.sh', 'completed', HOST, true],
      ['a.pdf', 'progressing', HOST, false],
      ['a.pdf', 'completed', HOST + 1, false],
      ['link.pdf', 'completed', HOST, false],
      ['gone.pdf', 'completed', HOST, false],
    ];
  for (const [name, state, owner, done] of cases) {
    assert.equal(await openTrackedWebviewDownload(owner, track(file(name), state)), done, name);
  }
  // Showing a file in its folder, unlike opening it, doesn't need a finished download.
  assert.equal(showTrackedWebviewDownloadInFolder(HOST, track(file('a.pdf'), 'progressing')), true);
  // `a.sh` counted as opened above but was only shown in its folder. The four refused cases left
  // no entry.
  assert.deepEqual(opened, [
    { how: 'path', target: file('a.pdf') },
    { how: 'folder', target: file('a.sh') },
    { how: 'folder', target: file('a.pdf') },
  ]);
});
