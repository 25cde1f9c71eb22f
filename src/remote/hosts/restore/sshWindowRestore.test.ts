/*
 * Runs SshWindowRestore against a real file in a temporary folder, with fake windows that `open`
 * collects in `opened`. `save` plants a list as an earlier run would have left it, and `saved`
 * reads back what the class wrote. Since setTimeout is mocked, the save delay and the update grace
 * pass only through `tick`, while `freeze` writes at once and needs no tick.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, mock, test } from 'node:test';
import type { BrowserWindow } from 'electron';
import { SshWindowRestore } from './sshWindowRestore.ts';

/**
 * What `boundsOf` builds from a FakeWindow: its normal bounds plus the two state flags.
 */
const BOUNDS = { x: 1, y: 2, width: 800, height: 600, isMaximized: false, isFullScreen: false };

class FakeWindow extends EventEmitter {
  isClosed = false;
  focused = 0;
  isDestroyed = () => this.isClosed;
  getNormalBounds = () => ({ x: 1, y: 2, width: 800, height: 600 });
  isMaximized = () => false;
  isFullScreen = () => false;
  focus = () => void this.focused++;
  close(): void {
    // Set before the event, and kept while the list is frozen: `closed` is ignored then, and the
    // thaw finds closed windows by `isDestroyed`.
    this.isClosed = true;
    this.emit('closed');
  }
}

let folder: string;
let file: string;
let opened: FakeWindow[];
const open = () => {
  const window = new FakeWindow();
  opened.push(window);
  return window as unknown as BrowserWindow;
};
const saved = () => JSON.parse(readFileSync(file, 'utf8')).windows;
const save = (windows: unknown[], version = 1) =>
  writeFileSync(file, JSON.stringify({ version, windows }));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ssh-windows-'));
  file = join(folder, 'ssh_windows.json');
  opened = [];
  mock.timers.enable({ apis: ['setTimeout'] });
  mock.method(console, 'warn', () => {});
});
afterEach(() => {
  mock.reset();
  rmSync(folder, { recursive: true });
});

test('the saved list follows the open windows until a quit closes them', () => {
  const restore = new SshWindowRestore(file);
  restore.freezeForUpdate();
  assert.ok(!existsSync(file), 'a user without SSH windows gets no file');
  // Lets the grace run out. The list would otherwise stay frozen, and the changes below would
  // schedule no save.
  mock.timers.tick(60_000);

  const names = ['a', 'b', 'c'];
  for (const host of names) restore.track(open(), { host });
  // Focus moves a to the end, so a, b, c becomes b, c, a. Closing b leaves c, a.
  opened[0]?.emit('focus');
  opened[1]?.close();
  mock.timers.tick(250);
  assert.deepEqual(saved(), [
    { host: 'c', bounds: BOUNDS },
    { host: 'a', bounds: BOUNDS },
  ]);
  assert.equal(statSync(file).mode & 0o777, 0o600);

  // An update has closed the windows, but the quit doesn't follow.
  restore.freezeForUpdate();
  opened[2]?.close();
  mock.timers.tick(59_999);
  assert.equal(saved().length, 2);
  // The first of these milliseconds completes the 60,000 of the grace. The thaw moves the closed c
  // to the pending windows, which are saved ahead of the tracked ones, so c still precedes a.
  mock.timers.tick(251);
  assert.deepEqual(
    saved().map(({ host }: { host: string }) => host),
    ['c', 'a'],
  );
  opened[0]?.emit('session-end');
  opened[0]?.close();
  mock.timers.tick(60_000);
  assert.equal(saved().length, 2);
});

test('a window that fails to reopen at three starts is forgotten', async () => {
  save([{ host: 'a', configFile: '/gone', misses: 9 }, { host: 'b' }, { host: 'b' }]);
  // The 9 is out of range and dropped on reading, so a counts 1, then 2, and is forgotten at the
  // third miss. The duplicate b is merged and reopens at each start, which makes three windows in
  // all.
  for (const misses of [1, 2, undefined]) {
    const restore = new SshWindowRestore(file);
    await restore.restore(open);
    restore.freeze();
    const [first] = saved();
    assert.deepEqual([first.host, first.misses], misses ? ['a', misses] : ['b', undefined]);
  }
  assert.equal(opened.length, 3);
  assert.deepEqual(
    opened.map(({ focused }) => focused),
    [1, 1, 1],
  );

  // The window failed to open, and the user has opened another one for the same host.
  save([{ host: 'c' }]);
  const restore = new SshWindowRestore(file);
  await restore.restore(() => {
    throw new Error('no display');
  });
  // Tracking c removes the pending c with its one miss, so the saved entry has no `misses`.
  restore.track(open(), { host: 'c' });
  restore.freeze();
  assert.deepEqual(saved(), [{ host: 'c', bounds: BOUNDS }]);
});

test('a damaged file opens at most twenty windows', async () => {
  const hosts = Array.from({ length: 25 }, (_, number) => ({ host: `box${number}` }));
  const odd = [null, {}, { host: '-oProxyCommand=x' }, { host: 'a', configFile: 7 }];
  const cases: [write: () => void, count: number][] = [
    [() => writeFileSync(file, '{'), 0],
    [() => save(hosts, 2), 0],
    [() => save(odd), 0],
    [() => save(hosts), 20],
  ];
  // Of the 25 hosts, the last 20 are kept, box5 to box24, as the end of the list had the focus
  // most recently.
  for (const [write, count] of cases) {
    write();
    opened = [];
    await new SshWindowRestore(file).restore(open, { focus: false });
    assert.equal(opened.length, count);
  }
  assert.equal(opened.at(-1)?.focused, 0);
});
