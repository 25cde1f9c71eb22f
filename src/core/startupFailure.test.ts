import assert from 'node:assert/strict';
import fs, { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { requireWritableFolder } from './startupFailure.ts';

test('a scanner that holds the first file ends no start', (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'start-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const exit = t.mock.method(process, 'exit', () => {});
  t.mock.method(console, 'error', () => {});
  const held = t.mock.method(fs, 'rmSync', () => {
    throw Object.assign(new Error('held'), { code: 'EBUSY' });
  });
  syncBuiltinESMExports();
  requireWritableFolder(join(dir, 'data'));
  held.mock.restore();
  syncBuiltinESMExports();
  assert.equal(exit.mock.callCount(), 0);
  assert.ok(existsSync(join(dir, 'data', '.probe')));
  requireWritableFolder(join(dir, 'data'));
  assert.ok(!existsSync(join(dir, 'data', '.probe')));
});
