import { readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';

export interface IncludeFolders {
  home: string;
  /** The folder to which relative paths refer. */
  includeFolder: string;
}

/** The files that one argument of an `Include` line names. */
export async function resolveInclude(arg: string, folders: IncludeFolders): Promise<string[]> {
  const inHome = arg === '~' || arg.startsWith('~/') || arg.startsWith(`~${sep}`);
  // The home directory of another user isn't looked up.
  if (arg.startsWith('~') && !inHome) return [];
  const path = inHome ? join(folders.home, arg.slice(1)) : resolve(folders.includeFolder, arg);
  if (hasGlob(dirname(arg))) return [];
  const pattern = basename(path);
  if (!hasGlob(pattern)) return [path];
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  return names
    .filter((name) => pattern.startsWith('.') || !name.startsWith('.'))
    .filter((name) => matchesGlob(name, pattern))
    .sort()
    .map((name) => join(folder, name));
}

const hasGlob = (path: string) => /[*?]/.test(path);

/** Matches a name with a pattern of "*" and "?". Backtracks only to the last "*", so the time stays bounded. */
function matchesGlob(name: string, pattern: string): boolean {
  let at = 0;
  let inPattern = 0;
  let retry: { at: number; inPattern: number } | undefined;
  while (at < name.length) {
    const wanted = pattern[inPattern];
    if (wanted === '*') {
      retry = { at, inPattern: ++inPattern };
    } else if (wanted === '?' || wanted === name[at]) {
      at++;
      inPattern++;
    } else if (retry) {
      at = ++retry.at;
      inPattern = retry.inPattern;
    } else {
      return false;
    }
  }
  return /^\**$/.test(pattern.slice(inPattern));
}
