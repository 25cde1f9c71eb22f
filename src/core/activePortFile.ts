import { chmodSync, lstatSync, rmSync, statSync } from 'node:fs';

// Chromium writes the port and path of its remote debugging into this file. Any program that can read them controls
// the application.

/** Keeps other users of the computer from reading the file. Never fails, and never widens access. */
export function tightenActivePortPermissions(
  userDataDir: string,
  activePortFile: string,
  platform = process.platform,
): void {
  if (platform === 'win32') return;
  removeModeBits(userDataDir, 0o077);
  removeModeBits(activePortFile, 0o177);
}

/** Removes the file of an earlier run. Call this only at a start without remote debugging. Never fails. */
export function removeStaleActivePortFile(
  activePortFile: string,
  platform = process.platform,
): void {
  if (platform === 'win32') return;
  try {
    if (isOurs(lstatSync(activePortFile))) rmSync(activePortFile);
  } catch {
    // The file is missing, or belongs to another user.
  }
}

function removeModeBits(path: string, bits: number): void {
  try {
    const status = statSync(path);
    if (isOurs(status) && status.mode & bits) chmodSync(path, status.mode & 0o777 & ~bits);
  } catch {
    // The file is missing, or its file system has no permissions.
  }
}

const isOurs = ({ uid }: { uid: number }) => uid === process.getuid?.();
