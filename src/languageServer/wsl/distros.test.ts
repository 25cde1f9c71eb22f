/*
 * Checks the filtered list of distributions and the file that keeps the user's choice between
 * starts. Reading that file must give an empty name for whatever cannot be used.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { listWslDistros, persistWslDistro, readPersistedWslDistro } from './distros.ts';

const dir = mkdtempSync(join(tmpdir(), 'wsl-distros-'));
after(() => rmSync(dir, { recursive: true }));
// The path of wsl.exe is built from this variable at each call, so setting it after the imports is
// early enough.
process.env.SystemRoot = join(import.meta.dirname, '../../../standins/wsl');

test("only WSL 2 distributions that aren't a container tool's are offered", async () => {
  assert.deepEqual(await listWslDistros(), [{ isDefault: true, name: 'Ubuntu', version: 2 }]);
});

test('the distribution for the next start is saved, and a damaged file means none', () => {
  const file = join(dir, 'wsl_state.json');
  persistWslDistro(file, 'Ubuntu');
  assert.equal(readFileSync(file, 'utf8'), '{"distro":"Ubuntu"}');
  assert.equal(readPersistedWslDistro(file), 'Ubuntu');
  // These fail at different points: reading a property of null, the check for a string, and
  // parsing.
  for (const text of ['null', '{"distro":7}', '{']) {
    writeFileSync(file, text);
    assert.equal(readPersistedWslDistro(file), '', text);
  }
  assert.equal(readPersistedWslDistro(join(dir, 'none')), '');
});
