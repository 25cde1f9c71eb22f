/*
 * Installs a server through the real shell script and looks at the files that it leaves. The home
 * folder of the distribution is a temporary folder, so `binDir` shows from outside what the script
 * did inside. The tests share that folder and use different versions to stay apart.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { buildInstallScript, ensureServerInstalled } from './install.ts';
import { execWsl, wslShellArgs } from './tool.ts';

const dir = mkdtempSync(join(tmpdir(), 'wsl-install-'));
const binDir = join(dir, '.quorvane-server/bin/1.0.0');
after(() => rmSync(dir, { recursive: true }));
process.env.SystemRoot = join(import.meta.dirname, '../../../standins/wsl');
process.env.HUB_STANDIN_WSL_HOME = dir;

test('the server is installed once, and is executable', async () => {
  const source = join(dir, 'source');
  // The padding makes the file about 1 MB, more than a pipe usually holds at once, so the transfer
  // takes several writes. It sits in a shell comment, and the file still runs.
  writeFileSync(source, `#!/bin/sh\necho installed\n#${'x'.repeat(1_000_000)}`);
  process.env.VELMORA_WSL_LS_PATH = source;
  const statuses: string[] = [];
  const install = () => ensureServerInstalled('Ubuntu', '1.0.0', false, (s) => statuses.push(s));
  const path = await install();
  assert.equal(path, '$HOME/.quorvane-server/bin/1.0.0/language_server');
  // `$HOME` is still unexpanded in the path. The double quotes let the distribution's sh expand
  // it.
  assert.equal(await execWsl(wslShellArgs('Ubuntu', `exec "${path}"`)), 'installed\n');
  // No partial file may remain beside the final one.
  assert.deepEqual(readdirSync(binDir), ['language_server']);

  // A second install that read its source would now throw, so its success and the unchanged
  // statuses show that the installed copy was found first.
  process.env.VELMORA_WSL_LS_PATH = '/missing';
  await install();
  assert.deepEqual(statuses, ['Downloading the Quorvane binary…', 'Installing into Ubuntu…']);
  await assert.rejects(ensureServerInstalled('Ubuntu', '2.0.0', false), {
    message: 'VELMORA_WSL_LS_PATH does not exist: /missing',
  });
});

test('an incomplete transfer installs nothing', () => {
  const script = buildInstallScript('3.0.0', '0'.repeat(64));
  const env = { ...process.env, HOME: dir };
  // The digest check fails on these three bytes, `set -e` ends the script before `mv`, and the
  // exit trap deletes the partial file. The folder itself remains, but empty.
  assert.throws(() => execFileSync('sh', ['-c', script], { env, input: 'cut', stdio: 'pipe' }));
  assert.deepEqual(readdirSync(join(binDir, '../3.0.0')), []);
});
