/*
 * Makes real folders below a temporary root and steers the search through `XDG_RUNTIME_DIR` and
 * the user data argument, which is tried last.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { restoreEnvironment } from '../../test/environment.ts';
import { checkPrivate, makePrivateDir, removeLeftoverPrivateDirs } from './privateDir.ts';

restoreEnvironment();

test('a private folder is made in the first place that fits, otherwise the error names all places', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'private-'));
  t.after(() => rmSync(root, { recursive: true }));
  const [open, own, link] = ['open', 'own', 'link'].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ];
  mkdirSync(open);
  // `mkdirSync` would apply the umask to a mode, so it is set afterwards. The sticky bit doesn't
  // help: 0o1777 & 0o022 isn't zero, so the folder is refused.
  chmodSync(open, 0o1777);
  mkdirSync(own, 0o700);
  symlinkSync(own, link);

  process.env.XDG_RUNTIME_DIR = open;
  const made = await makePrivateDir(link, 'test', () => undefined);
  // The link is resolved first, so the new folder is in its target.
  assert.equal(dirname(made), own);
  assert.equal(statSync(made).mode & 0o777, 0o700);

  const misfit = (path: string) => {
    // The six X's stand for the random characters of `mkdtemp`, so a length limit can be tested
    // before the folder exists.
    assert.equal(path.length, made.length);
    return 'not today';
  };
  await assert.rejects(makePrivateDir(link, 'test', misfit), {
    code: 'UNKNOWN',
    message: `Can't test: no private folder to use (${open}: others can write to it; ${link}: not today).`,
  });
  assert.equal((await checkPrivate('runtime')).why, 'not an absolute path');
  assert.equal((await checkPrivate(join(root, 'none'))).why, 'missing, or not a folder');
});

test('folders that a crash has left are removed, and no others', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'private-'));
  t.after(() => rmSync(userData, { recursive: true }));
  delete process.env.XDG_RUNTIME_DIR;
  // No process has so high an id. That of an ended one could be given to the next.
  const ended = 2 ** 31 - 1;
  // The parent process is still running, so its folder stays; `bin` has no process id in its name
  // and is skipped.
  const names = [`vmr-ssh-${ended}-abcdef`, `vmr-ssh-${process.ppid}-abcdef`, 'bin'];
  for (const name of names) mkdirSync(join(userData, name, 'config'), { recursive: true });
  await removeLeftoverPrivateDirs(userData);
  // Sorted on both sides, as the order of a folder's entries isn't guaranteed.
  assert.deepEqual(readdirSync(userData).toSorted(), names.slice(1).toSorted());
});
