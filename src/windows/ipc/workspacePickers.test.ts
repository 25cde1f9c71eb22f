/*
 * Runs the folder handler with a distribution active and answers its dialog in code, to check the
 * start folder, the returned paths and the messages.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { errorBoxes, openBoxes, openFileDialogs } from '../../../shell/testing/index.ts';
import { until } from '../../../test/until.ts';
import { setActiveWslDistro } from '../../languageServer/wsl/distros.ts';
import { workspaceHandlers } from './workspacePickers.ts';

test('in WSL, the user chooses folders of the distribution, and pages get their paths there', async () => {
  process.env.SystemRoot = join(import.meta.dirname, '../../../standins/wsl');
  process.env.HUB_STANDIN_WSL_HOME = '/home/me';
  setActiveWslDistro('Ubuntu');
  // Not awaited yet, since it settles only once the dialog has been answered below.
  const chosen = workspaceHandlers['dialog:open-workspaces']?.({} as never);
  const dialog = await until('the dialog', () => openFileDialogs[0]);
  assert.equal(dialog.options.defaultPath, '\\\\wsl.localhost\\Ubuntu\\home\\me');
  // The first folder becomes /mnt/c/work with a warning, the one of Debian only causes an error
  // box, and that of Ubuntu loses its share prefix.
  dialog.choose(['C:\\work', '\\\\wsl$\\Debian\\home', '\\\\wsl$\\Ubuntu\\home\\me\\it']);
  assert.deepEqual(await chosen, ['/mnt/c/work', '/home/me/it']);
  assert.deepEqual(
    [errorBoxes.map(({ title }) => title), openBoxes.map(({ options }) => options.message)],
    [['Cannot open folder'], ['Folder is on the Windows filesystem']],
  );
});
