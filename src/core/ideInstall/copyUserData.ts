import { existsSync } from 'node:fs';
import { cp, lstat } from 'node:fs/promises';

/** Copies a folder of user data. What was changed at the destination since stays as it is there. */
export async function copyUserData(source: string, destination: string): Promise<void> {
  if (!existsSync(source)) {
    console.warn(`[IDE Wizard] Source path does not exist: ${source}`);
    return;
  }
  await cp(source, destination, { recursive: true, verbatimSymlinks: true, filter: isWanted });
  console.log(`[IDE Wizard] Copied user data: ${source} → ${destination}`);
}

async function isWanted(source: string, destination: string): Promise<boolean> {
  const ours = await lstat(source);
  if (ours.isDirectory()) return true;
  // A socket left over from a running editor can't be copied, and would end the whole copy.
  if (!ours.isFile() && !ours.isSymbolicLink()) return false;
  const theirs = await lstat(destination).catch(() => undefined);
  return !theirs || (ours.isFile() && theirs.mtimeMs < ours.mtimeMs);
}
