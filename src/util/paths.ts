import { homedir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { isDevelopmentHost } from './edition.ts';

export const LS_LOG_FILE_NAME = 'language_server.log';

const familyDir = () => join(homedir(), '.ostrel');
const inUserData = (name: string) => join(app.getPath('userData'), name);

/** Name of the language server's data folder: development runs never touch a user's own data. */
export function getAppDataDirName(name = app.getName(), development = isDevelopmentHost()): string {
  return development ? 'quorvane-dev' : name.toLowerCase().replace(/\s/g, '');
}

export const getAppDataDir = () => join(familyDir(), getAppDataDirName());
/** The family's settings file: JSON, whatever its operation's name suggests. */
export const getSettingsPbPath = () => join(familyDir(), 'config', 'config.json');
export const getAppStoragePath = () => inUserData('app_storage.json');
export const getWindowStatePath = () => inUserData('window_state.json');
/** Holds the WSL distribution that the next start runs in. */
export const getWslStatePath = () => inUserData('wsl_state.json');
/** The SSH windows to open again at the next start. */
export const getSshWindowsPath = () => inUserData('ssh_windows.json');
export const getActivePortFilePath = () => inUserData('DevToolsActivePort');
export const getLsLogPath = () => join(app.getPath('logs'), LS_LOG_FILE_NAME);

/** The bundled file of a script that runs inside a page. */
export const getPageScriptPath = (name: string) =>
  join(app.getAppPath(), 'dist', 'pages', `${name}.page.js`);
