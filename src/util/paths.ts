import { homedir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { isDevelopmentHost } from './edition.ts';

export const LS_LOG_FILE_NAME = 'language_server.log';

const familyDir = () => join(homedir(), '.ostrel');
const inUserData = (name: string) => join(app.getPath('userData'), name);

/** Name of the language server's data folder. Development runs have their own, to spare the user's data. */
export function getAppDataDirName(): string {
  return isDevelopmentHost() ? 'quorvane-dev' : app.getName().toLowerCase().replace(/\s/g, '');
}

export const getAppDataDir = () => join(familyDir(), getAppDataDirName());
/** The settings file that all products of the family share. It holds JSON, whatever this function's name suggests. */
export const getSettingsPbPath = () => join(familyDir(), 'config', 'config.json');
export const getAppStoragePath = () => inUserData('app_storage.json');
export const getWindowStatePath = () => inUserData('window_state.json');
/** The file that names the WSL distribution for the next start. */
export const getWslStatePath = () => inUserData('wsl_state.json');
/** The file that lists the SSH windows to open again at the next start. */
export const getSshWindowsPath = () => inUserData('ssh_windows.json');
export const getActivePortFilePath = () => inUserData('DevToolsActivePort');
export const getLsLogPath = () => join(app.getPath('logs'), LS_LOG_FILE_NAME);

/** Path of a bundled page script: `name` is its source file's name without `.page.ts`. */
export const getPageScriptPath = (name: string) =>
  join(app.getAppPath(), 'dist', 'pages', `${name}.page.js`);
