import { mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { RemoteError } from './errors/remoteError.ts';

/** Begins with the application's process id, by which folders of dead processes are found and removed. */
const PREFIX = `vmr-ssh-${process.pid}-`;
const OWNER = /^vmr-ssh-(\d+)-/;

/** Folders in which private folders can be made, the best first. */
function placesOf(userDataDir: string): string[] {
  const perUserTemp = process.platform === 'darwin' ? tmpdir() : undefined;
  return [process.env.XDG_RUNTIME_DIR, perUserTemp, userDataDir].filter(
    (place) => !!place,
  ) as string[];
}

/** Checks that only this user can write to a folder. `why` is the reason if others can. */
export async function checkPrivate(directory: string): Promise<{ real: string; why?: string }> {
  if (!isAbsolute(directory)) return { real: '', why: 'not an absolute path' };
  const real = await realpath(directory).catch(() => '');
  const stats = await stat(real).catch(() => undefined);
  if (!stats?.isDirectory()) return { real, why: 'missing, or not a folder' };
  if (stats.uid !== process.getuid?.()) return { real, why: 'not yours' };
  if (stats.mode & 0o022) return { real, why: 'others can write to it' };
  return { real };
}

/**
 * Makes a folder that no other user can read or replace. `misfit` gets the path that the folder would have, and
 * returns a reason if that path can't be used.
 */
export async function makePrivateDir(
  userDataDir: string,
  purpose: string,
  misfit: (path: string) => string | undefined,
): Promise<string> {
  const skipped: string[] = [];
  for (const base of placesOf(userDataDir)) {
    const { real, why } = await checkPrivate(base);
    const reason = why ?? misfit(join(real, `${PREFIX}XXXXXX`));
    if (!reason) return mkdtemp(join(real, PREFIX));
    skipped.push(`${base}: ${reason}`);
  }
  throw new RemoteError(
    'UNKNOWN',
    `Can't ${purpose}: no private folder to use (${skipped.join('; ')}).`,
  );
}

/** Removes private folders that a crashed application has left, which may hold copies of ssh's configuration. */
export async function removeLeftoverPrivateDirs(userDataDir: string): Promise<void> {
  for (const base of placesOf(userDataDir)) {
    const { real, why } = await checkPrivate(base);
    if (why) continue;
    for (const name of await readdir(real).catch(() => [])) {
      const owner = Number(OWNER.exec(name)?.[1]);
      if (!owner || isRunning(owner)) continue;
      await rm(join(real, name), { recursive: true, force: true }).catch(() => {});
    }
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
