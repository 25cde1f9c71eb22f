import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type BaseWindow, dialog } from 'electron';
import { showBox } from '../../../windows/showBox.ts';
import { RemoteError } from '../../errors/remoteError.ts';
import { configRefusedSheet } from '../../questions/sheets.ts';
import { resolveSshConfigFile } from '../../sshConfig/chosenFile.ts';
import { accountHome } from '../../sshConfig/configHosts.ts';
import { sshConfigFileProblem } from '../../sshConfig/fileProblem.ts';

/** Index of "Choose Another File…" in the box's buttons. */
const CHOOSE_ANOTHER_BUTTON = 0;

/** No file stands for the usual `~/.ssh/config`. */
type ChosenConfigFile = { configFile?: string };

/** Texts that tell why a file can't be used. */
interface Refusal {
  message: string;
  detail: string;
}

/**
 * Lets the user choose a config file for ssh. Files that ssh would reject are refused here, and the user can choose
 * another. Null if the user cancels.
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
