import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  lchownSync,
  lstatSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { removeStaleActivePortFile, tightenActivePortPermissions } from './activePortFile.ts';

const OTHER_USER = 12345;
const needsRoot = { skip: process.getuid?.() !== 0 && 'only root can give files away' };

let dir: string;
let file: string;
const modes = () => [dir, file].map((path) => (statSync(path).mode & 0o777).toString(8));

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'active-port-'));
  file = join(dir, 'DevToolsActivePort');
  writeFileSync(file, '9222\n/devtools/browser/secret');
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test('other users of the computer lose their access to the file, and none gains any', () => {
  for (const [before, after] of [
    [
      [0o755, 0o644],
      ['700', '600'],
    ],
    [
      [0o500, 0o400],
      ['500', '400'],
    ],
  ] as const) {
    chmodSync(dir, before[0]);
    chmodSync(file, before[1]);
    tightenActivePortPermissions(dir, file, 'win32');
    assert.deepEqual(
      modes(),
      before.map((mode) => mode.toString(8)),
    );
    tightenActivePortPermissions(dir, file, 'linux');
    assert.deepEqual(modes(), after);
  }
  chmodSync(dir, 0o700);
});

test('a stale file is removed, except on Windows, and a missing one is no error', () => {
  removeStaleActivePortFile(file, 'win32');
  assert.equal(existsSync(file), true);
  removeStaleActivePortFile(file);
  assert.equal(existsSync(file), false);
  removeStaleActivePortFile(file);
  tightenActivePortPermissions(dir, file);
});

test("another user's file is left alone", needsRoot, () => {
  chmodSync(file, 0o644);
  lchownSync(file, OTHER_USER, OTHER_USER);
  tightenActivePortPermissions(dir, file);
  removeStaleActivePortFile(file);
  assert.deepEqual(modes(), ['700', '644']);
});

test('a symbolic link is removed if the user owns it, whoever owns its target', needsRoot, () => {
  const target = join(dir, 'target');
  writeFileSync(target, '');
  lchownSync(target, OTHER_USER, OTHER_USER);
  rmSync(file);
  symlinkSync(target, file);
  removeStaleActivePortFile(file);
  assert.equal(lstatSync(file, { throwIfNoEntry: false }), undefined);
  assert.equal(existsSync(target), true);
});
