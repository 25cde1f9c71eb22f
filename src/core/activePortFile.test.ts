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

const SOMEBODY_ELSE = 12345;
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

test('others lose their access, and nobody gains any', () => {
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

test('a stale file goes, except on Windows, and a missing one is no error', () => {
  removeStaleActivePortFile(file, 'win32');
  assert.equal(existsSync(file), true);
  removeStaleActivePortFile(file);
  assert.equal(existsSync(file), false);
  removeStaleActivePortFile(file);
  tightenActivePortPermissions(dir, file);
});

test("somebody else's file is left alone", needsRoot, () => {
  chmodSync(file, 0o644);
  lchownSync(file, SOMEBODY_ELSE, SOMEBODY_ELSE);
  tightenActivePortPermissions(dir, file);
  removeStaleActivePortFile(file);
  assert.deepEqual(modes(), ['700', '644']);
});

test('the owner of a link decides whether it goes, not the owner of its target', needsRoot, () => {
  const target = join(dir, 'target');
  writeFileSync(target, '');
  lchownSync(target, SOMEBODY_ELSE, SOMEBODY_ELSE);
  rmSync(file);
  symlinkSync(target, file);
  removeStaleActivePortFile(file);
  assert.equal(lstatSync(file, { throwIfNoEntry: false }), undefined);
  assert.equal(existsSync(target), true);
});
