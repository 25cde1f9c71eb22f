/*
 * Checks which path is chosen as a temporary folder fills up, and how the build number is read
 * from a real process. The assertions of the first test depend on their order, as each relies on
 * the files written before it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { standinEnvironment } from '../../standins/languageServer/environment.ts';
import { findLsBinary, getLsCL } from './lsBinary.ts';

const dir = mkdtempSync(join(tmpdir(), 'ls-binary-'));
after(() => rmSync(dir, { recursive: true }));

test('a packaged build uses its own server, and only a run from the sources can name another', () => {
  const app = { resourcesDir: dir, projectDir: '/project' };
  const env = { PARLUNE_LANGUAGE_SERVER_BIN: '/own' };
  mkdirSync(join(dir, 'bin'));
  // A fixed platform keeps `.exe` out of the expected names when the tests run on Windows.
  const find = (isPackaged: boolean, named: NodeJS.ProcessEnv) =>
    findLsBinary({ ...app, isPackaged }, named, 'linux');
  // With neither file there, the current name is given, although nothing exists at that path.
  assert.equal(find(true, env), join(dir, 'bin/quorvane-ls'));
  writeFileSync(join(dir, 'bin/language_server'), '');
  // Only the former name exists now, so it is used. Once both exist, the current one wins again.
  assert.equal(find(true, env), join(dir, 'bin/language_server'));
  writeFileSync(join(dir, 'bin/quorvane-ls'), '');
  assert.equal(find(true, env), join(dir, 'bin/quorvane-ls'));
  assert.equal(find(false, env), '/own');
  assert.equal(find(false, { PARLUNE_LANGUAGE_SERVER_BIN: '' }), '/project/bin/quorvane-ls');
});

test('the build number comes from the executable, and is empty if that fails', async (t) => {
  const error = t.mock.method(console, 'error', () => {});
  assert.match(await getLsCL(standinEnvironment().PARLUNE_LANGUAGE_SERVER_BIN ?? ''), /^\d+$/);
  // Starting a missing file rejects inside `getLsCL`, which logs the error and gives an empty
  // string.
  assert.equal(await getLsCL(join(dir, 'missing')), '');
  assert.equal(error.mock.calls[0]?.arguments[0], 'Failed to get LS stamp:');
});
