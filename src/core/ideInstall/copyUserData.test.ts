import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

const posix = { skip: process.platform === 'win32' && 'a POSIX shell sets the limit' };

test('data that lies behind a link is copied whole or not at all', posix, (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ide-data-'));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  const inDir = (name: string) => join(dir, name);
  mkdirSync(inDir('elsewhere'));
  symlinkSync('elsewhere', inDir('data'));
  for (const name of ['a', 'b', 'c']) writeFileSync(inDir(`elsewhere/${name}`), 'small');

  const module = import.meta.resolve('./copyUserData.ts');
  const script = `(await import(process.argv[1])).copyUserData('data', process.argv[2])`;
  /** In a process that can write no more than 32 blocks into a file, as if the disk were full. */
  const copyTo = (name: string) => {
    const node = [process.execPath, '--input-type=module', '-e', `await ${script}`, module, name];
    const args = ['-c', 'ulimit -f 32; exec "$@"', 'sh', ...node];
    execFileSync('sh', args, { cwd: dir, stdio: 'pipe' });
  };
  copyTo('backup');
  writeFileSync(inDir('data/b'), 'x'.repeat(100_000));
  assert.equal(readFileSync(inDir('backup/b'), 'utf8'), 'small');
  assert.throws(() => copyTo('half'), /EFBIG/);
  assert.deepEqual(readdirSync(dir).sort(), ['backup', 'data', 'elsewhere']);
});
