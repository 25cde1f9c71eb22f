import { chmodSync, lstatSync, rmSync, statSync } from 'node:fs';

// The engine writes the address of its remote debugging into this file. Whoever reads the address
// controls the application, so neither chore may fail the start, and neither ever widens access.

export function tightenActivePortPermissions(
  userDataDir: string,
  activePortFile: string,
  platform = process.platform,
): void {
  if (platform === 'win32') return;
  removeModeBits(userDataDir, 0o077);
  removeModeBits(activePortFile, 0o177);
}

/** For a start without remote debugging: the file is then left over from an earlier run. */
export function removeStaleActivePortFile(
  activePortFile: string,
  platform = process.platform,
): void {
  if (platform === 'win32') return;
  try {
    if (isOurs(lstatSync(activePortFile))) rmSync(activePortFile);
  } catch {
    // Missing, or not ours to remove.
  }
}

function removeModeBits(path: string, bits: number): void {
  try {
    const status = statSync(path);
    if (isOurs(status) && status.mode & bits) chmodSync(path, status.mode & 0o777 & ~bits);
  } catch {
    // Missing, or on a file system without modes.
  }
}

const isOurs = ({ uid }: { uid: number }) => uid === process.getuid?.();
