/*
 * Runs `copyUserData` against real folders in the temporary directory, and each test deletes its
 * own folder afterwards. The first test copies in a child process, because a file size limit can't
 * be lifted again for the test process itself. The others replace functions of the shared
 * `plainFs` object, which works because the copying code looks them up on that object at each
 * call. They use this to make single files fail, vanish or be counted while the copy is running.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { copyUserData, isHalfCopied } from './copyUserData.ts';
import { plainFs } from './plainFs.ts';

const posix = { skip: process.platform === 'win32' && 'a POSIX shell sets the limit' };

test('a data folder behind a symbolic link is copied completely or not at all', posix, (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ide-data-'));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  const inDir = (name: string) => join(dir, name);
  mkdirSync(inDir('elsewhere'));
  // The target is relative, so it is resolved from the folder that holds the link.
  symlinkSync('elsewhere', inDir('data'));
  for (const name of ['a', 'b', 'c']) writeFileSync(inDir(`elsewhere/${name}`), 'small');

  const module = import.meta.resolve('./copyUserData.ts');
  const register = import.meta.resolve('../../../shell/register.ts');
  // With `-e` there is no script path in `process.argv`, so index 1 is the module's URL and index
  // 2 the name of the copy.
  const script = `(await import(process.argv[1])).copyUserData('data', process.argv[2])`;
  /** Copies in a process that can write only 32 blocks into a file, as if the disk were full. */
  const copyTo = (name: string) => {
    const options = ['--import', register, '--input-type=module', '-e', `await ${script}`];
    const node = [process.execPath, ...options, module, name];
    // The second `sh` only fills `$0`; `"$@"` is then the Node command, which inherits the limit
    // through `exec`.
    const args = ['-c', 'ulimit -f 32; exec "$@"', 'sh', ...node];
    execFileSync('sh', args, { cwd: dir, stdio: 'pipe' });
  };
  copyTo('backup');
  writeFileSync(inDir('data/b'), 'x'.repeat(100_000));
  // The change went through the link into `elsewhere`. A backup that was itself a link would show
  // it here.
  assert.equal(readFileSync(inDir('backup/b'), 'utf8'), 'small');
  // 100,000 bytes exceed the limit. The child's error output is piped, so its error code becomes
  // part of the message that is matched.
  assert.throws(() => copyTo('half'), /EFBIG/);
  assert.deepEqual(readdirSync(dir).sort(), ['backup', 'data', 'elsewhere']);
});

test("files that can't be read or are replaced meanwhile don't stop the copy of the others", async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ide-data-'));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  const [source, destination] = [join(dir, 'data'), join(dir, 'copy')];
  mkdirSync(join(source, 'deep'), { recursive: true });
  for (const name of ['a', 'deep/locked', 'deep/new', 'z']) writeFileSync(join(source, name), name);
  // Taken before the mock is set, or the mock would call itself.
  const { copyFile } = plainFs;
  const warn = t.mock.method(console, 'warn', () => {});
  t.mock.method(console, 'log', () => {});
  t.mock.method(plainFs, 'copyFile', async (path: Buffer, to: Buffer) => {
    const from = String(path);
    // Permissions would not keep the file from a test that runs as root.
    if (from.endsWith('locked')) throw Object.assign(new Error(from), { code: 'EACCES' });
    // The folder is already listed, so copying the old name fails with ENOENT. That makes
    // `copyFolder` read `deep` a second time, where it finds `old`.
    if (from.endsWith('new')) renameSync(from, join(source, 'deep/old'));
    await copyFile(from, to);
  });
  await copyUserData(source, destination);
  const whole = ['a', 'deep', 'deep/old', 'z'];
  assert.deepEqual(readdirSync(destination, { recursive: true }).sort(), whole);
  assert.match(warn.mock.calls[0]?.arguments[0], /Skipped: .*locked$/);

  mkdirSync(join(dir, 'next.partial'));
  writeFileSync(join(dir, 'next.partial', 'half'), '');
  // Removing the leftover must delete this link without following it, or `deep` would lose its
  // files and be missing from the second copy.
  symlinkSync(join(source, 'deep'), join(dir, 'next.partial', 'link'));
  assert.ok(isHalfCopied(join(dir, 'next')));
  await copyUserData(source, join(dir, 'next'));
  assert.deepEqual(readdirSync(join(dir, 'next'), { recursive: true }).sort(), whole);
  assert.ok(!isHalfCopied(join(dir, 'next')));
});

const anyName = { skip: process.platform !== 'linux' && 'names are Unicode' };

test(
  'files with names that are no UTF-8 are copied, and deep folders are read only once',
  anyName,
  async (t) => {
    const dir = mkdtempSync(join(tmpdir(), 'ide-data-'));
    t.after(() => rmSync(dir, { recursive: true, force: true }));
    t.mock.method(console, 'log', () => {});
    // As Latin-1 the last letter is the single byte 0xE9, which is not valid UTF-8 at the end of a
    // name. Reading the name as a string would lose it.
    const odd = Buffer.from('caf\xe9', 'latin1');
    const deep = 'data/1/2/3/4/5/6';
    mkdirSync(join(dir, deep), { recursive: true });
    for (let folder = deep; folder !== '.'; folder = dirname(folder)) {
      writeFileSync(Buffer.concat([Buffer.from(join(dir, folder, '/')), odd]), folder);
    }
    // A file that is always gone when it is copied.
    const lstat = t.mock.method(plainFs, 'lstat', async (path: Buffer) => {
      if (String(path).endsWith('gone')) throw Object.assign(new Error(), { code: 'ENOENT' });
      return lstatSync(path);
    });
    for (let folder = deep; folder !== '.'; folder = dirname(folder)) {
      // The files must exist to be listed; only looking at them fails, so each of the seven
      // folders is read the full three times.
      writeFileSync(join(dir, folder, 'gone'), '');
    }
    await copyUserData(join(dir, 'data'), join(dir, 'copy'));
    const copied = readFileSync(Buffer.concat([Buffer.from(join(dir, 'copy/1/2/3/4/5/6/')), odd]));
    assert.equal(String(copied), deep);
    // Folders that are done are remembered, which gives 63 looks here. Otherwise each pass would
    // repeat all passes below it, and the deepest folder would be read 3^7 = 2187 times.
    assert.ok(lstat.mock.callCount() < 100, `${lstat.mock.callCount()} looks`);
  },
);
