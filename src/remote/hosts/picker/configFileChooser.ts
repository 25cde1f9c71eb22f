import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type BaseWindow, dialog } from 'electron';
import { showBox } from '../../../windows/showBox.ts';
import { RemoteError } from '../../errors/remoteError.ts';
import { configRefusedSheet } from '../../questions/sheets.ts';
import { resolveSshConfigFile } from '../../sshConfig/chosenFile.ts';
import { accountHome } from '../../sshConfig/configHosts.ts';
import { sshConfigFileProblem } from '../../sshConfig/fileProblem.ts';

const CHOOSE_ANOTHER_BUTTON = 0;

/** Without a file it is the user's usual one. */
type ChosenConfigFile = { configFile?: string };

interface Refusal {
  message: string;
  detail: string;
}

/**
 * Lets the user choose a configuration for ssh. What ssh would refuse later is refused here, while they
 * can still choose another. Null when they have chosen none.
 */
export async function chooseConfigFile(parent: BaseWindow): Promise<ChosenConfigFile | null> {
  const usual = join(accountHome(), '.ssh');
  let defaultPath = existsSync(usual) ? usual : accountHome();
  for (;;) {
    const { filePaths } = await dialog.showOpenDialog(parent, {
      title: 'Choose an SSH config file',
      defaultPath,
      properties: ['openFile', 'showHiddenFiles'],
    });
    const [path] = filePaths;
    if (!path) return null;
    const checked = await check(path);
    if (parent.isDestroyed()) return null;
    if (!('message' in checked)) return checked;
    const sheet = configRefusedSheet(checked.message, checked.detail);
    const pressed = await showBox(parent, sheet);
    if (pressed !== CHOOSE_ANOTHER_BUTTON || parent.isDestroyed()) return null;
    defaultPath = dirname(path);
  }
}

async function check(path: string): Promise<ChosenConfigFile | Refusal> {
  const name = basename(path);
  const problem = await sshConfigFileProblem(path);
  if (problem) {
    const { what, why, fix } = problem;
    return {
      message: `${name} ${what}`,
      detail: `${why[0]?.toUpperCase()}${why.slice(1)}. ${fix}`,
    };
  }
  try {
    const configFile = await resolveSshConfigFile(path);
    return configFile === undefined ? {} : { configFile };
  } catch (error) {
    if (!(error instanceof RemoteError)) throw error;
    return { message: `${name} can't be the SSH config file`, detail: error.message };
  }
}
