/*
 * Imitates a virus scanner that holds each file once it is written, then runs
 * `requireWritableFolder` twice, as two starts would.
 */
import assert from 'node:assert/strict';
import fs, { mkdtempSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { requireWritableFolder } from './startupFailure.ts';

test('a virus scanner that keeps the test file open stops neither this start nor the next', (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'start-'));
  const exit = t.mock.method(process, 'exit', () => {});
  t.mock.method(console, 'error', () => {});
  const held = new Set<unknown>();
  const busy = () => Object.assign(new Error('held'), { code: 'EBUSY' });
  const write = fs.writeFileSync;
  t.mock.method(fs, 'writeFileSync', (...args: Parameters<typeof write>) => {
    if (held.has(args[0])) throw busy();
    write(...args);
    held.add(args[0]);
  });
  t.mock.method(fs, 'rmSync', () => {
    throw busy();
  });
  // The tested module imports `fs` functions by name, and such bindings follow the mocks only
  // after this call.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    // Also gives this file its real `rmSync` back, which the next line needs.
    syncBuiltinESMExports();
    rmSync(dir, { recursive: true });
  });
  requireWritableFolder(dir);
  // Another process ID gives another probe name. With the same one, the write would meet the held
  // file and lead to an exit.
  t.mock.property(process, 'pid', process.pid + 1);
  requireWritableFolder(dir);
  assert.equal(held.size, 2);
  assert.equal(exit.mock.callCount(), 0);
});
