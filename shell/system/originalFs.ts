import fs from 'node:fs';

/**
 * Functions of Electron's `original-fs` that never look into asar archives. Its `promises` are those of `fs`, and
 * Node builds `rm` and `cp` on the functions of `fs`.
 */
export const {
  copyFile,
  lstat,
  mkdir,
  readdir,
  readlink,
  realpath,
  rename,
  rmdir,
  symlink,
  unlink,
} = fs;
