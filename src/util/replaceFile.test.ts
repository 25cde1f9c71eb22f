import assert from 'node:assert/strict';
import fs, { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { replaceFileSync } from './replaceFile.ts';

test('a file that another program keeps open on Windows is overwritten', (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'replace-'));
  const refuse = t.mock.method(fs, 'renameSync', () => {
    throw Object.assign(new Error('held open'), { code: 'EPERM' });
  });
  syncBuiltinESMExports();
  t.after(() => {
    refuse.mock.restore();
    syncBuiltinESMExports();
    rmSync(dir, { recursive: true });
  });
  replaceFileSync(join(dir, 'state'), 'new');
  assert.equal(refuse.mock.callCount(), 1);
  assert.equal(readFileSync(join(dir, 'state'), 'utf8'), 'new');
  assert.deepEqual(readdirSync(dir), ['state']);
});
