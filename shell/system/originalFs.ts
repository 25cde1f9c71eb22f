import fs from 'node:fs';

/**
 * What Electron's `original-fs` surely keeps from looking into archives. It shares `promises` with `fs`, and Node builds
 * `rm` and `cp` on the functions of `fs`.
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
