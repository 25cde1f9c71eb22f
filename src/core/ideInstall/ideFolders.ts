import { homedir } from 'node:os';
import { join } from 'node:path';

const familyDir = join(homedir(), '.ostrel');

/** Editor data of the older product, which included the IDE. */
export const IDE_OLD_DATA_DIR = join(familyDir, 'velmora');
/** Editor data of the separate IDE. */
export const IDE_NEW_DATA_DIR = join(familyDir, 'velmora-ide');
/** Backup of the older product's editor data. */
export const IDE_BACKUP_DATA_DIR = join(familyDir, 'velmora-backup');

/** The bundle, program or folder of the installed separate IDE, depending on the platform. */
export function getIdeInstallPath(): string {
  const home = homedir();
  switch (process.platform) {
    case 'darwin':
      return '/Applications/Velmora IDE.app';
    case 'win32': {
      const localData = process.env.LOCALAPPDATA || join(home, 'AppData', 'Local');
      return join(localData, 'Programs', 'Velmora IDE', 'Velmora IDE.exe');
    }
    case 'linux':
      return join(home, '.local', 'share', 'velmora-ide');
    default:
      return join(home, 'velmora-ide');
  }
}
