import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { restoreEnvironment } from '../../test/environment.ts';
import { checkPrivate, makePrivateDir } from './privateDir.ts';

restoreEnvironment();

const MINE = { recursive: true, mode: 0o700 };

test('a private folder is made in the first place that fits, or the error names each', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'private-'));
  t.after(() => rmSync(root, { recursive: true }));
  const [open, own, link] = ['open', 'own', 'link'].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ];
  mkdirSync(open);
  chmodSync(open, 0o1777);
  mkdirSync(own, 0o700);
  symlinkSync(own, link);

  const { pid: ended } = spawnSync('true');
  const leftover = join(own, `vmr-ssh-${ended}-abcdef`);
  const [others, alien] = [join(own, `vmr-ssh-${process.ppid}-abcdef`), join(own, 'other')];
  for (const folder of [leftover, others, alien]) mkdirSync(join(folder, 'config'), MINE);

  process.env.XDG_RUNTIME_DIR = open;
  const made = await makePrivateDir(link, 'test', () => undefined);
  assert.equal(dirname(made), own);
  assert.equal(statSync(made).mode & 0o777, 0o700);
  assert.deepEqual([leftover, others, alien].map(existsSync), [false, true, true]);

  const misfit = (path: string) => {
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
