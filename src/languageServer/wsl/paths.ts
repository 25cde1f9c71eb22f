/*
 * Translates paths between Windows and a WSL distribution by their text alone, without looking
 * whether the folder exists. A Windows path is tried as a POSIX path, then as a network path into
 * a distribution, then as a path on a drive; what fits none of them is returned as an error, not
 * thrown. Only the lookup of the home folder runs a program in the distribution.
 */
import { execWsl, wslShellArgs } from './tool.ts';

const SLOW_FOLDER_WARNING =
  'This folder is on the Windows filesystem. Accessing it from WSL (via /mnt) can be slow — for best performance keep projects inside the WSL filesystem.';

/** A network path into a distribution. Older versions of Windows use `\\wsl$`. */
const DISTRO_PATH = /^\\\\wsl(?:\.localhost|\$)\\([^\\]+)(\\.*)?$/i;
/**
 * What follows the colon must begin with a slash. `C:work` is relative to the drive's current
 * folder and must not match.
 */
const DRIVE_PATH = /^([a-z]):([\\/].*)?$/i;

type DistroPath = { path: string; warning?: string } | { error: string };

/** Translates a path from a Windows folder dialog into the one that programs in the distribution use. */
export function windowsToDistroPath(windowsPath: string, distro: string): DistroPath {
  const path = windowsPath.trim();
  if (path.startsWith('/')) return { path };

  // For `\\wsl$\Ubuntu\home` the owner is `Ubuntu` and the folder `\home`. Without a match all
  // three stay undefined.
  const [inDistro, owner = '', folder] = DISTRO_PATH.exec(path) ?? [];
  if (inDistro) {
    if (owner.toLowerCase() === distro.toLowerCase()) return { path: toPosix(folder) };
    return {
      error: `This folder belongs to the WSL distro "${owner}", but this window is connected to "${distro}".`,
    };
  }
  const [onDrive, letter = '', rest] = DRIVE_PATH.exec(path) ?? [];
  if (onDrive) {
    return { path: `/mnt/${letter.toLowerCase()}${toPosix(rest)}`, warning: SLOW_FOLDER_WARNING };
  }
  return { error: `This location cannot be opened in WSL: ${windowsPath}` };
}

/**
 * The default covers a bare root, where the pattern captures no folder: `C:` becomes `/mnt/c/`.
 */
const toPosix = (path = '\\') => path.replaceAll('\\', '/');

export function distroToWindowsPath(posixPath: string, distro: string): string {
  return `\\\\wsl.localhost\\${distro}${posixPath.replaceAll('/', '\\')}`;
}

export async function getDistroHome(distro: string): Promise<string> {
  const home = (await execWsl(wslShellArgs(distro, 'echo "$HOME"'))).trim();
  if (home.startsWith('/')) return home;
  throw new Error(`Could not resolve $HOME in distro ${distro}: "${home}"`);
}
