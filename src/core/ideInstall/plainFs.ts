import { sep } from 'node:path';
import { promisify } from 'node:util';
import * as fs from 'original-fs';

/**
 * File functions for folders that hold `*.asar` files, as editors do. Electron's `node:fs` takes these files for
 * folders. So may `promises` and `rm` of `original-fs`, which share code with it.
 */
export const plainFs = {
  copyFile: promisify(fs.copyFile),
  lstat: promisify(fs.lstat),
  mkdir: promisify(fs.mkdir),
  readdir: promisify(fs.readdir),
  readlink: promisify(fs.readlink),
  realpath: promisify(fs.realpath),
  rename: promisify(fs.rename),
  rmdir: promisify(fs.rmdir),
  symlink: promisify(fs.symlink),
  unlink: promisify(fs.unlink),
};

/** Removes a file, or a folder with all that it holds. Does nothing if there is none. */
export async function remove(path: string | Buffer): Promise<void> {
  try {
    if (!(await plainFs.lstat(path)).isDirectory()) return await plainFs.unlink(path);
    for (const name of await plainFs.readdir(path, { encoding: 'buffer' })) {
      await remove(inFolder(Buffer.from(path), name));
    }
    await plainFs.rmdir(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/** The path of a file in a folder. Paths are buffers, since file names need not be valid UTF-8. */
export const inFolder = (folder: Buffer, name: Buffer) =>
  Buffer.concat([folder, Buffer.from(sep), name]);
