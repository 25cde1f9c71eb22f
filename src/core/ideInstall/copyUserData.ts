import { existsSync } from 'node:fs';
import { cp, lstat, realpath, rm } from 'node:fs/promises';

/** Copies a folder of user data. What was changed at the destination since stays as it is there. */
export async function copyUserData(source: string, destination: string): Promise<void> {
  if (!existsSync(source)) {
    console.warn(`[IDE Wizard] Source path does not exist: ${source}`);
    return;
  }
  const isNew = !existsSync(destination);
  try {
    // A folder that the user keeps elsewhere would be copied as a mere link.
    const folder = await realpath(source);
    await cp(folder, destination, { recursive: true, verbatimSymlinks: true, filter: isWanted });
  } catch (error) {
    // Half a copy would pass for a whole one, and may be what has filled the disk.
    if (isNew) await rm(destination, { recursive: true, force: true });
    throw error;
  }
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
