/*
 * Checks calls of wsl.exe from start to end: what a failure reports and how values reach a script.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { getDistroHome } from './paths.ts';
import { execWsl, wslShellArgs } from './tool.ts';

process.env.SystemRoot = join(import.meta.dirname, '../../../standins/wsl');
process.env.HUB_STANDIN_WSL_HOME = '/home/me';

test('the error of a failed call holds the output of wsl.exe', async () => {
  await assert.rejects(execWsl(wslShellArgs('Debian', 'exit')), {
    message: /^wsl\.exe -d Debian .* failed: .*\nThere is no distribution with the supplied name\./,
  });
});

test('a script gets its arguments unchanged', async () => {
  // The value holds characters that sh would interpret inside a script's text. Passed as `$1` it
  // is plain data, so it must come back unchanged.
  const value = `it's "$HOME" \\ & more`;
  assert.equal(await execWsl(wslShellArgs('Ubuntu', 'printf %s "$1"', [value])), value);
  assert.equal(await getDistroHome('Ubuntu'), '/home/me');
});
