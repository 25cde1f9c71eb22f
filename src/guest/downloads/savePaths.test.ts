/*
 * Checks the choice of save paths on a real disk. The tests that need folders first point the
 * environment at a new home, then lay out files, links and folders in it, and compare the paths
 * they are given. Reserved paths live in one set for the whole process, so a target that isn't
 * released stays taken for later calls. New homes keep the tests out of each other's reservations.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { getAppStoragePath } from '../../util/paths.ts';
import { HUMAN_DOWNLOAD_DIR_STORAGE_KEY } from './humanFolder.ts';
import { reservationKey, resolveSynchronousDownloadTarget } from './savePaths.ts';

/**
 * Read before `freshHome` changes TMPDIR. Read later, it would name the `tmp` inside an earlier
 * test's home, which is gone by then.
 */
const temporary = tmpdir();

/** An empty home folder for one test. */
function freshHome(t: TestContext): string {
  const home = mkdtempSync(join(temporary, 'save-paths-'));
  Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: home, TMPDIR: join(home, 'tmp') });
  t.after(() => rmSync(home, { recursive: true }));
  return home;
}

test('a download gets another name if a file, a broken link or a running download has its own', (t) => {
  const folder = join(freshHome(t), 'brain', 'a', 'scratch');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'a.txt'), '');
  symlinkSync('/nowhere', join(folder, 'a_1.txt'));
  // Neither target's file is ever written, so only the reservation of `a_2.txt` moves the second
  // download on to `a_3.txt`.
  const targets = [0, 1].map(() => resolveSynchronousDownloadTarget(folder, 'a.txt'));
  assert.deepEqual(
    targets.map((target) => target?.savePath),
    [join(folder, 'a_2.txt'), join(folder, 'a_3.txt')],
  );
  targets[0]?.release();
  const next = resolveSynchronousDownloadTarget(folder, 'a.txt');
  // Another download has the path now.
  targets[0]?.release();
  // The second release above must do nothing, or this call would get `a_2.txt` as well. `a_3.txt`
  // is still held by `targets[1]`, which leaves `a_4.txt`.
  const paths = [next, resolveSynchronousDownloadTarget(folder, 'a.txt')];
  assert.deepEqual(
    paths.map((target) => target?.savePath),
    [join(folder, 'a_2.txt'), join(folder, 'a_4.txt')],
  );
});

test('two downloads never get names that the file system takes for the same', () => {
  // One path writes é as a letter with a combining accent, the other as a single character, and
  // their case differs too.
  const same = (platform: NodeJS.Platform) =>
    reservationKey('/a/Re\u0301sume.pdf', platform) ===
    reservationKey('/a/r\u00E9sume.PDF', platform);
  assert.deepEqual([same('darwin'), same('win32'), same('linux')], [true, true, false]);
});

test('a download gets a name from the time when all numbered ones exist', (t) => {
  const folder = join(freshHome(t), 'brain', 'a', 'scratch');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'a'), '');
  // With `a` itself, the 999 numbered names are taken, so only the name from the clock is left.
  // The clock stands still, so the second search finds that one reserved and gets null.
  for (let count = 1; count < 1000; count++) writeFileSync(join(folder, `a_${count}`), '');
  t.mock.timers.enable({ apis: ['Date'], now: 1_700_000_000_000 });
  const find = () => resolveSynchronousDownloadTarget(folder, 'a');
  assert.equal(find()?.savePath, join(folder, 'a_1700000000000'));
  assert.equal(find(), null);
});

test('nothing is saved to an agent’s folder that has been replaced by a link', (t) => {
  const home = freshHome(t);
  const elsewhere = join(home, 'elsewhere');
  mkdirSync(join(elsewhere, 'a', 'scratch'), { recursive: true });
  // The linked folder holds `a/scratch` too, so the path leads to a real folder and only the look
  // at each level shows the link.
  symlinkSync(elsewhere, join(home, 'brain'));
  const folder = join(home, 'brain', 'a', 'scratch');
  assert.equal(resolveSynchronousDownloadTarget(folder, 'a.txt'), null);
  assert.equal(existsSync(join(home, 'Downloads')), false);
});

test('the user’s downloads go to the first folder that can be written to', (t) => {
  const home = freshHome(t);
  const chosen = join(home, 'chosen');
  mkdirSync(join(getAppStoragePath(), '..'), { recursive: true });
  const choose = (folder: string) =>
    writeFileSync(
      getAppStoragePath(),
      JSON.stringify({ [HUMAN_DOWNLOAD_DIR_STORAGE_KEY]: folder }),
    );
  // Releases at once, so that repeated calls get the same unnumbered name, which the pattern then
  // cuts off.
  const folderOf = () => {
    const target = resolveSynchronousDownloadTarget(undefined, '书: a.txt');
    target?.release();
    return target?.savePath.replace(/[/\\]书_ a\.txt$/, '').slice(home.length + 1);
  };
  // A folder that exists, but can't be written to.
  choose('/proc');
  assert.equal(folderOf(), 'Downloads');
  // The separator at the end must not count: the folder is compared with `dirname` of the save
  // path, which has none.
  choose(`${chosen}/`);
  // The user's choice, on a disk that isn't connected.
  assert.equal(folderOf(), 'Downloads');
  assert.equal(existsSync(chosen), false);
  mkdirSync(chosen);
  assert.equal(folderOf(), 'chosen');
  // With files in the place of both folders, only the temporary folder is left.
  for (const folder of [chosen, join(home, 'Downloads')]) {
    rmSync(folder, { recursive: true });
    writeFileSync(folder, '');
  }
  const suffix = process.getuid ? `-${process.getuid()}` : '';
  const ownTemporary = join('tmp', `quorvane-browser-downloads${suffix}`);
  assert.equal(folderOf(), ownTemporary);
  rmSync(join(home, ownTemporary), { recursive: true });
  // The link leads to a writable folder of the same user, yet it is refused, and no further folder
  // is tried.
  mkdirSync(chosen.concat('2'));
  symlinkSync(chosen.concat('2'), join(home, ownTemporary));
  assert.equal(folderOf(), undefined);
});
