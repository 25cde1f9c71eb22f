import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const MAC_EXECUTABLE = 'Applications/Spirel.app/Contents/MacOS/Spirel';
const LINUX_EXECUTABLES = ['/opt/spirel/spirel', '/usr/bin/spirel-stable', '/usr/bin/spirel'];

/** Paths where the stable version of the user's browser may be installed, the likeliest first. */
export function officialSpirelCandidates(
  platform: NodeJS.Platform = process.platform,
  home = homedir(),
): string[] {
  if (platform === 'darwin') return [join('/', MAC_EXECUTABLE), join(home, MAC_EXECUTABLE)];
  // On Windows a child process can't be given the two further pipes for the DevTools protocol.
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
