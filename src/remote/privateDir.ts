import { mkdtemp, readdir, realpath, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { RemoteError } from './errors/remoteError.ts';

/** With the application's process id: what nobody can have any more is removed. */
const PREFIX = `vmr-ssh-${process.pid}-`;
const OWNER = /^vmr-ssh-(\d+)-/;

/** Where such folders are made, the best place first. */
function placesOf(userDataDir: string): string[] {
  const perUserTemp = process.platform === 'darwin' ? tmpdir() : undefined;
  return [process.env.XDG_RUNTIME_DIR, perUserTemp, userDataDir].filter(
    (place) => !!place,
  ) as string[];
}

/** Whether only this user can add entries to a folder; `why` says what speaks against it. */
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
 * Makes a folder that no other user can reach or replace. `misfit` may turn a place down, given the
 * path that the folder would get there.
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

/** After a crash such a folder still holds what it was made for, be it a copy of a configuration. */
export async function removeLeftPrivateDirs(userDataDir: string): Promise<void> {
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
