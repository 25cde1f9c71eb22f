import { constants, type Stats } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, resolve, win32 } from 'node:path';
import { RemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { openConfigFile, readCapped } from './configFile.ts';
import { accountHome } from './configHosts.ts';
import { describeSshConfigProblem, sshConfigFileProblem } from './fileProblem.ts';

const shown = (path: string) => sanitizeRemoteText(path, 200);

function refuse(problem: string): never {
  const message = `The SSH config file ${problem}`;
  throw new RemoteError('INVALID_DESTINATION', message, { explainsItself: true });
}
const refuseMissing = (path: string) => refuse(`${shown(path)} doesn't exist or can't be read.`);

/** The file's real path. Undefined for ~/.ssh/config, which ssh reads by default, together with the system's file. */
export async function canonicalSshConfigFile(
  file: string,
  home = accountHome(),
): Promise<string | undefined> {
  const [path, userFile] = await Promise.all(
    [file, join(home, '.ssh', 'config')].map((each) => realpath(each).catch(() => resolve(each))),
  );
  return path === userFile ? undefined : path;
}

/** Checks a file that the user has chosen, and resolves with the same as `canonicalSshConfigFile`. */
export async function resolveSshConfigFile(
  file: string,
  home = accountHome(),
  platform: NodeJS.Platform = process.platform,
): Promise<string | undefined> {
  const onWindows = platform === 'win32';
  if (/[\0\r\n]/.test(file)) refuse('must be a path on one line.');
  if (!(onWindows ? win32.isAbsolute(file) : isAbsolute(file))) {
    refuse(`must be an absolute path (got ${shown(file)}).`);
  }
  const local = onWindows ? win32.normalize(file) : file;
  // Windows sends the user's credentials to the server of a network share as soon as a file there is looked up.
  const isOnDrive = (path: string) => !onWindows || /^[a-z]:\\/i.test(path);
  if (!isOnDrive(local)) {
    refuse(`must be on one of this computer's drives (got ${shown(file)}).`);
  }
  const path = await canonicalSshConfigFile(local, home);
  if (path === undefined) return undefined;
  if (!isOnDrive(path)) refuse(`can't be on a network share (${shown(path)}).`);
  checkConfigStat(await stat(path).catch(() => refuseMissing(path)), path, platform);
  const problem = await sshConfigFileProblem(path);
  if (!problem) return path;
  const message = describeSshConfigProblem(shown(path), problem);
  throw new RemoteError('SSH_CONFIG_INVALID', message, { explainsItself: true });
}

/** Reads a file that `resolveSshConfigFile` has accepted, if it still passes the checks. */
export async function readSshConfigFile(path: string): Promise<Buffer> {
  await using file = await openConfigFile(path, constants.O_NOFOLLOW).catch((error) =>
    error.code === 'ELOOP'
      ? refuse(`${shown(path)} is now a link: choose the file again.`)
      : refuseMissing(path),
  );
  checkConfigStat(await file.stat(), path);
  const bytes = await readCapped(file).catch(() => refuseMissing(path));
  return bytes ?? refuse(`${shown(path)} is over 4 MiB.`);
}

/** Checks owner and permissions as ssh does for ~/.ssh/config, but not for a file given by `-F`. */
function checkConfigStat(
  stats: Stats,
  path: string,
  platform: NodeJS.Platform = process.platform,
): void {
  if (!stats.isFile()) refuse(`${shown(path)} isn't a file.`);
  if (platform === 'win32') return;
  const isOwn = stats.uid === 0 || stats.uid === process.getuid?.();
  if (isOwn && !(stats.mode & 0o022)) return;
  refuse(
    `${shown(path)} can be changed by others: it must be yours or root's, and not group- or world-writable.`,
  );
}
