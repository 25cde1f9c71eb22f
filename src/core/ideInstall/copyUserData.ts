import { existsSync } from 'node:fs';
import { plainFs as fs, inFolder, remove } from './plainFs.ts';

/** Errors for which a file or folder is skipped, while the copy goes on. */
const UNREADABLE: readonly unknown[] = ['EACCES', 'EPERM', 'EBUSY', 'EIO'];
/** Times a folder is read in search of files that a running editor has replaced during the copy. */
const MAX_PASSES = 3;

const unfinished = (destination: string) => `${destination}.partial`;

/** Whether an earlier run ended in the middle of this copy. */
export const isHalfCopied = (destination: string) =>
  !existsSync(destination) && existsSync(unfinished(destination));

/** Copies a folder of user data. Files that are newer at the destination stay as they are. */
export async function copyUserData(source: string, destination: string): Promise<void> {
  if (!existsSync(source)) {
    console.warn(`[IDE Wizard] Source path does not exist: ${source}`);
    return;
  }
  // If the user has moved the folder and left a symbolic link, only that link would be copied.
  const folder = await fs.realpath(source, { encoding: 'buffer' });
  if (existsSync(destination)) await copyFolder(folder, Buffer.from(destination));
  else await copyAnew(folder, destination);
  console.log(`[IDE Wizard] Copied user data: ${source} → ${destination}`);
}

/** Copies into a temporary folder and renames it at the end, so that half a copy never passes for a whole one. */
async function copyAnew(source: Buffer, destination: string): Promise<void> {
  const half = unfinished(destination);
  await remove(half);
  try {
    await copyFolder(source, Buffer.from(half));
    await fs.rename(half, destination);
  } catch (error) {
    // The disk may be full because of this copy.
    await remove(half);
    throw error;
  }
}

async function copyFolder(source: Buffer, destination: Buffer): Promise<void> {
  const copied = new Set<string>();
  for (let pass = 1, isWhole = false; !isWhole && pass <= MAX_PASSES; pass++) {
    isWhole = true;
    const names = await fs.readdir(source, { encoding: 'buffer' });
    const { mode } = await fs.lstat(source);
    await fs.mkdir(destination, { recursive: true, mode: mode | 0o700 });
    for (const name of names) {
      const key = name.toString('latin1');
      if (copied.has(key)) continue;
      try {
        await copyEntry(inFolder(source, name), inFolder(destination, name));
        copied.add(key);
      } catch (error) {
        const { code, message } = error as NodeJS.ErrnoException;
        if (code === 'ENOENT') isWhole = false;
        else if (UNREADABLE.includes(code)) console.warn(`[IDE Wizard] Skipped: ${message}`);
        else throw error;
      }
    }
  }
}

async function copyEntry(source: Buffer, destination: Buffer): Promise<void> {
  const ours = await fs.lstat(source);
  if (ours.isDirectory()) return copyFolder(source, destination);
  const theirs = await fs.lstat(destination).catch(() => undefined);
  if (ours.isSymbolicLink()) {
    if (!theirs) await fs.symlink(await fs.readlink(source, { encoding: 'buffer' }), destination);
  } else if (ours.isFile() && !(theirs && theirs.mtimeMs >= ours.mtimeMs)) {
    await fs.copyFile(source, destination);
  }
  // Sockets, which editors leave behind, and other special files can't be copied.
}
