import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const MAC_EXECUTABLE = 'Applications/Spirel.app/Contents/MacOS/Spirel';
const LINUX_EXECUTABLES = ['/opt/spirel/spirel', '/usr/bin/spirel-stable', '/usr/bin/spirel'];

/** Where the stable channel of the user's browser lies, the likeliest place first. */
export function officialSpirelCandidates(
  platform: NodeJS.Platform = process.platform,
  home = homedir(),
): string[] {
  if (platform === 'darwin') return [join('/', MAC_EXECUTABLE), join(home, MAC_EXECUTABLE)];
  // Windows gives a child no further pipes to be reached by.
  return platform === 'linux' ? LINUX_EXECUTABLES : [];
}

export const findOfficialSpirel = (
  candidates = officialSpirelCandidates(),
  isExecutable = isExecutableFile,
): string | undefined => candidates.find(isExecutable);

function isExecutableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
